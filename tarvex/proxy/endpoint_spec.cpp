#include "tarvex/proxy/endpoint_spec.h"

#include <tuple>
#include <typeinfo>
#include <utility>

#include "tarvex/core/print_formatter.h"

namespace Tarvex::Http {

namespace {

const char* GetActionName(EndpointSpec::Action action) {
   switch (action) {
      case EndpointSpec::Allow:
         return "Allow";
      case EndpointSpec::Reject:
         return "Reject";
      case EndpointSpec::Redirect:
         return "Redirect";
      case EndpointSpec::RequestCertificate:
         return "RequestCertificate";
   }
   return "Invalid";
}

// For specs of one class, which EndpointSpec::Equals has made sure of.
template <typename Spec, typename... Fields>
bool HasSameFields(const Spec& spec, const EndpointSpec* other, Fields Spec::*... fields) {
   const auto& that = static_cast<const Spec&>(*other);
   return std::tie(spec.*fields...) == std::tie(that.*fields...);
}

}  // namespace

EndpointSpec::EndpointSpec(std::string serverNamespace, Action action)
      : _serverNamespace(std::move(serverNamespace)), _action(action) {}

std::string EndpointSpec::ToString() const {
   return ASPrint("%1 _serverNamespace = %2 action = %3", ObjectImpl::ToString(), _serverNamespace,
                  GetActionName(_action));
}

std::string EndpointSpec::DescribeToClient() const {
   const std::string prefix = ObjectImpl::ToString() + " ";
   const std::string text = ToString();
   return text.starts_with(prefix) ? text.substr(prefix.size()) : text;
}

bool EndpointSpec::Equals(const EndpointSpec* other) const {
   return other == this || (other && typeid(*this) == typeid(*other) && _action == other->_action &&
                            _serverNamespace == other->_serverNamespace);
}

LocalServiceSpec::LocalServiceSpec(std::string serverNamespace, Action action, int32_t port)
      : EndpointSpec(std::move(serverNamespace), action), _port(port) {}

bool LocalServiceSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) && HasSameFields(*this, other, &LocalServiceSpec::_port);
}

RemoteServiceSpec::RemoteServiceSpec(std::string serverNamespace, Action action, std::string host,
                                     int32_t port, std::string remoteNamespace, bool rewriteUri)
      : EndpointSpec(std::move(serverNamespace), action),
        _host(std::move(host)),
        _port(port),
        _remoteNamespace(std::move(remoteNamespace)),
        _rewriteUri(rewriteUri) {}

bool RemoteServiceSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) &&
          HasSameFields(*this, other, &RemoteServiceSpec::_host, &RemoteServiceSpec::_port,
                        &RemoteServiceSpec::_remoteNamespace, &RemoteServiceSpec::_rewriteUri);
}

SSLRemoteServiceSpec::SSLRemoteServiceSpec(std::string serverNamespace, Action action,
                                           std::string host, int32_t port,
                                           std::string remoteNamespace, bool rewriteUri,
                                           std::string thumbprint)
      : RemoteServiceSpec(std::move(serverNamespace), action, std::move(host), port,
                          std::move(remoteNamespace), rewriteUri),
        _thumbprint(std::move(thumbprint)) {}

bool SSLRemoteServiceSpec::Equals(const EndpointSpec* other) const {
   return RemoteServiceSpec::Equals(other) &&
          HasSameFields(*this, other, &SSLRemoteServiceSpec::_thumbprint);
}

NamedPipeServiceSpec::NamedPipeServiceSpec(std::string serverNamespace, Action action,
                                           std::string pipeName)
      : EndpointSpec(std::move(serverNamespace), action), _pipeName(std::move(pipeName)) {}

bool NamedPipeServiceSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) &&
          HasSameFields(*this, other, &NamedPipeServiceSpec::_pipeName);
}

ServerRedirectSpec::ServerRedirectSpec(std::string serverNamespace, Action action, std::string host,
                                       int32_t port, int32_t responseCode, bool secure)
      : EndpointSpec(std::move(serverNamespace), action),
        _host(std::move(host)),
        _port(port),
        _responseCode(responseCode),
        _secure(secure) {}

bool ServerRedirectSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) &&
          HasSameFields(*this, other, &ServerRedirectSpec::_host, &ServerRedirectSpec::_port,
                        &ServerRedirectSpec::_responseCode, &ServerRedirectSpec::_secure);
}

LocalTunnelSpec::LocalTunnelSpec(std::string serverNamespace, Action action, int32_t port)
      : TunnelSpec(std::move(serverNamespace), action), _port(port) {}

bool LocalTunnelSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) && HasSameFields(*this, other, &LocalTunnelSpec::_port);
}

RemoteTunnelSpec::RemoteTunnelSpec(std::string serverNamespace, Action action, std::string host,
                                   int32_t port)
      : TunnelSpec(std::move(serverNamespace), action), _host(std::move(host)), _port(port) {}

bool RemoteTunnelSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) &&
          HasSameFields(*this, other, &RemoteTunnelSpec::_host, &RemoteTunnelSpec::_port);
}

NamedPipeTunnelSpec::NamedPipeTunnelSpec(std::string serverNamespace, Action action,
                                         std::string pipeName)
      : TunnelSpec(std::move(serverNamespace), action), _pipeName(std::move(pipeName)) {}

bool NamedPipeTunnelSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) &&
          HasSameFields(*this, other, &NamedPipeTunnelSpec::_pipeName);
}

TicketTunnelSpec::TicketTunnelSpec(std::string serverNamespace, Action action,
                                   std::string pipeNameTemplate)
      : TunnelSpec(std::move(serverNamespace), action),
        _pipeNameTemplate(std::move(pipeNameTemplate)) {}

bool TicketTunnelSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) &&
          HasSameFields(*this, other, &TicketTunnelSpec::_pipeNameTemplate);
}

WSTunnelSpec::WSTunnelSpec(std::string serverNamespace, Action action, std::string host,
                           int32_t port)
      : TunnelSpec(std::move(serverNamespace), action), _host(std::move(host)), _port(port) {}

std::string WSTunnelSpec::ToString() const {
   return ASPrint("%1 _port = %2", EndpointSpec::ToString(), _port);
}

bool WSTunnelSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) &&
          HasSameFields(*this, other, &WSTunnelSpec::_host, &WSTunnelSpec::_port);
}

WSSTunnelSpec::WSSTunnelSpec(std::string serverNamespace, Action action, std::string host,
                             int32_t port, std::string thumbprint)
      : TunnelSpec(std::move(serverNamespace), action),
        _host(std::move(host)),
        _port(port),
        _thumbprint(std::move(thumbprint)) {}

std::string WSSTunnelSpec::ToString() const {
   return ASPrint("%1 _port = %2", EndpointSpec::ToString(), _port);
}

bool WSSTunnelSpec::Equals(const EndpointSpec* other) const {
   return EndpointSpec::Equals(other) &&
          HasSameFields(*this, other, &WSSTunnelSpec::_host, &WSSTunnelSpec::_port,
                        &WSSTunnelSpec::_thumbprint);
}

}  // namespace Tarvex::Http
