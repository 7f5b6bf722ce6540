#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "tarvex/crypto/certificate_impl.h"
#include "tarvex/lib/memory/secret.h"

// The key store file: records one after another, each a tag in 256 bytes, the payload's length in
// 4, and the payload. Integers are little-endian. What bytes say is checked before it is used, and
// nothing here knows a file.
namespace Tarvex::Crypto {

using Bytes = std::span<const unsigned char>;

inline constexpr std::string_view kPrivateKeyTag = "--BEGIN PRIVATE KEY--";
inline constexpr std::string_view kCertificateTag = "--BEGIN CERTIFICATE--";
inline constexpr std::string_view kTrustedTag = "--BEGIN TRUSTED CERTIFICATE--";

struct KeyStoreRecord {
   std::string_view tag;
   Bytes payload;
   Bytes all;  // with its header, as it stands in the file
};

// FileFormatException when the bytes end within a record.
std::vector<KeyStoreRecord> SplitKeyStore(Bytes file);

// These throw InvalidArgumentException when a length leads out of the payload.
Ref<Blob> ParseBlob(Bytes payload);
// Takes one chain off the payload's front; null for an empty one.
Ref<CertificateImpl> ParseChain(Bytes& payload);

// These append to the bytes.
void AppendBlob(SecretBytes& out, const Blob& blob);
void AppendChain(SecretBytes& out, const Certificate* chain);
void AppendRecord(SecretBytes& out, std::string_view tag, Bytes payload);

}  // namespace Tarvex::Crypto
