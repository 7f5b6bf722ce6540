/*
 * Holds what is known of a connection's peer: an identity fixed at construction and a verdict that
 * SetOutcome adds later. Until then the peer reads as not trusted. There is no lock, so the
 * verdict must be written before other threads can see the object.
 */
#pragma once

#include "tarvex/core/binding_info.h"
#include "tarvex/crypto/certificate.h"

namespace Tarvex::Ssl {

// Filled by the verification of the peer; does not change once a stream has published it.
class SSLBindingInfoImpl : public ObjectImpl, public virtual System::SSLBindingInfo {
public:
   // A peer of which nothing is known.
   SSLBindingInfoImpl() : SSLBindingInfoImpl("", nullptr, "") {}
   // Neither string may be null, since both become a std::string. The certificate may be, as for
   // an unknown peer.
   SSLBindingInfoImpl(const char* subject, Ref<Crypto::Certificate> certificate,
                      const char* thumbprint)
         : _subject(subject), _certificate(std::move(certificate)), _thumbprint(thumbprint) {}

   void SetOutcome(bool trusted, bool trustedAndHostMatched, const char* problemText);

   std::string ToString() const override;
   const std::string& GetSubject() override { return _subject; }
   Crypto::Certificate* GetPeerCertificate() override { return _certificate.Get(); }
   const std::string& GetPeerThumbprint() override { return _thumbprint; }
   bool IsTrusted() override { return _trusted; }
   bool IsTrustedAndHostMatched() override { return _trustedAndHostMatched; }
   const std::string& GetProblemText() override { return _problemText; }

private:
   const std::string _subject;
   const Ref<Crypto::Certificate> _certificate;
   const std::string _thumbprint;
   bool _trusted = false;
   bool _trustedAndHostMatched = false;
   std::string _problemText;
};

}  // namespace Tarvex::Ssl
