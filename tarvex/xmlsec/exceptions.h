#pragma once

#include <string>

#include "tarvex/core/exception.h"

// What signing and verifying documents reports.
namespace Tarvex::Xml::Security {

TARVEX_EXCEPTION(XmlSecurityException, Exception, "");
// A signature is not written as it must be.
TARVEX_EXCEPTION(SignatureSyntaxException, XmlSecurityException, "");
TARVEX_EXCEPTION(SignatureGenerationException, XmlSecurityException, "");
// There is no key to verify with, or the crypto library fails. A signature that is wrong is no
// exception.
TARVEX_EXCEPTION(SignatureVerificationException, XmlSecurityException, "");
TARVEX_EXCEPTION(MissingReferentException, XmlSecurityException, "");
TARVEX_EXCEPTION(UnsupportedHashAlgorithmException, XmlSecurityException, "");
TARVEX_EXCEPTION(UnsupportedSignAlgorithmException, XmlSecurityException, "");
TARVEX_EXCEPTION(UnsupportedCanonicalizationException, XmlSecurityException, "");
// Two elements have one ID.
TARVEX_EXCEPTION(DuplicateURIException, XmlSecurityException, "");

}  // namespace Tarvex::Xml::Security
