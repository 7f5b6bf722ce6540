#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "tarvex/crypto/key.h"

// Digests, and RSA signatures over them (PKCS #1, version 1.5).
namespace Tarvex::Xml::Security {

enum class HashId : int32_t { kSha1 = 0, kSha224 = 1, kSha256 = 2, kSha384 = 3, kSha512 = 4 };

// Each throws CryptoException when the crypto library fails or the key is of another kind, and
// leaves this thread's queue of crypto errors empty.

class HashAlgorithm {
public:
   explicit HashAlgorithm(HashId hash) : _hash(hash) {}
   std::string Digest(std::string_view data) const;

private:
   const HashId _hash;
};

class SignAlgorithm {
public:
   SignAlgorithm(HashId hash, Crypto::PrivateKey* key) : _hash(hash), _key(key) {}
   std::string Sign(std::string_view data) const;

private:
   const HashId _hash;
   const Ref<Crypto::PrivateKey> _key;
};

class VerifyAlgorithm {
public:
   VerifyAlgorithm(HashId hash, Crypto::PublicKey* key) : _hash(hash), _key(key) {}
   bool Verify(std::string_view data, std::string_view signature) const;

private:
   const HashId _hash;
   const Ref<Crypto::PublicKey> _key;
};

}  // namespace Tarvex::Xml::Security
