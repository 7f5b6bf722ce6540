#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"
#include "tarvex/crypto/key.h"
#include "tarvex/system/date_time.h"

namespace Tarvex::Crypto {

// An X.509 certificate, and the way to the next one of its chain. Never changes; any thread may use
// it. Everything but GetNext and GetBlob throws CryptoException when the bytes are no certificate:
// they are first looked at here.
class TARVEX_API Certificate : public virtual Object {
public:
   // Null at the end of the chain. No reference is added.
   virtual Certificate* GetNext() const = 0;
   // The DER bytes. No reference is added.
   virtual const Blob* GetBlob() const = 0;
   virtual Blob* GetBlob() = 0;
   // The SHA-1 thumbprint, as 0A:1B:...
   virtual std::string GetThumbprint() const = 0;
   // The same with another digest ("sha256"); empty when there is none of that name.
   virtual std::string GetThumbprint(const char* digestName) const = 0;
   // The period of validity, in UTC.
   virtual System::DateTime GetNotBefore() const = 0;
   virtual System::DateTime GetNotAfter() const = 0;
   virtual void GetPublicKey(Ref<PublicKey>& key) const = 0;
   virtual bool Equals(const Certificate* other) const = 0;
   // Distinguished names as in RFC 2253, in UTF-8.
   virtual std::string GetSubjectName() const = 0;
   virtual std::string GetIssuerName() const = 0;
};

// These replace `certificate` on success only.

// The certificates of a PEM file as one chain, in the file's order. CryptoException when the file
// has none, or a damaged one.
TARVEX_API void CreateCertificate(const std::string& path, const std::string& passPhrase,
                                  Ref<Certificate>& certificate);
// Copies the DER bytes and does not look at them.
TARVEX_API void CreateCertificate(const unsigned char* data, int32_t length,
                                  Ref<Certificate>& certificate);
// The first certificate of a PEM text, without a chain. InvalidArgumentException when there is
// none.
TARVEX_API void CreatePEMCertificate(const char* text, int32_t length,
                                     Ref<Certificate>& certificate);

}  // namespace Tarvex::Crypto
