#pragma once

#include "tarvex/crypto/certificate.h"
#include "tarvex/crypto/parsed_form.h"

namespace Tarvex::Crypto {

class CertificateImpl : public ObjectImpl, public virtual Certificate {
public:
   explicit CertificateImpl(Ref<Blob> der, X509Handle parsed = nullptr)
         : _der(std::move(der)), _parsed(std::move(parsed)) {}
   ~CertificateImpl() override;

   // For whoever builds a chain, before others see it.
   void SetNext(Ref<CertificateImpl> next) { _next = std::move(next); }
   X509Handle GetParsed() const;

   Certificate* GetNext() const override { return _next.Get(); }
   const Blob* GetBlob() const override { return _der.Get(); }
   Blob* GetBlob() override { return _der.Get(); }
   std::string GetThumbprint() const override { return GetThumbprint("sha1"); }
   std::string GetThumbprint(const char* digestName) const override;
   System::DateTime GetNotBefore() const override;
   System::DateTime GetNotAfter() const override;
   void GetPublicKey(Ref<PublicKey>& key) const override;
   bool Equals(const Certificate* other) const override;
   std::string GetSubjectName() const override;
   std::string GetIssuerName() const override;

private:
   Ref<CertificateImpl> _next;
   const Ref<Blob> _der;
   const ParsedOnce<X509Handle> _parsed;
};

// A certificate that the crypto library has read already.
Ref<CertificateImpl> MakeCertificate(X509Handle certificate);

// Makes a chain of certificates that come one after another.
class ChainBuilder {
public:
   void Add(Ref<CertificateImpl> certificate);
   // Null when nothing was added.
   const Ref<CertificateImpl>& GetHead() const { return _head; }

private:
   Ref<CertificateImpl> _head;
   Ref<CertificateImpl> _last;
};

// A chain that shares nothing with the given one, which may be null.
Ref<CertificateImpl> CopyChain(const Certificate* certificate);

}  // namespace Tarvex::Crypto
