#pragma once

#include <atomic>

#include "tarvex/crypto/certificate.h"
#include "tarvex/lib/ssl/crypto_objects.h"

// Certificates and keys as the crypto library reads them. Reading one costs more than most of what
// is done with it, so each object keeps the form that was made first, and shares it.
namespace Tarvex::Crypto {

// CryptoException when the bytes are no certificate.
X509Handle GetParsed(const Certificate& certificate);
// A private key of any algorithm; CryptoException when the bytes are none.
PKeyHandle GetParsed(const PrivateKey& key);
// The key of a certificate, or an RSA key when it was made from DER bytes, which don't tell their
// algorithm; CryptoException when they are none.
PKeyHandle GetParsed(const PublicKey& key);

// Another reference on the same object.
inline X509Handle Share(X509* certificate) {
   X509_up_ref(certificate);
   return X509Handle(certificate);
}
inline PKeyHandle Share(EVP_PKEY* key) {
   EVP_PKEY_up_ref(key);
   return PKeyHandle(key);
}

// Keeps what the first successful call made. Any thread may call.
template <typename Handle>
class ParsedOnce {
public:
   explicit ParsedOnce(Handle object = nullptr) : _object(object.release()) {}
   ParsedOnce(const ParsedOnce&) = delete;
   ParsedOnce& operator=(const ParsedOnce&) = delete;
   ~ParsedOnce() { Handle(_object.load()); }

   template <typename Parse>
   Handle Get(Parse parse) const {
      typename Handle::pointer object = _object.load(std::memory_order_acquire);
      if (!object) {
         Handle made = parse();
         if (_object.compare_exchange_strong(object, made.get())) {
            object = made.release();
         }
      }
      return Share(object);
   }

private:
   mutable std::atomic<typename Handle::pointer> _object;
};

}  // namespace Tarvex::Crypto
