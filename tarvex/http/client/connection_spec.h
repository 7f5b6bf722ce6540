#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/weak_link.h"

namespace Tarvex::Ssl {
class SSLContext;
}

// How a client reaches a server. Specs never change, so any thread may use one. Clients tell
// servers apart by the spec itself: two specs with equal content are two servers.
namespace Tarvex::Http {

class TARVEX_API ConnectionSpec : public virtual WeakLinkable {
public:
   virtual std::string GetHostName() = 0;
   // For the field "Host"; empty for a pipe.
   virtual std::string GetHostHeader() = 0;
   // What the spec was made with. Set, a connection can be used again after the server has asked
   // for a login.
   virtual bool GetFlag() = 0;
};

class TARVEX_API TCPConnectionSpec : public virtual ConnectionSpec {
public:
   virtual int32_t GetPort() = 0;
};

class TARVEX_API NamedPipeConnectionSpec : public virtual ConnectionSpec {
public:
   virtual std::string GetPipeName() = 0;
};

// A connection through another one.
class TARVEX_API LayeredConnectionSpec : public virtual ConnectionSpec {
public:
   virtual void GetBase(Ref<ConnectionSpec>& out) = 0;
};

class TARVEX_API SSLConnectionSpec : public virtual LayeredConnectionSpec {
public:
   // No reference is added.
   virtual Ssl::SSLContext* GetSSLContext() = 0;
   // Whom the server has to prove to be.
   virtual std::string GetPeerName() = 0;
   virtual std::string GetThumbprint() = 0;
};

// Through an HTTP proxy, which connects to the target.
class TARVEX_API TunneledConnectionSpec : public virtual LayeredConnectionSpec {
public:
   virtual std::string GetTarget() = 0;
   virtual std::string GetProxyAuthorization() = 0;
};

TARVEX_API void CreateTCPConnectionSpec(const std::string& host, int32_t port, bool flag,
                                        Ref<ConnectionSpec>& out);
TARVEX_API void CreateNamedPipeConnectionSpec(const std::string& pipeName, bool flag,
                                              Ref<ConnectionSpec>& out);

// These throw InvalidArgumentException without a base.
TARVEX_API void CreateSSLConnectionSpec(ConnectionSpec* base, Ssl::SSLContext* context,
                                        const std::string& peerName, const std::string& thumbprint,
                                        Ref<ConnectionSpec>& out);
TARVEX_API void CreateTunneledConnectionSpec(ConnectionSpec* base, const std::string& host,
                                             const std::string& target, Ref<ConnectionSpec>& out);
// The authorization reaches the proxy only.
TARVEX_API void CreateHttpsTunneledConnectionSpec(ConnectionSpec* base, const std::string& host,
                                                  const std::string& target,
                                                  const std::string& proxyAuthorization,
                                                  Ref<ConnectionSpec>& out);

}  // namespace Tarvex::Http
