/*
 * Ties one Reference element to the part of the document its URI names. Both constructors fill the
 * same fields, from which ComputeDigest derives the bytes that Verify compares and UpdateDigest
 * stores. The setters change the element and the matching fields together, so both must stay in
 * step.
 */
#pragma once

#include <memory>
#include <string>

#include "tarvex/xmlsec/signature.h"
#include "tarvex/xmlsec/signature_context.h"

namespace Tarvex::Xml::Security {

class SignatureReferenceImpl : public ObjectImpl, public virtual SignatureReference {
public:
   // Reads a Reference element. SignatureSyntaxException when it breaks the rules.
   SignatureReferenceImpl(std::shared_ptr<SignatureContext> context, ElementNode* root,
                          ElementNode* element);
   // Makes one.
   SignatureReferenceImpl(std::shared_ptr<SignatureContext> context, ElementNode* root,
                          const std::string& uri, const std::string& digestMethod);

   ElementNode* GetElement() override { return _element.Get(); }
   const std::string& GetURI() override { return _uri; }
   ElementNode* GetReferent() override;
   const std::string& GetDigestMethod() override { return _digestMethod; }
   const std::string& GetCanonicalizationMethod() override { return _canonicalizationMethod; }
   bool IsEnveloped() override { return _isEnveloped; }
   void AddEnvelopedSignatureTransform() override;
   void SetCanonicalizationMethod(const std::string& identifier) override;
   bool Verify() override;
   void UpdateDigest() override;

private:
   void ReadTransforms(ElementNode* transforms);
   Ref<ElementNode> MakeTransform(const std::string& identifier);
   std::string ComputeDigest();

   // Must stay ahead of _element: members are initialized in declaration order, and the making
   // constructor calls _context->GetPrefix() to build _element.
   const std::shared_ptr<SignatureContext> _context;
   const Ref<ElementNode> _root;
   const Ref<ElementNode> _element;
   // The text node itself, so UpdateDigest changes the document directly.
   Ref<TextNode> _digestValue;
   std::string _uri;
   std::string _digestMethod;
   std::string _canonicalizationMethod;
   std::string _prefixList;  // of an InclusiveNamespaces element
   bool _isEnveloped = false;
   // Null until a Transforms element is read or MakeTransform creates one.
   Ref<ElementNode> _transforms;
};

}  // namespace Tarvex::Xml::Security
