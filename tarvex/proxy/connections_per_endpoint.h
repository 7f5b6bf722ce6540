#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::Http {

// Limits how many connections each endpoint of a proxy may have open. Any thread may use it.
class TARVEX_API ConnectionsPerEndpoint : public virtual Object {
public:
   // A connection that counts. The release of the last reference gives it back.
   class Decrement : public virtual Object {};

   // For endpoints without a limit of their own. 0 means unlimited, here and below.
   virtual uint32_t GetDefaultMaxConnectionsPerEndpoint() = 0;
   virtual const uint32_t& GetDefaultMaxConnectionsPerEndpointRef() = 0;
   // Gives an endpoint its own limit. The first limit that a name got stays.
   virtual void AddEndpoint(const std::string& name, uint32_t limit) = 0;
   // Whether the endpoint may have one more connection. `out` has to be empty; it stays so when the
   // endpoint is unlimited.
   virtual bool IncrementConnectionsPerEndpoint(const std::string& name, Ref<Decrement>& out) = 0;
};

// With the limits that the application's configuration sets. Throws NumberFormatException when one
// is no number.
TARVEX_API Ref<ConnectionsPerEndpoint> MakeConnectionsPerEndpoint();

}  // namespace Tarvex::Http
