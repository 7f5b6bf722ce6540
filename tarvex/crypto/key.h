#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::Crypto {

// Bytes that never change, and are overwritten when the last reference has gone. Any thread may
// read them.
class TARVEX_API Blob : public virtual Object {
public:
   virtual const unsigned char* GetData() const = 0;
   virtual int32_t GetSize() const = 0;
};

// A private key, unencrypted. Never changes; any thread may use it.
class TARVEX_API PrivateKey : public virtual Object {
public:
   // The DER bytes: for a key from PEM in the form of its own algorithm (PKCS#1 for RSA). No
   // reference is added.
   virtual Blob* GetBlob() const = 0;
};

class TARVEX_API PublicKey : public virtual Object {
public:
   // The DER bytes in the form of the key's own algorithm (PKCS#1 for RSA). No reference is added.
   virtual Blob* GetBlob() const = 0;
   // Empty unless the key was read from a certificate's file.
   virtual std::string GetPEM() const = 0;
};

// These replace `key` on success only, and throw CryptoException when there is no key that the pass
// phrase opens. The pass phrase may be empty, but a key is never asked for at the terminal.

// The first private key of a PEM file.
TARVEX_API void CreatePrivateKey(const std::string& path, const std::string& passPhrase,
                                 Ref<PrivateKey>& key);
// The first private key of a PEM text.
TARVEX_API Ref<PrivateKey> CreatePEMPrivateKey(const char* text, int32_t length,
                                               const std::string& passPhrase);
// The public key of the first certificate in a PEM file.
TARVEX_API void CreatePublicKey(const std::string& path, const std::string& passPhrase,
                                Ref<PublicKey>& key);

// These copy the DER bytes and do not look at them: bad ones show when the key is used.
TARVEX_API void CreatePrivateKey(const unsigned char* data, int32_t length, Ref<PrivateKey>& key);
TARVEX_API void CreatePublicKey(const unsigned char* data, int32_t length, Ref<PublicKey>& key);

}  // namespace Tarvex::Crypto
