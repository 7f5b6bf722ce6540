/*
 * Reads or builds a Reference element and computes the digest of what it refers to. Digesting
 * resolves the URI under the root, filters out the enclosing signature if asked, canonicalizes the
 * rest and hashes the text. Verify compares the result with the stored Base64 value, and
 * UpdateDigest replaces that value. Transforms are kept twice, as child elements and as fields,
 * and the digest is steered by the fields alone, so whatever edits one has to edit the other.
 */
#include "tarvex/xmlsec/signature_reference_impl.h"

#include "tarvex/core/string_util.h"
#include "tarvex/xmlsec/identifiers.h"
#include "tarvex/xmlsec/syntax_rules.h"
#include "tarvex/xmlsec/uri_resolver.h"

namespace Tarvex::Xml::Security {

namespace {

constexpr char kAlgorithm[] = "Algorithm";

}  // namespace

// Walks the children in a fixed order: optional Transforms, DigestMethod, DigestValue, then
// nothing more. The iterator moves on after each one, so an element out of place fails the check
// for the one expected there.
SignatureReferenceImpl::SignatureReferenceImpl(std::shared_ptr<SignatureContext> context,
                                               ElementNode* root, ElementNode* element)
      : _context(std::move(context)), _root(root), _element(ExpectElement(element, "Reference")) {
   CheckAttributes(element, {}, {"URI", "Id"});
   element->GetAttribute("URI", _uri);
   FilteredNodeIterator child = GetSignificantChildren(element);
   if (IsSignatureElement(child.GetNode(), "Transforms")) {
      ReadTransforms(ExpectElement(child.GetNode(), "Transforms"));
      child.MoveToNextSibling();
   }
   ElementNode* const method = ExpectElement(child.GetNode(), "DigestMethod");
   CheckNoChildren(method);
   _digestMethod = GetRequiredAttribute(method, kAlgorithm);
   child.MoveToNextSibling();
   ElementNode* const value = ExpectElement(child.GetNode(), "DigestValue");
   CheckAttributes(value, {}, {});
   _digestValue = GetTextContent(value);
   child.MoveToNextSibling();
   if (child.GetNode()) {
      throw SignatureSyntaxException("Unexpected child nodes under 'Reference'");
   }
}

SignatureReferenceImpl::SignatureReferenceImpl(std::shared_ptr<SignatureContext> context,
                                               ElementNode* root, const std::string& uri,
                                               const std::string& digestMethod)
      : _context(std::move(context)),
        _root(root),
        _element(MakeElement(_context->GetPrefix(), "Reference")),
        _uri(uri),
        _digestMethod(digestMethod) {
   const std::string& prefix = _context->GetPrefix();
   _element->SetAttribute("URI", uri);
   AppendElement(_element.Get(), prefix, "DigestMethod")->SetAttribute(kAlgorithm, digestMethod);
   // Keeps the text node so that UpdateDigest can fill it once the referent is final.
   _digestValue = AppendText(AppendElement(_element.Get(), prefix, "DigestValue").Get());
}

void SignatureReferenceImpl::ReadTransforms(ElementNode* transforms) {
   CheckAttributes(transforms, {}, {});
   _transforms = transforms;
   FilteredNodeIterator child = GetSignificantChildren(transforms);
   // The body runs before the test, so the first child is checked even when the list is empty.
   do {
      ElementNode* const transform = ExpectElement(child.GetNode(), "Transform");
      const std::string algorithm = GetRequiredAttribute(transform, kAlgorithm);
      if (algorithm == kEnvelopedTransform) {
         _isEnveloped = true;
      } else if (algorithm == kExclusiveCanonicalization) {
         _canonicalizationMethod = algorithm;
         Node* const parameter = GetSignificantChildren(transform).GetNode();
         // The parameter is optional, but once present it must carry PrefixList. A list such as 'q
         // #default' is passed on as written.
         if (IsElement(parameter, "InclusiveNamespaces", kExclusiveCanonicalization) &&
             !dynamic_cast<ElementNode&>(*parameter).GetAttribute("PrefixList", _prefixList)) {
            throw SignatureSyntaxException(
                  "Element 'InclusiveNamespaces' must have at least one attribute: 'PrefixList'");
         }
      } else {
         throw SignatureSyntaxException("Unsupported transformation algorithm: " + algorithm);
      }
      child.MoveToNextSibling();
   } while (child.GetNode());
}

ElementNode* SignatureReferenceImpl::GetReferent() {
   Ref<ElementNode> referent;
   UniqueURIResolver().Resolve(_root.Get(), _uri, referent);
   if (!referent) {
      throw MissingReferentException("The URI could not be resolved: " + _uri);
   }
   return referent.Get();  // the document keeps it
}

std::string SignatureReferenceImpl::ComputeDigest() {
   ElementNode* const referent = GetReferent();
   std::shared_ptr<NodeFilter> filter;
   if (_isEnveloped) {
      // Reference, SignedInfo, Signature: two steps up is the signature to leave out. Otherwise
      // writing the digest or signature value would change the very text being digested.
      Node* const signedInfo = _element->GetParent();
      filter = std::make_shared<ExcludeNodeFilter>(signedInfo ? signedInfo->GetParent() : nullptr);
   } else {
      filter = std::make_shared<AcceptAllNodesFilter>();
   }
   const Ref<StringWriter> text = CreateStringWriter();
   const FilteredNodeIterator apex(referent, std::move(filter));
   // Listed prefixes need a canonicalizer set up for them; without a list the method identifier is
   // enough.
   if (_prefixList.empty()) {
      _context->GetCanonicalizer(_canonicalizationMethod).Canonicalize(apex, text.Get());
   } else {
      _context->GetExclusiveCanonicalizer(_canonicalizationMethod, _prefixList)
            .Canonicalize(apex, text.Get());
   }
   return _context->GetHashAlgorithm(_digestMethod).Digest(text->GetString());
}

void SignatureReferenceImpl::UpdateDigest() {
   _digestValue->SetText(StringUtil::Base64Encode(ComputeDigest()));
}

bool SignatureReferenceImpl::Verify() {
   // Computed outside the try block, so a missing referent is thrown to the caller, while
   // malformed Base64 below counts as a mismatch.
   const std::string digest = ComputeDigest();
   try {
      // Compares decoded bytes, so line breaks inside the stored Base64 do not matter.
      return StringUtil::Base64Decode(_digestValue->GetText()) == digest;
   } catch (const Base64FormatException&) {
      return false;
   }
}

// Returns the element unattached; the caller picks its place. A new Transforms goes in front
// because the reading constructor looks for it before DigestMethod.
Ref<ElementNode> SignatureReferenceImpl::MakeTransform(const std::string& identifier) {
   if (!_transforms) {
      _transforms = MakeElement(_context->GetPrefix(), "Transforms");
      _element->InsertBefore(_transforms.Get(), _element->GetFirstChild());
   }
   const Ref<ElementNode> transform = MakeElement(_context->GetPrefix(), "Transform");
   transform->SetAttribute(kAlgorithm, identifier);
   return transform;
}

void SignatureReferenceImpl::AddEnvelopedSignatureTransform() {
   if (_isEnveloped) {
      return;
   }
   const Ref<ElementNode> transform = MakeTransform(kEnvelopedTransform);
   // Goes first whatever was added before: with a canonicalization present the list becomes
   // enveloped, then canonicalization.
   if (Node* const first = _transforms->GetFirstChild()) {
      _transforms->InsertBefore(transform.Get(), first);
   } else {
      _transforms->AppendChild(transform.Get());
   }
   _isEnveloped = true;
}

void SignatureReferenceImpl::SetCanonicalizationMethod(const std::string& identifier) {
   ElementNode* known = nullptr;
   // Finds the transform that holds the current method and rewrites it in place, so a second call
   // does not add a second canonicalization.
   if (!_canonicalizationMethod.empty()) {
      for (FilteredNodeIterator child = GetSignificantChildren(_transforms.Get());
           child.GetNode() && !known; child.MoveToNextSibling()) {
         std::string algorithm;
         auto* const transform = dynamic_cast<ElementNode*>(child.GetNode());
         if (transform && transform->GetAttribute(kAlgorithm, algorithm) &&
             algorithm == _canonicalizationMethod) {
            known = transform;
         }
      }
   }
   if (known) {
      known->SetAttribute(kAlgorithm, identifier);
   } else {
      const Ref<ElementNode> transform = MakeTransform(identifier);
      _transforms->AppendChild(transform.Get());
   }
   _canonicalizationMethod = identifier;
}

}  // namespace Tarvex::Xml::Security
