#pragma once

#include <memory>

#include "tarvex/lib/ssl/crypto_library.h"

// Owners for what the crypto library hands out.

template <auto Free>
struct CryptoReleaser {
   template <typename T>
   void operator()(T* object) const {
      Free(object);
   }
};

using X509Handle = std::unique_ptr<X509, CryptoReleaser<X509_free>>;
using CrlHandle = std::unique_ptr<X509_CRL, CryptoReleaser<X509_CRL_free>>;
using PKeyHandle = std::unique_ptr<EVP_PKEY, CryptoReleaser<EVP_PKEY_free>>;
using BioHandle = std::unique_ptr<BIO, CryptoReleaser<BIO_vfree>>;

// Keeps the calling thread's queue of crypto errors to one operation: what is found in it comes
// from this scope, and nothing stays behind.
class CryptoErrorScope {
public:
   CryptoErrorScope() { ERR_clear_error(); }
   ~CryptoErrorScope() { ERR_clear_error(); }
   CryptoErrorScope(const CryptoErrorScope&) = delete;
   CryptoErrorScope& operator=(const CryptoErrorScope&) = delete;
};
