#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::Crypto {
class Certificate;
}

namespace Tarvex::System {

class AuthTokenHelper;

// What a stream is bound to. Immutable, so any thread may read it; cast it to the kind wanted.
class TARVEX_API BindingInfo : public virtual Object {};

class TARVEX_API TCPBindingInfo : public virtual BindingInfo {
public:
   // The address as text, without the port.
   virtual std::string GetAddress() = 0;
   virtual int32_t GetPort() = 0;
};

class TARVEX_API NamedPipeBindingInfo : public virtual BindingInfo {
public:
   virtual std::string GetPipeName() = 0;
   virtual std::string GetClientUserName() = 0;
   virtual void GetClientToken(Ref<AuthTokenHelper>& out) = 0;
};

// The peer of a TLS connection as its handshake found it.
class TARVEX_API SSLBindingInfo : public virtual BindingInfo {
public:
   // As /O=Field/CN=x, cut at 511 bytes, and a value may hold a slash: to know who it is, ask
   // GetPeerCertificate()->GetSubjectName().
   virtual const std::string& GetSubject() = 0;
   // Null when the peer sent none. No reference is added.
   virtual Crypto::Certificate* GetPeerCertificate() = 0;
   virtual const std::string& GetPeerThumbprint() = 0;
   virtual bool IsTrusted() = 0;
   virtual bool IsTrustedAndHostMatched() = 0;
   virtual const std::string& GetProblemText() = 0;
};

}  // namespace Tarvex::System
