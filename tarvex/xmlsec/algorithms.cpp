/*
 * Computes digests and makes and checks RSA signatures with OpenSSL's EVP functions. All three
 * operations feed their data to a context through Start and differ in how they finish it. Require
 * turns a failed library call into a CryptoException with a fixed text. Each operation declares
 * its CryptoErrorScope first, so that it is destroyed last, after the key and the context.
 */
#include "tarvex/xmlsec/algorithms.h"

#include <memory>

#include "tarvex/core/print_formatter.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/crypto/parsed_form.h"
#include "tarvex/lib/ssl/crypto_objects.h"

namespace Tarvex::Xml::Security {

namespace {

const EVP_MD* GetDigestForHashId(HashId hash) {
   switch (hash) {
      case HashId::kSha1:
         return EVP_sha1();
      case HashId::kSha224:
         return EVP_sha224();
      case HashId::kSha256:
         return EVP_sha256();
      case HashId::kSha384:
         return EVP_sha384();
      case HashId::kSha512:
         return EVP_sha512();
   }
   // Reached when a number outside the enumeration was cast to HashId. This is an
   // InvalidArgumentException, unlike the faults of the library.
   throw InvalidArgumentException(ASPrint("Invalid algorithm id: %1", static_cast<int32_t>(hash)));
}

void Require(bool succeeded, const char* fault) {
   if (!succeeded) {
      throw Crypto::CryptoException(fault);
   }
}

using DigestContext = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

// A digest that has taken the data in.
DigestContext Start(HashId hash, std::string_view data, const char* startFault,
                    const char* dataFault) {
   DigestContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
   Require(context && EVP_DigestInit_ex(context.get(), GetDigestForHashId(hash), nullptr) == 1,
           startFault);
   Require(EVP_DigestUpdate(context.get(), data.data(), data.size()) == 1, dataFault);
   return context;
}

// A key that cannot be parsed and a key that is not RSA give the caller the same text: the catch
// also covers the Require inside the try and replaces whatever message came from parsing.
template <typename Key>
PKeyHandle ParseRsaKey(const Key& key, const char* fault) {
   try {
      PKeyHandle parsed = GetParsed(key);
      Require(EVP_PKEY_base_id(parsed.get()) == EVP_PKEY_RSA, fault);
      return parsed;
   } catch (const Crypto::CryptoException&) {
      throw Crypto::CryptoException(fault);
   }
}

unsigned char* Bytes(std::string& text) {
   return reinterpret_cast<unsigned char*>(text.data());
}

}  // namespace

std::string HashAlgorithm::Digest(std::string_view data) const {
   const CryptoErrorScope errors;
   const char* const fault = "Digest calculation failed";
   const DigestContext context = Start(_hash, data, "Digest context initialization failed", fault);
   // The buffer has room for the longest digest and is then cut to the real length, for example 32
   // bytes for SHA-256. These are raw bytes, which may include zeros.
   std::string digest(EVP_MAX_MD_SIZE, '\0');
   unsigned int length = 0;
   Require(EVP_DigestFinal_ex(context.get(), Bytes(digest), &length) == 1, fault);
   digest.resize(length);
   return digest;
}

std::string SignAlgorithm::Sign(std::string_view data) const {
   const CryptoErrorScope errors;
   const char* const fault = "Signing operation failed";
   const PKeyHandle key = ParseRsaKey(*_key, "Invalid or unsupported private key");
   const DigestContext context =
         Start(_hash, data, "Failed to initialize signature generation context.", fault);
   // EVP_PKEY_size is the upper bound for a signature, 256 bytes with a 2048-bit key;
   // EVP_SignFinal reports how many it used.
   std::string signature(static_cast<size_t>(EVP_PKEY_size(key.get())), '\0');
   unsigned int length = 0;
   Require(EVP_SignFinal(context.get(), Bytes(signature), &length, key.get()) == 1, fault);
   signature.resize(length);
   return signature;
}

bool VerifyAlgorithm::Verify(std::string_view data, std::string_view signature) const {
   const CryptoErrorScope errors;
   const char* const fault = "Signature verification failed";
   const PKeyHandle key = ParseRsaKey(*_key, "Invalid or unsupported format of the public key");
   const DigestContext context =
         Start(_hash, data, "Failed to initialize signature verification context.", fault);
   const int result =
         EVP_VerifyFinal(context.get(), reinterpret_cast<const unsigned char*>(signature.data()),
                         static_cast<unsigned int>(signature.size()), key.get());
   // The library returns 1 for a match, 0 for a signature that does not match, and a negative
   // number for an error. A mismatch is therefore an ordinary false, and only an error throws.
   Require(result >= 0, fault);
   return result == 1;
}

}  // namespace Tarvex::Xml::Security
