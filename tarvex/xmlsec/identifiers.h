#pragma once

// The names by which documents call algorithms. Compared byte for byte.
namespace Tarvex::Xml::Security {

// Canonicalization methods. Signatures take the first one alone.
inline constexpr char kExclusiveCanonicalization[] = "http://www.w3.org/2001/10/xml-exc-c14n#";
// The recommendation's own name has no "#" at its end.
inline constexpr char kInclusiveCanonicalization[] =
      "http://www.w3.org/TR/2001/REC-xml-c14n-20010315#";

// Signature methods.
inline constexpr char kRsaSha1[] = "http://www.w3.org/2000/09/xmldsig#rsa-sha1";
inline constexpr char kRsaSha256[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha256";
inline constexpr char kRsaSha384[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha384";
inline constexpr char kRsaSha512[] = "http://www.w3.org/2001/04/xmldsig-more#rsa-sha512";

// Digest methods.
inline constexpr char kSha1[] = "http://www.w3.org/2000/09/xmldsig#sha1";
inline constexpr char kSha256[] = "http://www.w3.org/2001/04/xmlenc#sha256";
inline constexpr char kSha384[] = "http://www.w3.org/2001/04/xmldsig-more#sha384";
inline constexpr char kSha512[] = "http://www.w3.org/2001/04/xmlenc#sha512";

// The namespace of a signature's elements.
inline constexpr char kSignatureNamespace[] = "http://www.w3.org/2000/09/xmldsig#";
inline constexpr char kEnvelopedTransform[] =
      "http://www.w3.org/2000/09/xmldsig#enveloped-signature";

}  // namespace Tarvex::Xml::Security
