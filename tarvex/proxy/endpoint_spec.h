#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

// What the reverse proxy does with the requests whose path lies under one namespace: a host makes a
// spec for each endpoint and adds it to the proxy. Specs never change, so any thread may use them.
namespace Tarvex::Http {

class TARVEX_API EndpointSpec : public ObjectImpl {
public:
   enum Action : int32_t {
      Allow = 0,
      // Answered with 403. Whoever writes the path of such an endpoint, or of one with
      // RequestCertificate, in other upper and lower case gets a 400, unless an endpoint has just
      // that name.
      Reject = 1,
      Redirect = 2,  // to the target of a ServerRedirectSpec, else to https
      // The client is asked for its certificate first, and the back end gets it in
      // X-SSL-Client-Certificate. The back end decides: a client that shows none, or comes by the
      // port without TLS, is forwarded without that field; and unless the setting clientCAListFile
      // names authorities, so is one with a certificate that he has made himself, with it.
      RequestCertificate = 3,
   };

   EndpointSpec(std::string serverNamespace, Action action);

   std::string ToString() const override;
   // The same without type and address, which are nobody's business outside. Not escaped.
   std::string DescribeToClient() const;

   // Whether connections made for one serve the other as well: same class, all fields equal.
   virtual bool Equals(const EndpointSpec* other) const;

   const std::string _serverNamespace;  // as given, with or without a final "/"
   const Action _action;
};

// On this machine, over TCP.
class TARVEX_API LocalServiceSpec : public EndpointSpec {
public:
   LocalServiceSpec(std::string serverNamespace, Action action, int32_t port);
   bool Equals(const EndpointSpec* other) const override;

   const int32_t _port;
};

class TARVEX_API RemoteServiceSpec : public EndpointSpec {
public:
   RemoteServiceSpec(std::string serverNamespace, Action action, std::string host, int32_t port,
                     std::string remoteNamespace, bool rewriteUri);
   bool Equals(const EndpointSpec* other) const override;

   const std::string _host;
   const int32_t _port;
   const std::string _remoteNamespace;  // takes the place of the server's when `_rewriteUri` is set
   const bool _rewriteUri;
};

// Over TLS. The back end proves itself by the thumbprint ("0A:1B:...", SHA-1 to SHA-512), or by a
// trusted chain with its name.
class TARVEX_API SSLRemoteServiceSpec : public RemoteServiceSpec {
public:
   SSLRemoteServiceSpec(std::string serverNamespace, Action action, std::string host, int32_t port,
                        std::string remoteNamespace, bool rewriteUri, std::string thumbprint);
   bool Equals(const EndpointSpec* other) const override;

   const std::string _thumbprint;
};

class TARVEX_API NamedPipeServiceSpec : public EndpointSpec {
public:
   NamedPipeServiceSpec(std::string serverNamespace, Action action, std::string pipeName);
   bool Equals(const EndpointSpec* other) const override;

   const std::string _pipeName;
};

// With the action Redirect.
class TARVEX_API ServerRedirectSpec : public EndpointSpec {
public:
   ServerRedirectSpec(std::string serverNamespace, Action action, std::string host, int32_t port,
                      int32_t responseCode, bool secure);
   bool Equals(const EndpointSpec* other) const override;

   const std::string _host;      // the request's when empty
   const int32_t _port;          // -1 for none in the URL
   const int32_t _responseCode;  // 301; anything else is sent as 302
   const bool _secure;
};

// Bytes in both directions, behind a CONNECT or behind any other request as it came. So nothing
// that the back end reads there is the proxy's word, such as who the client is.
class TARVEX_API TunnelSpec : public EndpointSpec {
public:
   using EndpointSpec::EndpointSpec;
};

class TARVEX_API LocalTunnelSpec : public TunnelSpec {
public:
   LocalTunnelSpec(std::string serverNamespace, Action action, int32_t port);
   bool Equals(const EndpointSpec* other) const override;

   const int32_t _port;
};

class TARVEX_API RemoteTunnelSpec : public TunnelSpec {
public:
   RemoteTunnelSpec(std::string serverNamespace, Action action, std::string host, int32_t port);
   bool Equals(const EndpointSpec* other) const override;

   const std::string _host;
   const int32_t _port;
};

class TARVEX_API NamedPipeTunnelSpec : public TunnelSpec {
public:
   NamedPipeTunnelSpec(std::string serverNamespace, Action action, std::string pipeName);
   bool Equals(const EndpointSpec* other) const override;

   const std::string _pipeName;
};

// To the pipe that the path behind the namespace names: the ticket, in place of the template's
// "%1".
class TARVEX_API TicketTunnelSpec : public TunnelSpec {
public:
   TicketTunnelSpec(std::string serverNamespace, Action action, std::string pipeNameTemplate);
   bool Equals(const EndpointSpec* other) const override;

   const std::string _pipeNameTemplate;
};

// Made by the proxy for one request that asks for a web socket; not for hosts.
class TARVEX_API WSTunnelSpec : public TunnelSpec {
public:
   WSTunnelSpec(std::string serverNamespace, Action action, std::string host, int32_t port);
   std::string ToString() const override;
   bool Equals(const EndpointSpec* other) const override;

   const std::string _host;
   const int32_t _port;
};

class TARVEX_API WSSTunnelSpec : public TunnelSpec {
public:
   WSSTunnelSpec(std::string serverNamespace, Action action, std::string host, int32_t port,
                 std::string thumbprint);
   std::string ToString() const override;
   bool Equals(const EndpointSpec* other) const override;

   const std::string _host;
   const int32_t _port;
   const std::string _thumbprint;
};

}  // namespace Tarvex::Http
