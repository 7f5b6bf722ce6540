#pragma once

#include <string>
#include <vector>

#include "tarvex/crypto/certificate.h"
#include "tarvex/crypto/key.h"

namespace Tarvex::Crypto {

enum class KeystoreFormat : int32_t { Native = 1 };

// What a TLS endpoint needs: its private key, its certificate with the chain behind it, and the
// certificates that it trusts. Never changes; any thread may use it.
class TARVEX_API KeyStore : public virtual Object {
public:
   // Null when there is none. No reference is added.
   virtual PrivateKey* GetPrivateKey() const = 0;
   virtual Certificate* GetCertificate() const = 0;
   // Each heads a chain; entries may be null.
   virtual std::vector<Ref<Certificate>> GetTrustedCertificates() const = 0;
   // Writes into an existing file, which may be empty; FileIONotFoundException when there is none.
   // What else the file holds stays in it. The file is replaced as a whole or not at all.
   virtual void Save(const std::string& path, KeystoreFormat format) const = 0;
};

// These replace `store` on success only.

// InvalidArgumentException when the file has no key or no certificate, or a damaged one;
// FileFormatException when it is cut short.
TARVEX_API void CreateKeyStore(const std::string& path, KeystoreFormat format,
                               Ref<KeyStore>& store);
// Key and certificate come together or are both null. They are copied, the trusted certificates
// are shared.
TARVEX_API void CreateKeyStore(const PrivateKey* key, const Certificate* certificate,
                               const std::vector<Ref<Certificate>>& trusted, Ref<KeyStore>& store);

}  // namespace Tarvex::Crypto
