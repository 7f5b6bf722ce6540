/*
 * Holds the descriptions of the ways to a server: plain TCP, a named pipe, and the layers SSL and
 * proxy tunnel, which wrap another spec. The Create functions are the only way in; each builds one
 * hidden class and hands it out through `out`. Layers form a chain by reference, for example SSL
 * over a tunnel over TCP, and a question that a layer does not answer itself goes down to its
 * base. All fields are const, so threads share specs without a lock.
 */
#include "tarvex/http/client/connection_spec.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/http/message/uri.h"
#include "tarvex/ssl/ssl_context.h"

namespace Tarvex::Http {

namespace {

class ConnectionSpecImpl : public WeakLinkableImpl<ObjectImpl>, public virtual ConnectionSpec {
public:
   bool GetFlag() override { return _flag; }

protected:
   explicit ConnectionSpecImpl(bool flag) : _flag(flag) {}

private:
   const bool _flag;
};

// Passes the names on to the base, so a derived layer overrides only what it changes. ToString
// comes from the base too: for SSL over TCP the printed address is that of the TCP spec, not of
// the layer. The flag is copied once, when the layer is made.
class LayeredConnectionSpecImpl : public ConnectionSpecImpl, public virtual LayeredConnectionSpec {
public:
   std::string ToString() const override { return _base->ToString(); }
   std::string GetHostName() override { return _base->GetHostName(); }
   std::string GetHostHeader() override { return _base->GetHostHeader(); }
   void GetBase(Ref<ConnectionSpec>& out) override { out = _base; }

protected:
   // The base class is initialized before _base and already calls GetFlag, so the null check has
   // to sit inside this very expression. When it throws, the Create function has not yet assigned
   // `out`, which keeps its old value.
   explicit LayeredConnectionSpecImpl(ConnectionSpec* base)
         : ConnectionSpecImpl(Checked(base)->GetFlag()), _base(base) {}

private:
   static ConnectionSpec* Checked(ConnectionSpec* base) {
      if (!base) {
         throw InvalidArgumentException();
      }
      return base;
   }

   const Ref<ConnectionSpec> _base;
};

class TCPConnectionSpecImpl : public ConnectionSpecImpl, public virtual TCPConnectionSpec {
public:
   // The port is always part of the header, even a usual one: host "a" with port 80 gives "a:80".
   // FormatURIHostName is applied to the header only; GetHostName returns the host as it was
   // given.
   TCPConnectionSpecImpl(const std::string& host, int32_t port, bool flag)
         : ConnectionSpecImpl(flag),
           _hostHeader(ASPrint("%1:%2", FormatURIHostName(host), port)),
           _host(host),
           _port(port) {}

   std::string ToString() const override {
      // The address tells apart specs with equal content, which count as different servers.
      return ASPrint("<cs p:%1, TCP:%2>", static_cast<const void*>(this), _hostHeader);
   }
   std::string GetHostName() override { return _host; }
   std::string GetHostHeader() override { return _hostHeader; }
   int32_t GetPort() override { return _port; }

private:
   const std::string _hostHeader;
   const std::string _host;
   const int32_t _port;
};

class NamedPipeConnectionSpecImpl : public ConnectionSpecImpl,
                                    public virtual NamedPipeConnectionSpec {
public:
   NamedPipeConnectionSpecImpl(const std::string& pipeName, bool flag)
         : ConnectionSpecImpl(flag), _pipeName(pipeName) {}

   std::string ToString() const override {
      return ASPrint("<cs p:%1, PIPE:%2>", static_cast<const void*>(this), _pipeName);
   }
   // A pipe has no host, so callers must be ready for an empty name; GetPipeName tells where to
   // connect.
   std::string GetHostName() override { return ""; }
   std::string GetHostHeader() override { return ""; }
   std::string GetPipeName() override { return _pipeName; }

private:
   const std::string _pipeName;
};

// Adds only what the handshake needs and leaves the host to the base. Over a tunnel to "b:443" the
// host header is therefore "b:443", not the proxy's.
class SSLConnectionSpecImpl : public LayeredConnectionSpecImpl, public virtual SSLConnectionSpec {
public:
   SSLConnectionSpecImpl(ConnectionSpec* base, Ssl::SSLContext* context,
                         const std::string& peerName, const std::string& thumbprint)
         : LayeredConnectionSpecImpl(base),
           _context(context),
           _peerName(peerName),
           _thumbprint(thumbprint) {}

   Ssl::SSLContext* GetSSLContext() override { return _context.Get(); }
   std::string GetPeerName() override { return _peerName; }
   std::string GetThumbprint() override { return _thumbprint; }

private:
   const Ref<Ssl::SSLContext> _context;
   const std::string _peerName;
   const std::string _thumbprint;
};

// Answers with the far end instead of the base, which is the proxy and is reached through GetBase.
// Host and target are stored independently and not compared, so the caller has to pass a pair that
// belongs together, such as "b" and "b:443".
class TunneledConnectionSpecImpl : public LayeredConnectionSpecImpl,
                                   public virtual TunneledConnectionSpec {
public:
   TunneledConnectionSpecImpl(ConnectionSpec* base, const std::string& host,
                              const std::string& target, const std::string& proxyAuthorization)
         : LayeredConnectionSpecImpl(base),
           _host(host),
           _target(target),
           _proxyAuthorization(proxyAuthorization) {}

   std::string GetHostName() override { return _host; }
   std::string GetHostHeader() override { return _target; }  // who gets the requests
   std::string GetTarget() override { return _target; }
   std::string GetProxyAuthorization() override { return _proxyAuthorization; }

private:
   const std::string _host;
   const std::string _target;
   const std::string _proxyAuthorization;
};

}  // namespace

void CreateTCPConnectionSpec(const std::string& host, int32_t port, bool flag,
                             Ref<ConnectionSpec>& out) {
   out = new TCPConnectionSpecImpl(host, port, flag);
}

void CreateNamedPipeConnectionSpec(const std::string& pipeName, bool flag,
                                   Ref<ConnectionSpec>& out) {
   out = new NamedPipeConnectionSpecImpl(pipeName, flag);
}

void CreateSSLConnectionSpec(ConnectionSpec* base, Ssl::SSLContext* context,
                             const std::string& peerName, const std::string& thumbprint,
                             Ref<ConnectionSpec>& out) {
   out = new SSLConnectionSpecImpl(base, context, peerName, thumbprint);
}

void CreateTunneledConnectionSpec(ConnectionSpec* base, const std::string& host,
                                  const std::string& target, Ref<ConnectionSpec>& out) {
   // Goes through the other function so that both make the same class and check the base alike.
   CreateHttpsTunneledConnectionSpec(base, host, target, "", out);
}

void CreateHttpsTunneledConnectionSpec(ConnectionSpec* base, const std::string& host,
                                       const std::string& target,
                                       const std::string& proxyAuthorization,
                                       Ref<ConnectionSpec>& out) {
   out = new TunneledConnectionSpecImpl(base, host, target, proxyAuthorization);
}

}  // namespace Tarvex::Http
