#pragma once

#include <set>
#include <string>
#include <vector>

#include "tarvex/crypto/certificate.h"
#include "tarvex/xml/node.h"
#include "tarvex/xmlsec/exceptions.h"
#include "tarvex/xmlsec/key_info.h"

namespace Tarvex::Xml::Security {

// What a signature covers: one element, and its digest.
class TARVEX_API SignatureReference : public virtual Object {
public:
   // The Reference element. No reference is added.
   virtual ElementNode* GetElement() = 0;
   // Empty for the root, else "#" and an ID.
   virtual const std::string& GetURI() = 0;
   // The element that the URI designates. MissingReferentException when there is none,
   // DuplicateURIException when there are two.
   virtual ElementNode* GetReferent() = 0;
   virtual const std::string& GetDigestMethod() = 0;
   virtual const std::string& GetCanonicalizationMethod() = 0;
   // Whether the signature itself, which stands inside the element, is left out.
   virtual bool IsEnveloped() = 0;
   virtual void AddEnvelopedSignatureTransform() = 0;
   virtual void SetCanonicalizationMethod(const std::string& identifier) = 0;
   // Whether the element still has the digest that is written down.
   virtual bool Verify() = 0;
   virtual void UpdateDigest() = 0;
};

// A signature over elements of a document, by the W3C's XML Signature: exclusive canonicalization,
// SHA digests, RSA keys. It never enters a document by itself: put its element where it belongs,
// before signing. One thread at a time, together with the document.
class TARVEX_API Signature : public virtual Object {
public:
   // The Signature element. No reference is added.
   virtual ElementNode* GetElement() = 0;
   virtual const std::string& GetCanonicalizationMethod() = 0;
   virtual const std::string& GetSignatureMethod() = 0;
   virtual void GetReferences(std::vector<Ref<SignatureReference>>& out) = 0;
   // Whether a key that the resolver trusts made the signature, all that it refers to is unchanged,
   // and everything of `requiredURIs` is covered by that. Read only what you required: anybody may
   // have added the rest. The URIs are written as in references: "" is the whole document.
   // Throws for what cannot be told: no key, an unknown algorithm, an ID that is missing or double.
   //
   // Two things are never signed. What stands inside the Signature element, though a search of the
   // whole tree finds it: look for elements where they belong. And comments, which cut a text into
   // several nodes: in "bob<!-- -->.evil" the first is "bob". EvaluateSimplePath reads texts whole.
   [[nodiscard]] virtual bool Verify(KeyInfoResolver* resolver,
                                     const std::set<std::string>& requiredURIs) = 0;
   // Writes the digests and the signature anew.
   virtual void Sign(Crypto::PrivateKey* key) = 0;
   // The new reference needs a canonicalization method, and the enveloped-signature transform when
   // its element holds the signature.
   virtual void AddReference(const std::string& uri, const std::string& digestMethod,
                             Ref<SignatureReference>& out) = 0;
   // Replace what the signature says of its key. It is not signed itself.
   virtual void SetX509KeyInfo(const Certificates& certificates) = 0;
   virtual void SetKeyInfo(ElementNode* content) = 0;
};

// A signature to fill and to sign. References are looked up in `root`. The prefix, which may be
// empty, is that of the signature's elements.
TARVEX_API void CreateBlankSignature(ElementNode* root, const std::string& canonicalizationMethod,
                                     const std::string& signatureMethod, const std::string& prefix,
                                     Ref<Signature>& out);
// The signature that a document holds. SignatureSyntaxException for all that is not supported.
TARVEX_API void CreateSignatureFromDom(ElementNode* root, ElementNode* signature,
                                       Ref<Signature>& out);

}  // namespace Tarvex::Xml::Security
