#pragma once

#include <string_view>

// The names by which documents call algorithms. Compared byte for byte.
namespace Tarvex::Xml::Security {

inline constexpr std::string_view kSignatureNamespace = "http://www.w3.org/2000/09/xmldsig#";
inline constexpr std::string_view kEnvelopedTransform =
      "http://www.w3.org/2000/09/xmldsig#enveloped-signature";
inline constexpr std::string_view kExclusiveCanonicalization =
      "http://www.w3.org/2001/10/xml-exc-c14n#";
// The recommendation's own name has no "#" at its end.
inline constexpr std::string_view kInclusiveCanonicalization =
      "http://www.w3.org/TR/2001/REC-xml-c14n-20010315#";

}  // namespace Tarvex::Xml::Security
