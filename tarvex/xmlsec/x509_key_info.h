#pragma once

#include <string>

#include "tarvex/xmlsec/key_info.h"

namespace Tarvex::Xml::Security {

// Certificates, in the order in which the signature has them.
class X509KeyInfo : public ObjectImpl, public virtual KeyInfo {
public:
   // Makes the element.
   X509KeyInfo(const std::string& prefix, const Certificates& certificates);
   // Reads an element. SignatureSyntaxException when it holds anything but certificates.
   explicit X509KeyInfo(ElementNode* element);

   int32_t GetType() override { return 1; }
   void GetElement(Ref<ElementNode>& out) override { out = _element; }
   const Certificates& GetCertificates() const { return _certificates; }

private:
   Ref<ElementNode> _element;
   Certificates _certificates;
};

// Any other key information.
class KeyInfoExtended : public ObjectImpl, public virtual KeyInfo {
public:
   explicit KeyInfoExtended(ElementNode* element) : _element(element) {}

   int32_t GetType() override { return 0; }
   void GetElement(Ref<ElementNode>& out) override { out = _element; }

private:
   const Ref<ElementNode> _element;
};

}  // namespace Tarvex::Xml::Security
