#pragma once

#include <cstdint>
#include <typeinfo>

#include "tarvex/core/binding_info.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/stats.h"
#include "tarvex/core/stream.h"
#include "tarvex/core/work_queue.h"
#include "tarvex/http/client/connection_spec.h"

namespace Tarvex::Http {

// A request under way, for a connection or for an answer.
class TARVEX_API PendingRequestItem : public virtual System::ScheduledItem {
public:
   using System::ScheduledItem::Cancel;
   // Ends the request with a copy of the reason, or with CanceledException for null. Whether it was
   // still under way.
   virtual bool Cancel(Exception* reason) = 0;
};

// A connection, or null and the failure, which belongs to the caller: clone it to keep it.
using ConnectionCallback = Functor<void, System::Stream*, Exception*>;

// A way to a server that the host opens itself, for kinds of connections that the library does not
// know.
class TARVEX_API CustomConnectionSpec : public virtual ConnectionSpec {
public:
   // Starts to connect and calls back once, from any thread. `out` may be left empty when there is
   // nothing to cancel.
   virtual void Connect(Ref<System::ScheduledItem>& out, const ConnectionCallback& callback) = 0;
};

// Keeps the connections of HTTP clients for reuse and limits how many are open to each server. A
// server is a spec: two specs with equal content are two servers. Any thread may call.
class TARVEX_API HttpConnectionPool : public virtual Object,
                                      public virtual PerfCounter::LwStatsProvider {
public:
   // Waits for a connection, or throws why there is none.
   virtual void GetConnection(ConnectionSpec* spec, Ref<System::Stream>& out) = 0;
   // Calls back exactly once, on a thread of the application's pool. Requests for one server are
   // served in the order in which they came. `out` is filled before anything can complete.
   // Callbacks of AsyncGetConnection and of its streams go before all other work: keep them short.
   virtual void AsyncGetConnection(ConnectionSpec* spec, const ConnectionCallback& callback,
                                   Ref<PendingRequestItem>& out) = 0;
   // Gives back a connection of this pool that can carry another request: its last response has
   // been read to the end. One that is only released is closed.
   virtual void ReturnConnection(System::Stream* connection) = 0;
   // Closes the idle connections to a server; null stands for all servers.
   virtual void CloseIdleConnections(ConnectionSpec* spec) = 0;
   // Both ends of the connection made last for the spec, by kind: TCPBindingInfo,
   // NamedPipeBindingInfo or SSLBindingInfo. Null where there is none.
   virtual void GetBindingInfo(ConnectionSpec* spec, const std::type_info& kind,
                               Ref<System::BindingInfo>& local, Ref<System::BindingInfo>& peer) = 0;
   // Microseconds; for connections that become idle from now on.
   virtual void SetIdleTimeout(int64_t timeoutMicros) = 0;
};

// A pool that keeps at most `maxPoolConnections` idle connections, for all servers together, and
// opens at most `maxConnectionsPerServer` to each: 0 takes the setting
// "tarvex/http/defaultClientPoolConnectionsPerServer", a negative number is no limit.
TARVEX_API void CreateHttpConnectionPool(int32_t maxPoolConnections, int64_t idleTimeoutMicros,
                                         int32_t maxConnectionsPerServer,
                                         Ref<HttpConnectionPool>& out);
// The process's own pool, made when it is first needed. No reference is added.
TARVEX_API HttpConnectionPool* GetDefaultConnectionPool();

}  // namespace Tarvex::Http
