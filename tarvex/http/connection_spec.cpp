#include "tarvex/http/connection_spec.h"

#include "tarvex/core/print_formatter.h"
#include "tarvex/http/connection_spec_impl.h"
#include "tarvex/http/uri.h"

namespace Tarvex::Http {

namespace {

class TCPConnectionSpecImpl : public ConnectionSpecImpl, public virtual TCPConnectionSpec {
public:
   TCPConnectionSpecImpl(const std::string& host, int32_t port, bool flag)
         : ConnectionSpecImpl(flag),
           _hostHeader(ASPrint("%1:%2", FormatURIHostName(host), port)),
           _host(host),
           _port(port) {}

   std::string ToString() const override {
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
   std::string GetHostName() override { return ""; }
   std::string GetHostHeader() override { return ""; }
   std::string GetPipeName() override { return _pipeName; }

private:
   const std::string _pipeName;
};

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

void CreateTunneledConnectionSpec(ConnectionSpec* base, const std::string& host,
                                  const std::string& target, Ref<ConnectionSpec>& out) {
   CreateHttpsTunneledConnectionSpec(base, host, target, "", out);
}

void CreateHttpsTunneledConnectionSpec(ConnectionSpec* base, const std::string& host,
                                       const std::string& target,
                                       const std::string& proxyAuthorization,
                                       Ref<ConnectionSpec>& out) {
   out = new TunneledConnectionSpecImpl(base, host, target, proxyAuthorization);
}

}  // namespace Tarvex::Http
