/*
 * Turns the identifiers that stand in a signature into the algorithms that do the work. Digest and
 * signature methods are looked up in two constant tables by one template, which throws the
 * exception type it is given when a name is not there. Canonicalization has no table: the
 * exclusive form alone is accepted, and the inclusive one is refused here although the library can
 * write it.
 */
#include "tarvex/xmlsec/signature_context.h"

#include <algorithm>
#include <iterator>

#include "tarvex/xmlsec/exceptions.h"
#include "tarvex/xmlsec/identifiers.h"

namespace Tarvex::Xml::Security {

namespace {

struct NamedHash {
   std::string_view identifier;
   HashId hash;
};

// Several names may lead to one hash: three of these stand for SHA-384. Which of them a document
// uses makes no difference to the digest.
constexpr NamedHash kDigestMethods[] = {
      {kSha1, HashId::kSha1},
      {kSha256, HashId::kSha256},
      {kSha384, HashId::kSha384},
      {kSha512, HashId::kSha512},
      {"http://www.w3.org/2001/04/xmlenc#sha384", HashId::kSha384},
      // Nobody has published this one, but there are documents that use it.
      {"http://www.w3.org/2000/09/xmldsig#sha384", HashId::kSha384},
};

constexpr NamedHash kSignatureMethods[] = {
      {kRsaSha1, HashId::kSha1},
      {kRsaSha256, HashId::kSha256},
      {kRsaSha384, HashId::kSha384},
      {kRsaSha512, HashId::kSha512},
};

// The exception type comes first because callers must name it, while the size of the table is
// deduced from the argument.
template <typename Unsupported, size_t kCount>
HashId Find(const NamedHash (&methods)[kCount], const std::string& identifier, const char* fault) {
   const auto* const found =
         std::find_if(std::begin(methods), std::end(methods),
                      [&](const NamedHash& method) { return method.identifier == identifier; });
   if (found == std::end(methods)) {
      throw Unsupported(fault + identifier);
   }
   return found->hash;
}

// Signing and verifying both look here, so a method that can be signed with can also be verified.
HashId FindSignatureMethod(const std::string& identifier) {
   return Find<UnsupportedSignAlgorithmException>(kSignatureMethods, identifier,
                                                  "The signature algorithm is not supported: ");
}

}  // namespace

// The reference is to a member, so it must not outlive the context.
const C14NCanonicalizer& SignatureContext::GetCanonicalizer(const std::string& identifier) const {
   if (identifier != kExclusiveCanonicalization) {
      throw UnsupportedCanonicalizationException(
            "The following canonicalization method is unsupported: " + identifier);
   }
   return _exclusive;
}

C14NCanonicalizer SignatureContext::GetExclusiveCanonicalizer(const std::string& identifier,
                                                              const std::string& prefixList) const {
   // An empty list is refused too; callers without prefixes use GetCanonicalizer.
   if (identifier != kExclusiveCanonicalization || prefixList.empty()) {
      throw UnsupportedCanonicalizationException(
            "The following canonicalization method is unsupported: " + identifier +
            " with parameter: " + prefixList);
   }
   constexpr std::string_view kBlanks = " \t\n\v\f\r";
   std::vector<std::string> prefixes;
   // Each pass takes one prefix and leaves `end` behind it. In " a  b" the first starts at 1 and
   // ends at 2; the second starts at 4, finds no blank after it and ends at the size, 5. The next
   // search then finds nothing and the loop stops.
   for (size_t end = 0, start;
        (start = prefixList.find_first_not_of(kBlanks, end)) != prefixList.npos;) {
      end = std::min(prefixList.find_first_of(kBlanks, start), prefixList.size());
      prefixes.push_back(prefixList.substr(start, end - start));
   }
   // Returned by value as the base class. Nothing is cut off by that, since the derived class has
   // no fields of its own.
   return C14NCanonicalizerExclusive(std::move(prefixes));
}

HashAlgorithm SignatureContext::GetHashAlgorithm(const std::string& identifier) const {
   return HashAlgorithm(Find<UnsupportedHashAlgorithmException>(
         kDigestMethods, identifier, "The following hash algorithm is unsupported: "));
}

SignAlgorithm SignatureContext::GetSignAlgorithm(const std::string& identifier,
                                                 Crypto::PrivateKey* key) const {
   return SignAlgorithm(FindSignatureMethod(identifier), key);
}

VerifyAlgorithm SignatureContext::GetVerifyAlgorithm(const std::string& identifier,
                                                     Crypto::PublicKey* key) const {
   return VerifyAlgorithm(FindSignatureMethod(identifier), key);
}

}  // namespace Tarvex::Xml::Security
