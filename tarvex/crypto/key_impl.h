/*
 * Keeps keys as DER bytes and, beside them, the form that the crypto library works with. A key
 * holds its bytes in a shared Blob; its ParsedOnce member starts with the form given to the
 * constructor, or empty. The members are const, and ParsedOnce makes its one change atomically, so
 * threads share an object without a lock.
 */
#pragma once

#include "tarvex/crypto/key.h"
#include "tarvex/crypto/parsed_form.h"
#include "tarvex/lib/memory/secret.h"

namespace Tarvex::Crypto {

class BlobImpl : public ObjectImpl, public virtual Blob {
public:
   explicit BlobImpl(SecretBytes bytes) : _bytes(std::move(bytes)) {}
   // InvalidArgumentException for a negative size.
   BlobImpl(const unsigned char* data, int32_t size);
   explicit BlobImpl(const Blob& other) : BlobImpl(other.GetData(), other.GetSize()) {}

   const unsigned char* GetData() const override { return _bytes.data(); }
   int32_t GetSize() const override { return static_cast<int32_t>(_bytes.size()); }

private:
   // Const, so that the pointer from GetData stays good for as long as the blob lives.
   const SecretBytes _bytes;
};

class PrivateKeyImpl : public ObjectImpl, public virtual PrivateKey {
public:
   // `parsed` must be the same key as `der`: nothing here compares them.
   explicit PrivateKeyImpl(Ref<Blob> der, PKeyHandle parsed = nullptr)
         : _der(std::move(der)), _parsed(std::move(parsed)) {}

   Blob* GetBlob() const override { return _der.Get(); }
   PKeyHandle GetParsed() const;

private:
   const Ref<Blob> _der;
   const ParsedOnce<PKeyHandle> _parsed;
};

class PublicKeyImpl : public ObjectImpl, public virtual PublicKey {
public:
   explicit PublicKeyImpl(Ref<Blob> der, PKeyHandle parsed = nullptr, std::string pem = "")
         : _der(std::move(der)), _parsed(std::move(parsed)), _pem(std::move(pem)) {}

   Blob* GetBlob() const override { return _der.Get(); }
   std::string GetPEM() const override { return _pem; }
   PKeyHandle GetParsed() const;

private:
   const Ref<Blob> _der;
   const ParsedOnce<PKeyHandle> _parsed;
   const std::string _pem;
};

// The public key of a certificate. CryptoException when the crypto library does not know its kind.
Ref<PublicKeyImpl> MakePublicKey(const X509* certificate, bool withPem);

}  // namespace Tarvex::Crypto
