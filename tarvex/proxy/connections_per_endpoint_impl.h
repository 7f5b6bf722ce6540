#pragma once

#include <map>
#include <string>

#include "tarvex/core/config.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/proxy/connections_per_endpoint.h"

namespace Tarvex::Http {

class ConnectionsPerEndpointImpl : public virtual ConnectionsPerEndpoint,
                                   public System::LockableObjectImpl {
public:
   // The views "tarvex/http" and "proxy"; either may be null.
   ConnectionsPerEndpointImpl(Service::Config::View* http, Service::Config::View* proxy);

   uint32_t GetDefaultMaxConnectionsPerEndpoint() override { return _defaultLimit; }
   const uint32_t& GetDefaultMaxConnectionsPerEndpointRef() override { return _defaultLimit; }
   void AddEndpoint(const std::string& name, uint32_t limit) override;
   bool IncrementConnectionsPerEndpoint(const std::string& name, Ref<Decrement>& out) override;

private:
   class DecrementImpl;

   struct Entry {
      uint32_t connections;
      uint32_t limit;
   };

   uint32_t ReadDefaultLimit(Service::Config::View* http, Service::Config::View* proxy) const;
   void ReadEndpoints(const std::string& list);
   void DecrementConnectionsPerEndpoint(const std::string& name);

   const Ref<Service::Logger> _logger;
   const uint32_t _defaultLimit;
   std::map<std::string, Entry> _endpoints TARVEX_GUARDED_BY(this);  // only ever grows
};

}  // namespace Tarvex::Http
