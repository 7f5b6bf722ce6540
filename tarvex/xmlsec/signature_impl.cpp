/*
 * Makes, reads, signs and verifies a Signature element. One constructor builds the elements, the
 * other takes them from a document and checks their order; afterwards the fields point into that
 * tree, and it is the tree that gets signed. Signing goes from the references inward: digests
 * first, then SignedInfo, which contains them, then the signature value. Verifying goes the other
 * way: SignedInfo against the resolver's keys, then the digests, then whether the required
 * elements are covered. The references share one context with the signature.
 */
#include "tarvex/xmlsec/signature_impl.h"

#include <algorithm>

#include "tarvex/core/string_util.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/xmlsec/identifiers.h"
#include "tarvex/xmlsec/signature_reference_impl.h"
#include "tarvex/xmlsec/syntax_rules.h"
#include "tarvex/xmlsec/uri_resolver.h"
#include "tarvex/xmlsec/x509_key_info.h"

namespace Tarvex::Xml::Security {

using Service::Logger;
using Service::LogTo;

namespace {

constexpr char kAlgorithm[] = "Algorithm";
const Service::StaticLogger signatureLogger("Tarvex::Xml::Security");

// False for no node.
bool IsWithin(Node* node, const Node* ancestor) {
   // The test comes before the step up, so a node lies within itself. That is how a reference
   // covers the very element it designates.
   while (node && node != ancestor) {
      node = node->GetParent();
   }
   return node != nullptr;
}

// The text of an empty element of SignedInfo that names an algorithm.
std::string ReadMethod(Node* node, std::string_view localName) {
   ElementNode* const method = ExpectElement(node, localName);
   CheckNoChildren(method);
   return GetRequiredAttribute(method, kAlgorithm);
}

}  // namespace

// The identifiers are only written down here. One that is not supported is refused when Sign or
// Verify looks it up.
SignatureImpl::SignatureImpl(ElementNode* root, const std::string& canonicalizationMethod,
                             const std::string& signatureMethod, const std::string& prefix)
      : _context(std::make_shared<SignatureContext>()),
        _root(root),
        _element(MakeElement(prefix, "Signature")),
        _canonicalizationMethod(canonicalizationMethod),
        _signatureMethod(signatureMethod) {
   _context->SetPrefix(prefix);
   // With the prefix "ds" this declares xmlns:ds, with an empty one the default namespace.
   _element->SetAttribute(prefix.empty() ? "xmlns" : "xmlns:" + prefix, kSignatureNamespace);
   _signedInfo = AppendElement(_element.Get(), prefix, "SignedInfo");
   AppendElement(_signedInfo.Get(), prefix, "CanonicalizationMethod")
         ->SetAttribute(kAlgorithm, canonicalizationMethod);
   AppendElement(_signedInfo.Get(), prefix, "SignatureMethod")
         ->SetAttribute(kAlgorithm, signatureMethod);
   // Sign later replaces the text of this node, and Verify reads it from there.
   _signatureValue = AppendText(AppendElement(_element.Get(), prefix, "SignatureValue").Get());
}

// One iterator goes through the children, so their order is fixed: SignedInfo, SignatureValue,
// then perhaps KeyInfo, and nothing after that.
SignatureImpl::SignatureImpl(ElementNode* root, ElementNode* signature)
      : _context(std::make_shared<SignatureContext>()),
        _root(root),
        _element(ExpectElement(signature, "Signature")) {
   CheckAttributes(signature, {}, {"Id"});
   _context->SetPrefix(signature->GetPrefix());
   FilteredNodeIterator child = GetSignificantChildren(signature);
   _signedInfo = ExpectElement(child.GetNode(), "SignedInfo");
   ReadSignedInfo(_signedInfo.Get());
   child.MoveToNextSibling();
   ElementNode* const value = ExpectElement(child.GetNode(), "SignatureValue");
   CheckAttributes(value, {}, {"Id"});
   _signatureValue = GetTextContent(value);
   child.MoveToNextSibling();
   // Without a KeyInfo the field stays null, and Verify hands that null to the resolver.
   if (IsSignatureElement(child.GetNode(), "KeyInfo")) {
      ReadKeyInfo(ExpectElement(child.GetNode(), "KeyInfo"));
      child.MoveToNextSibling();
   }
   if (child.GetNode()) {
      throw SignatureSyntaxException("Unexpected child nodes under '" + signature->GetName() + "'");
   }
}

void SignatureImpl::ReadSignedInfo(ElementNode* signedInfo) {
   CheckAttributes(signedInfo, {}, {"Id"});
   FilteredNodeIterator child = GetSignificantChildren(signedInfo);
   _canonicalizationMethod = ReadMethod(child.GetNode(), "CanonicalizationMethod");
   child.MoveToNextSibling();
   _signatureMethod = ReadMethod(child.GetNode(), "SignatureMethod");
   child.MoveToNextSibling();
   // The body runs before the test, so a Reference is asked for even when nothing follows
   // SignatureMethod. All further children have to be references as well.
   do {
      ElementNode* const reference = ExpectElement(child.GetNode(), "Reference");
      _references.push_back(MakeRef<SignatureReferenceImpl>(_context, _root.Get(), reference));
      child.MoveToNextSibling();
   } while (child.GetNode());
}

void SignatureImpl::ReadKeyInfo(ElementNode* keyInfo) {
   // Key information that cannot be read as X.509 does not make the signature unreadable: it is
   // kept in the general form, for a resolver that understands it. Exceptions of other kinds pass
   // through.
   try {
      _keyInfo = MakeRef<X509KeyInfo>(keyInfo);
   } catch (const SignatureSyntaxException&) {
      _keyInfo = MakeRef<KeyInfoExtended>(keyInfo);
   }
}

// Sign and Verify both take their bytes from here, which keeps them in agreement. No node is
// filtered out, so blanks between the elements of SignedInfo are signed too, and indenting it anew
// breaks the signature.
std::string SignatureImpl::CanonicalizeSignedInfo() {
   const Ref<StringWriter> text = CreateStringWriter();
   _context->GetCanonicalizer(_canonicalizationMethod)
         .Canonicalize({_signedInfo.Get(), std::make_shared<AcceptAllNodesFilter>()}, text.Get());
   return text->GetString();
}

void SignatureImpl::Sign(Crypto::PrivateKey* key) {
   // The digests stand inside SignedInfo, so they must be up to date before its text is taken. In
   // the other order the signature would cover the old ones.
   for (const Ref<SignatureReference>& reference : _references) {
      reference->UpdateDigest();
   }
   const std::string text = CanonicalizeSignedInfo();
   const SignAlgorithm algorithm = _context->GetSignAlgorithm(_signatureMethod, key);
   // Only failures of the crypto library are translated. An unknown method has already been
   // reported by the lookup above, as its own exception. When signing fails here, the digests are
   // new but the signature value is still the former one.
   try {
      _signatureValue->SetText(StringUtil::Base64Encode(algorithm.Sign(text)));
   } catch (const Crypto::CryptoException& exception) {
      throw SignatureGenerationException(exception.what());
   }
}

// Nothing that the signature refers to is looked at before its own text has been found to be signed
// by a trusted key: a stranger's references could cost any amount of work.
bool SignatureImpl::Verify(KeyInfoResolver* resolver, const std::set<std::string>& requiredURIs) {
   return IsSignedInfoValid(resolver) && AreReferencesValid(requiredURIs);
}

bool SignatureImpl::IsSignedInfoValid(KeyInfoResolver* resolver) {
   std::vector<Ref<Crypto::PublicKey>> keys;
   resolver->Resolve(_keyInfo.Get(), keys);
   // Having no key is an exception and not false, since it says nothing about whether the
   // signature is right.
   if (keys.empty()) {
      throw SignatureVerificationException("No verification key available.");
   }
   std::string signature;
   // Text that is not base64 leaves `signature` empty. An empty signature counts as wrong, so the
   // result is false and no key is tried.
   try {
      signature = StringUtil::Base64Decode(_signatureValue->GetText());
   } catch (const Base64FormatException&) {
   }
   bool isValid = false;
   if (!signature.empty()) {
      const std::string text = CanonicalizeSignedInfo();
      // Stops at the first key that fits. A key that does not fit leads on to the next, but a
      // failure of the crypto library ends the search with an exception.
      isValid = std::any_of(keys.begin(), keys.end(), [&](const Ref<Crypto::PublicKey>& key) {
         const VerifyAlgorithm algorithm =
               _context->GetVerifyAlgorithm(_signatureMethod, key.Get());
         try {
            return algorithm.Verify(text, signature);
         } catch (const Crypto::CryptoException& exception) {
            throw SignatureVerificationException(exception.what());
         }
      });
   }
   LogTo(signatureLogger, Logger::kVerbose, "Verification of signature SignedInfo: is-valid: %1",
         isValid);
   return isValid;
}

// A required element is covered when it is one that a reference designates, or lies inside it. What
// lies in the signature itself is left out by the enveloped-signature transform.
bool SignatureImpl::AreReferencesValid(const std::set<std::string>& requiredURIs) {
   struct Covered {
      Node* element;
      bool isEnveloped;
   };
   std::vector<Covered> covered;
   for (const Ref<SignatureReference>& reference : _references) {
      const bool isValid = reference->Verify();
      LogTo(signatureLogger, Logger::kVerbose,
            "Verification of signature Reference URI: `%1' ; is-valid: %2", reference->GetURI(),
            isValid);
      // One wrong digest decides the result, and later references are not looked at. So `covered`
      // holds only elements whose digests were right.
      if (!isValid) {
         return false;
      }
      covered.push_back({reference->GetReferent(), reference->IsEnveloped()});
   }
   // Counts the required URIs that no reference covers. With a single reference to "#a", requiring
   // "#a" and "" gives 1, because the root does not lie inside that element; with a single
   // reference to "", both are covered.
   const auto missing =
         std::count_if(requiredURIs.begin(), requiredURIs.end(), [&](const std::string& uri) {
            Ref<ElementNode> required;
            UniqueURIResolver().Resolve(_root.Get(), uri, required);
            const bool isLeftOut = IsWithin(required.Get(), _element.Get());
            return std::none_of(covered.begin(), covered.end(), [&](const Covered& referent) {
               // An enveloped reference to the root contains the signature by position but not in
               // its digest. An element inside the signature is therefore not covered by it,
               // though another reference may still cover that element.
               return IsWithin(required.Get(), referent.element) &&
                      !(referent.isEnveloped && isLeftOut);
            });
         });
   LogTo(signatureLogger, Logger::kVerbose, "Missing reference count: %1",
         static_cast<int64_t>(missing));
   return missing == 0;
}

void SignatureImpl::AddReference(const std::string& uri, const std::string& digestMethod,
                                 Ref<SignatureReference>& out) {
   const auto reference = MakeRef<SignatureReferenceImpl>(_context, _root.Get(), uri, digestMethod);
   // The element and the list must grow together: Sign refreshes the digests of the list, but
   // signs what stands in the element. A signature value made earlier no longer fits after this.
   _signedInfo->AppendChild(reference->GetElement());
   _references.push_back(reference);
   out = reference;
}

void SignatureImpl::SetX509KeyInfo(const Certificates& certificates) {
   // Made before the old one is removed, so that an exception here leaves the signature as it was.
   const auto keyInfo = MakeRef<X509KeyInfo>(_context->GetPrefix(), certificates);
   if (_keyInfo) {
      Ref<ElementNode> old;
      _keyInfo->GetElement(old);
      _element->RemoveChild(old.Get());
   }
   _keyInfo = keyInfo;
   Ref<ElementNode> element;
   keyInfo->GetElement(element);
   // At the end is after SignatureValue, where the reading constructor expects it.
   _element->AppendChild(element.Get());
}

void SignatureImpl::SetKeyInfo(ElementNode* content) {
   const Ref<ElementNode> kept(content);  // it may stand in what is emptied
   Ref<ElementNode> element;
   if (_keyInfo) {
      _keyInfo->GetElement(element);
      // Takes the first child anew each time, since a removed node cannot be relied on to lead to
      // the next.
      while (Node* const child = element->GetFirstChild()) {
         element->RemoveChild(child);
      }
   } else {
      element = AppendElement(_element.Get(), _context->GetPrefix(), "KeyInfo");
   }
   element->AppendChild(content);
   // Wrapped anew even when the element was there before, so that the general form replaces an
   // X509KeyInfo whose content is gone.
   _keyInfo = MakeRef<KeyInfoExtended>(element.Get());
}

void CreateBlankSignature(ElementNode* root, const std::string& canonicalizationMethod,
                          const std::string& signatureMethod, const std::string& prefix,
                          Ref<Signature>& out) {
   out = MakeRef<SignatureImpl>(root, canonicalizationMethod, signatureMethod, prefix);
}

// When the constructor throws, `out` keeps what it held.
void CreateSignatureFromDom(ElementNode* root, ElementNode* signature, Ref<Signature>& out) {
   out = MakeRef<SignatureImpl>(root, signature);
}

}  // namespace Tarvex::Xml::Security
