#pragma once

#include <string>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/core/stream.h"
#include "tarvex/proxy/connections_per_endpoint.h"
#include "tarvex/proxy/endpoint_spec.h"
#include "tarvex/ssl/ssl_context.h"

namespace Tarvex::Http {

// A reverse proxy: one port in front of many services. Each request goes to the endpoint with the
// longest namespace that its path lies in. Any thread may use it, also while it runs.
class TARVEX_API ProxySvc : public virtual Object {
public:
   // Accepts clients from now on. Once.
   virtual void Start() = 0;
   // Closes the socket; connections that exist go on.
   virtual void Stop() = 0;

   // Throws AlreadyExistsException for a namespace that is taken, NotSupportedException for a back
   // end over TLS when there is no TLS context, InvalidArgumentException for a bad ticket template.
   virtual void AddEndpoint(EndpointSpec* spec) = 0;
   // Throws NotFoundException.
   virtual void RemoveEndpoint(const std::string& serverNamespace) = 0;
   // Replaces all endpoints in one step, or none when it throws, as AddEndpoint does; of several
   // for one namespace the first counts. Connections to the back end of an equal one stay in use.
   virtual void SetEndpoints(const std::vector<Ref<EndpointSpec>>& specs) = 0;
   // Appends them in the order of their namespaces.
   virtual void GetEndpoints(std::vector<Ref<EndpointSpec>>& out) = 0;
   // `out` is empty when no endpoint serves the path. With `exactOnly` only the path's own
   // namespace counts.
   virtual void FindEndpoint(const std::string& path, bool exactOnly, Ref<EndpointSpec>& out) = 0;

   // Whether endpoints that redirect to https do so for clients on this machine too. Throws
   // NotSupportedException on a proxy whose clients come over TLS.
   virtual void SetRedirectLocalClients(bool redirect) = 0;
   virtual bool GetRedirectLocalClients() = 0;
   // For connections from now on. Throws InvalidArgumentException when a proxy that makes its own
   // contexts gets none to make them from.
   virtual void SetSSLContext(Ssl::SSLContext* context) = 0;
};

// With `useSSL` clients have to come over TLS. Without it, the context is for back ends alone; it
// may be null then, and so may `connections`. `httpsPort` is where redirects to https lead.
TARVEX_API Ref<ProxySvc> CreateReverseHttpProxy(Service::Logger* logger,
                                                System::ServerSocket* socket,
                                                Ssl::SSLContext* sslContext, int httpsPort,
                                                bool useSSL, ConnectionsPerEndpoint* connections);
// Uses TLS exactly when there is a context.
TARVEX_API void CreateReverseHttpProxy(Service::Logger* logger, System::ServerSocket* socket,
                                       Ssl::SSLContext* sslContext, int httpsPort,
                                       ConnectionsPerEndpoint* connections, Ref<ProxySvc>& out);

}  // namespace Tarvex::Http
