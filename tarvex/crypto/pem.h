#pragma once

#include <string>

#include "tarvex/lib/memory/secret.h"
#include "tarvex/lib/ssl/crypto_objects.h"

// PEM texts, which hold any number of certificates and keys.
namespace Tarvex::Crypto {

// CryptoException when the file cannot be read; `what` stands behind the reason.
SecretBytes ReadPemFile(const std::string& path, const std::string& what);

// Reads from the text, which must outlive it. CryptoException with `what` behind the reason.
BioHandle OpenPem(const void* text, int32_t length, const std::string& what);

// The next certificate; what is no certificate is skipped. Null at the end, CryptoException when it
// is damaged.
X509Handle ReadCertificate(BIO* pem, const std::string& passPhrase);

// The first private key. CryptoException when there is none, or the pass phrase does not open it.
PKeyHandle ReadPrivateKey(BIO* pem, const std::string& passPhrase);

}  // namespace Tarvex::Crypto
