#pragma once

#include <atomic>
#include <chrono>
#include <list>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/http/client/binding_cache.h"
#include "tarvex/http/client/connection_pool.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Http {

// Every connection and every connect in progress takes one of its server's places, from the moment
// it is begun until it is gone. Requests wait in their server's queue until there is an idle
// connection or a place.
class HttpConnectionPoolImpl : public WeakLinkableImpl<ObjectImpl>,
                               public virtual HttpConnectionPool {
public:
   class Cnx;                       // pooled_connection.h
   class PendingConnectionRequest;  // pending_connection_request.h
   class PendingLayeredConnect;     // connecting.h

   struct Settings {
      const char* role = "Other";  // in the statistics
      int32_t maxPoolConnections = 20;
      int32_t maxOpenConnections = 20;  // to each server; less than 1: no limit
      std::chrono::microseconds idleTimeout = std::chrono::minutes(15);
      std::chrono::microseconds maxConnectionAge{0};  // 0: no limit
      // How long a connection is idle before a read waits for its end. Most are used again sooner,
      // and then save it.
      std::chrono::microseconds watchDelay = std::chrono::milliseconds(100);
      // Who has waited longer for a connection is named in the log.
      std::chrono::microseconds longestWait = std::chrono::seconds(10);
   };

   explicit HttpConnectionPoolImpl(const Settings& settings);

   void GetConnection(ConnectionSpec* spec, Ref<System::Stream>& out) override;
   void AsyncGetConnection(ConnectionSpec* spec, const ConnectionCallback& callback,
                           Ref<PendingRequestItem>& out) override;
   void ReturnConnection(System::Stream* connection) override;
   void CloseIdleConnections(ConnectionSpec* spec) override;
   void GetBindingInfo(ConnectionSpec* spec, const std::type_info& kind,
                       Ref<System::BindingInfo>& local, Ref<System::BindingInfo>& peer) override;
   void SetIdleTimeout(int64_t timeoutMicros) override;
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

   // An idle connection at once, for callers that want to save the way through the pool's threads;
   // null when there is none or when others wait.
   Ref<System::Stream> TryGetConnection(ConnectionSpec* spec);

private:
   // The newest first.
   struct Newer {
      bool operator()(const Ref<Cnx>& first, const Ref<Cnx>& second) const;
   };
   using IdleSet = std::set<Ref<Cnx>, Newer>;

   struct ServerEntry {
      Ref<ConnectionSpec> spec;
      std::list<Ref<PendingConnectionRequest>> pending;
      IdleSet idle;
      int32_t count = 0;  // of places taken
   };
   using ServerMap = std::unordered_map<ConnectionSpec*, ServerEntry>;

   // What is let go under the lock is closed and released behind it: declare it before the lock.
   struct Released {
      ~Released();
      std::vector<Ref<Cnx>> connections;
      std::vector<Ref<ConnectionSpec>> specs;
   };

   void FinalDecRef() override;

   // Serves waiting requests as long as there are connections or places for them.
   void ProcessPendingConnections(ConnectionSpec* spec);
   // Gives the request this connection, or another idle one, or has one made in its place. Null
   // stands for a place that has been taken. Whether the request has got a connection that was not
   // idle before.
   bool Serve(PendingConnectionRequest* request, Ref<Cnx> connection, bool wasIdle = true);
   void StartConnection(PendingConnectionRequest* request);
   void OnConnectComplete(PendingConnectionRequest* request, Cnx* connection,
                          System::Stream* stream, Exception* error);

   Ref<Cnx> GetIdleConnection(ServerEntry& server) TARVEX_REQUIRES(_mutex);
   // Has the pool call the function once after a time, unless it is about to.
   void CallLater(std::atomic<bool>& isScheduled, int64_t delay,
                  void (HttpConnectionPoolImpl::*function)());
   void WatchIdleConnections();
   void WarnOfWaitingRequests();

   void DropOldConnections(Released& released) TARVEX_REQUIRES(_mutex);
   void DropIdleConnection(const Ref<Cnx>& connection, Released& released) TARVEX_REQUIRES(_mutex);
   bool IncConnectionCount(ServerEntry& server) TARVEX_REQUIRES(_mutex);
   Ref<PendingConnectionRequest> PopPendingConnection(ServerEntry& server) TARVEX_REQUIRES(_mutex);
   void ForgetIfUnused(ServerMap::iterator server, Released& released) TARVEX_REQUIRES(_mutex);

   // For connections and requests.
   void DecConnectionCount(ConnectionSpec* spec);
   void RemoveConnection(Cnx* connection);
   bool RemovePendingRequest(PendingConnectionRequest* request);

   const char* const _role;
   const int32_t _maxPoolConnections;
   const int32_t _maxOpenConnections;
   const int64_t _maxConnectionAge;
   const int64_t _watchDelay;
   const int64_t _longestWait;
   const Ref<Service::Logger> _log;
   BindingCache _bindings;
   std::atomic<int64_t> _idleTimeout;
   // Searches among the idle connections. A request that waits is there for each of its own.
   std::atomic<int64_t> _hits{0};
   std::atomic<int64_t> _misses{0};
   std::atomic<bool> _isWatchScheduled{false};
   std::atomic<bool> _isWarningScheduled{false};

   Platform::Mutex _mutex;
   ServerMap _servers TARVEX_GUARDED_BY(_mutex);
   IdleSet _idle TARVEX_GUARDED_BY(_mutex);  // of all servers
};

}  // namespace Tarvex::Http
