/*
 * Holds one signature, newly made from chosen algorithms or read from an existing element. The
 * getters hand out what is stored here without copying the elements. References must be settled
 * before Sign, since a later change to SignedInfo no longer matches the signature value.
 */
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/xmlsec/signature.h"
#include "tarvex/xmlsec/signature_context.h"

namespace Tarvex::Xml::Security {

class SignatureImpl : public ObjectImpl, public virtual Signature {
public:
   SignatureImpl(ElementNode* root, const std::string& canonicalizationMethod,
                 const std::string& signatureMethod, const std::string& prefix);
   SignatureImpl(ElementNode* root, ElementNode* signature);

   ElementNode* GetElement() override { return _element.Get(); }
   const std::string& GetCanonicalizationMethod() override { return _canonicalizationMethod; }
   const std::string& GetSignatureMethod() override { return _signatureMethod; }
   // Overwrites the caller's vector. The entries point to the same reference objects, so changes
   // made through them reach this signature.
   void GetReferences(std::vector<Ref<SignatureReference>>& out) override { out = _references; }
   // An empty requiredURIs asks for no particular coverage. A reference that cannot be resolved
   // throws, whereas a wrong signature value gives false.
   bool Verify(KeyInfoResolver* resolver, const std::set<std::string>& requiredURIs) override;
   void Sign(Crypto::PrivateKey* key) override;
   void AddReference(const std::string& uri, const std::string& digestMethod,
                     Ref<SignatureReference>& out) override;
   void SetX509KeyInfo(const Certificates& certificates) override;
   void SetKeyInfo(ElementNode* content) override;

private:
   void ReadSignedInfo(ElementNode* signedInfo);
   void ReadKeyInfo(ElementNode* keyInfo);
   std::string CanonicalizeSignedInfo();
   bool IsSignedInfoValid(KeyInfoResolver* resolver);
   bool AreReferencesValid(const std::set<std::string>& requiredURIs);

   const std::shared_ptr<SignatureContext> _context;
   const Ref<ElementNode> _root;
   Ref<ElementNode> _element;
   Ref<TextNode> _signatureValue;
   Ref<ElementNode> _signedInfo;
   Ref<KeyInfo> _keyInfo;
   std::string _canonicalizationMethod;
   std::string _signatureMethod;
   std::vector<Ref<SignatureReference>> _references;
};

}  // namespace Tarvex::Xml::Security
