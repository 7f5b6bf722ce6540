#pragma once

#include <cstdint>
#include <vector>

#include "tarvex/crypto/certificate.h"
#include "tarvex/xml/node.h"

namespace Tarvex::Xml::Security {

// What a signature says of the key that verifies it. Never changes.
class TARVEX_API KeyInfo : public virtual Object {
public:
   // 1 for an X509KeyInfo, else 0: a resolver of the host's may understand the element.
   virtual int32_t GetType() = 0;
   // The KeyInfo element.
   virtual void GetElement(Ref<ElementNode>& out) = 0;
};

// Finds the keys for a signature. One that is asked from several threads locks for itself.
class TARVEX_API KeyInfoResolver : public virtual Object {
public:
   // `keyInfo` is null when the signature has none. Fills the list, which comes empty, with the
   // keys to try in their order. Give only keys that are trusted: whoever signs writes the key
   // information.
   virtual void Resolve(KeyInfo* keyInfo, std::vector<Ref<Crypto::PublicKey>>& keys) = 0;
};

using Certificates = std::vector<Ref<Crypto::Certificate>>;

// Resolvers for signatures that carry their certificate, the first one of their key information.
// For a signature without any, and one trusted certificate, they answer the key of that. Any thread
// may use them.
//
// Certificates count while they are valid: who keeps signed documents notes that they were good
// when they came. Any certificate of the authority can sign, also that of a TLS client: signers
// need an authority of their own.

// Trusts a certificate from which a chain leads to a trusted one. The signature may carry the
// certificates between, among its first hundred.
TARVEX_API void CreateTrustChainKeyResolver(const Certificates& trusted, Ref<KeyInfoResolver>& out);
// Trusts only these certificates themselves, while they are valid.
TARVEX_API void CreateTrustSetKeyResolver(const Certificates& trusted, Ref<KeyInfoResolver>& out);

// The public key of a certificate in base64, as PEM. InvalidArgumentException when it is none.
TARVEX_API std::string ExtractX509PublicKeyFromCertificateBase64(const std::string& text);

}  // namespace Tarvex::Xml::Security
