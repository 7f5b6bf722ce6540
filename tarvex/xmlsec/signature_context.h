#pragma once

#include <string>

#include "tarvex/xmlsec/algorithms.h"
#include "tarvex/xmlsec/c14n_canonicalizer.h"

namespace Tarvex::Xml::Security {

// What the parts of one signature share: the prefix of the elements that the library makes for it,
// and the algorithms by their identifiers. An unknown one is refused when it is needed, by the
// exception for its kind.
class SignatureContext {
public:
   const std::string& GetPrefix() const { return _prefix; }
   void SetPrefix(const std::string& prefix) { _prefix = prefix; }

   const C14NCanonicalizer& GetCanonicalizer(const std::string& identifier) const;
   // With a list of prefixes, between blanks.
   C14NCanonicalizer GetExclusiveCanonicalizer(const std::string& identifier,
                                               const std::string& prefixList) const;
   HashAlgorithm GetHashAlgorithm(const std::string& identifier) const;
   SignAlgorithm GetSignAlgorithm(const std::string& identifier, Crypto::PrivateKey* key) const;
   VerifyAlgorithm GetVerifyAlgorithm(const std::string& identifier, Crypto::PublicKey* key) const;

private:
   std::string _prefix;
   const C14NCanonicalizerExclusive _exclusive;
};

}  // namespace Tarvex::Xml::Security
