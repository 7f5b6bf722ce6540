/*
 * Converts between a list of certificates and the KeyInfo element that carries them in base64. One
 * constructor writes the element from the certificates; the other reads it, strict about
 * attributes and about what follows X509Data.
 */
#include "tarvex/xmlsec/x509_key_info.h"

#include "tarvex/core/string_util.h"
#include "tarvex/xmlsec/exceptions.h"
#include "tarvex/xmlsec/syntax_rules.h"

namespace Tarvex::Xml::Security {

X509KeyInfo::X509KeyInfo(const std::string& prefix, const Certificates& certificates)
      : _element(MakeElement(prefix, "KeyInfo")), _certificates(certificates) {
   const Ref<ElementNode> data = AppendElement(_element.Get(), prefix, "X509Data");
   for (const Ref<Crypto::Certificate>& certificate : certificates) {
      const Crypto::Blob& der = *certificate->GetBlob();
      AppendText(AppendElement(data.Get(), prefix, "X509Certificate").Get(),
                 StringUtil::Base64Encode(der.GetData(), static_cast<uint64_t>(der.GetSize())));
   }
}

// ExpectElement refuses a null or wrong element before the body uses it.
X509KeyInfo::X509KeyInfo(ElementNode* element) : _element(ExpectElement(element, "KeyInfo")) {
   CheckAttributes(element, {}, {});
   FilteredNodeIterator children = GetSignificantChildren(element);
   ElementNode* const data = ExpectElement(children.GetNode(), "X509Data");
   CheckAttributes(data, {}, {});
   for (FilteredNodeIterator child = GetSignificantChildren(data); child.GetNode();
        child.MoveToNextSibling()) {
      // Other children of X509Data are passed over without an error and leave no trace in the
      // list.
      if (!IsSignatureElement(child.GetNode(), "X509Certificate")) {
         continue;
      }
      ElementNode* const holder = ExpectElement(child.GetNode(), "X509Certificate");
      CheckAttributes(holder, {}, {});
      std::string der;
      try {
         der = StringUtil::Base64Decode(GetTextContent(holder)->GetText());
      } catch (const Base64FormatException&) {
         throw SignatureSyntaxException("Malformed base64 data");
      }
      Ref<Crypto::Certificate> certificate;
      Crypto::CreateCertificate(reinterpret_cast<const unsigned char*>(der.data()),
                                static_cast<int32_t>(der.size()), certificate);
      _certificates.push_back(certificate);
   }
   // This iterator still stands on X509Data, since the loop used one of its own. One step further
   // there must be nothing left.
   children.MoveToNextSibling();
   if (children.GetNode()) {
      throw SignatureSyntaxException("Unexpected extra element(s) after <X509Data>");
   }
}

}  // namespace Tarvex::Xml::Security
