/*
 * Shares connections among requests, with one limit for each server and one for idle connections
 * in all. A request joins its server's queue; ProcessPendingConnections takes the first when there
 * is an idle connection or a free place, and Serve hands the connection over or starts a connect.
 * ReturnConnection passes a connection to the next request waiting or puts it among the idle. A
 * server's count covers connections in use, being made and idle. _mutex guards the entries and
 * idle sets; dropped idle connections are collected in a Released and closed after unlocking.
 */
#include <limits>

#include "tarvex/core/app_settings.h"
#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/thread_pool.h"
#include "tarvex/http/client/client_settings_impl.h"
#include "tarvex/http/client/connecting.h"
#include "tarvex/http/client/pending_connection_request.h"
#include "tarvex/http/client/pooled_connection.h"
#include "tarvex/pool/completion_waiter.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/system/clock.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;
using System::Stream;

namespace {

constexpr int32_t kDefaultPoolSize = 20;
constexpr int32_t kDefaultConnectionsPerServer = 20;

Ref<Logger> CreatePoolLogger() {
   static std::atomic<uint32_t> created{0};
   char number[16];
   snprintf(number, sizeof number, "%06u", created++ % 1'000'000);
   return Service::CreateLogger(ASPrint("HttpConnectionPool-%1", number));
}

Ref<HttpConnectionPoolImpl> CreatePool(HttpConnectionPoolImpl::Settings settings,
                                       Service::Config::View* view) {
   settings.maxConnectionAge = std::chrono::microseconds(
         Service::ReadSetting<int64_t>(view, "tarvex/http/maxPooledConnectionAgeMicros", 0));
   // 0 asks for the setting, and a setting of 0 for the default of 20. A negative number passes
   // both tests and means no limit in IncConnectionCount.
   if (settings.maxOpenConnections == 0) {
      settings.maxOpenConnections =
            Service::ReadSetting<int32_t>(view, "tarvex/http/defaultClientPoolConnectionsPerServer",
                                          kDefaultConnectionsPerServer);
   }
   if (settings.maxOpenConnections == 0) {
      settings.maxOpenConnections = kDefaultConnectionsPerServer;
   }
   return Ref<HttpConnectionPoolImpl>(new HttpConnectionPoolImpl(settings));
}

}  // namespace

void CreateHttpConnectionPool(int32_t maxPoolConnections, int64_t idleTimeoutMicros,
                              int32_t maxConnectionsPerServer, Ref<HttpConnectionPool>& out) {
   HttpConnectionPoolImpl::Settings settings;
   settings.maxPoolConnections = maxPoolConnections;
   settings.idleTimeout = std::chrono::microseconds(idleTimeoutMicros);
   settings.maxOpenConnections = maxConnectionsPerServer;
   out = CreatePool(settings, Service::GetAppSettings().Get());
}

HttpConnectionPool* GetDefaultConnectionPool() {
   // Never destroyed: threads may send requests until the process ends.
   static const auto& pool = *[] {
      const Ref<Service::Config::View> view = Service::GetAppSettings();
      HttpConnectionPoolImpl::Settings settings;
      settings.role = "Default";
      settings.maxPoolConnections = Service::ReadSetting<int32_t>(
            view.Get(), "tarvex/http/defaultClientPoolSize", kDefaultPoolSize);
      settings.maxOpenConnections = 0;
      return new Ref<HttpConnectionPoolImpl>(CreatePool(settings, view.Get()));
   }();
   return pool.Get();
}

// A negative pool size becomes 0. ReturnConnection compares it as a size_t, where -1 would be a
// huge number and no idle connection would be dropped for it.
HttpConnectionPoolImpl::HttpConnectionPoolImpl(const Settings& settings)
      : _role(settings.role),
        _maxPoolConnections(std::max(settings.maxPoolConnections, 0)),
        _maxOpenConnections(settings.maxOpenConnections),
        _maxConnectionAge(settings.maxConnectionAge.count()),
        _watchDelay(settings.watchDelay.count()),
        _longestWait(settings.longestWait.count()),
        _log(CreatePoolLogger()),
        _idleTimeout(settings.idleTimeout.count()) {
   LogTo(_log.Get(), Logger::kVerbose,
         "HttpConnectionPoolImpl created. maxPoolConnections = %1; idleTimeout = %2; "
         "maxOpenConnections = %3; maxConnectionAge = %4",
         settings.maxPoolConnections, settings.idleTimeout.count(), _maxOpenConnections,
         _maxConnectionAge);
}

void HttpConnectionPoolImpl::FinalDecRef() {
   // No request waits any more: each of them holds the pool.
   CloseIdleConnections(nullptr);
}

// A Released is declared before the lock in the functions that use it, so it is destroyed after
// the mutex is released. Closing may therefore come back to the pool and lock again.
HttpConnectionPoolImpl::Released::~Released() {
   for (const Ref<Cnx>& connection : connections) {
      connection->Close();
   }
}

// Puts the newest first, so in a set begin() is the youngest and rbegin() the oldest. Two with the
// same creation time still differ by their references; without that a set would take the second
// for a duplicate and leave it out.
bool HttpConnectionPoolImpl::Newer::operator()(const Ref<Cnx>& first,
                                               const Ref<Cnx>& second) const {
   const int64_t firstTime = first->GetCreationTime();
   const int64_t secondTime = second->GetCreationTime();
   return firstTime != secondTime ? firstTime > secondTime : first < second;
}

// Requests.

void HttpConnectionPoolImpl::GetConnection(ConnectionSpec* spec, Ref<Stream>& out) {
   const auto waiter = MakeRef<System::CompletionWaiter>();
   const auto connection = std::make_shared<Ref<Stream>>();
   Ref<PendingRequestItem> item;
   AsyncGetConnection(
         spec,
         [waiter, connection](Stream* stream, Exception* error) {
            *connection = stream;
            // The stream is stored first, since Complete lets the waiting thread go on and read
            // it.
            waiter->Complete(error);
         },
         item);
   try {
      waiter->WaitForCompletion(-1);
   } catch (const TimeoutException&) {
      item->Cancel(nullptr);  // nobody else would give the connection back
      throw;
   }
   out = std::move(*connection);
}

Ref<Stream> HttpConnectionPoolImpl::TryGetConnection(ConnectionSpec* spec) {
   Ref<Cnx> connection;
   {
      Released released;
      const Platform::MutexLock lock(_mutex);
      // Comes before the search, as it may erase the entry of this very server.
      DropOldConnections(released);
      const auto server = _servers.find(spec);
      // While others wait, the caller gets nothing here, so it can't overtake them.
      if (server != _servers.end() && server->second.pending.empty()) {
         connection = GetIdleConnection(server->second);
      }
   }
   if (!connection || !connection->TryAcquire()) {
      return nullptr;  // a useless one closes as it is released
   }
   ++_hits;
   return connection;
}

void HttpConnectionPoolImpl::AsyncGetConnection(ConnectionSpec* spec,
                                                const ConnectionCallback& callback,
                                                Ref<PendingRequestItem>& out) {
   if (!spec) {
      throw InvalidArgumentException();
   }
   if (!System::GetProcessPool()) {
      throw WrongThreadException();
   }
   const Ref<ConnectionSpec> kept(spec);
   const Ref<PendingConnectionRequest> request(new PendingConnectionRequest(this, spec, callback));
   out = request;
   {
      const Platform::MutexLock lock(_mutex);
      // The entry is made on demand and holds its spec until ForgetIfUnused erases it. A request
      // queues first even when a connection is idle, which keeps the order of arrival. _position
      // and _queued let RemovePendingRequest take it out without a search.
      ServerEntry& server = _servers[spec];
      server.spec = kept;
      request->_position = server.pending.insert(server.pending.end(), request);
      request->_queued = true;
   }
   ProcessPendingConnections(spec);
}

// Serves one request per pass: the choice is made under the mutex, the rest is done without it.
// With a limit of 2, a count of 0 and three waiting, two passes raise the count to 1 and 2; the
// third finds no place and leaves the last request in the queue for a later call.
void HttpConnectionPoolImpl::ProcessPendingConnections(ConnectionSpec* spec) {
   for (;;) {
      Ref<PendingConnectionRequest> request;
      Ref<Cnx> idle;
      int32_t count = 0;
      {
         Released released;
         const Platform::MutexLock lock(_mutex);
         const auto server = _servers.find(spec);
         if (server == _servers.end() || server->second.pending.empty()) {
            return;
         }
         DropOldConnections(released);
         idle = GetIdleConnection(server->second);
         // An idle connection has kept its place in the count, so only a new one needs another.
         if (idle || IncConnectionCount(server->second)) {
            request = PopPendingConnection(server->second);
         }
         count = server->second.count;
      }
      if (!request) {
         ++_misses;
         LogTo(_log.Get(), Logger::kVerbose,
               "[IncConnectionCount] Cannot increment number of connections to %1 as max "
               "connections (%2) already in use",
               spec, count);
         CallLater(_isWarningScheduled, _longestWait,
                   &HttpConnectionPoolImpl::WarnOfWaitingRequests);
         return;
      }
      if (!idle) {
         LogTo(_log.Get(), Logger::kTrivia,
               "[IncConnectionCount] Number of connections to %1 incremented to %2", spec, count);
      }
      Serve(request.Get(), std::move(idle));
   }
}

// Needs a place that is already counted for the request. The result is true only if wasIdle came
// in as false and that very connection could be used; otherwise ReturnConnection looks for a place
// that has come free.
bool HttpConnectionPoolImpl::Serve(PendingConnectionRequest* request, Ref<Cnx> connection,
                                   bool wasIdle) {
   const Service::OpIdScope opId(request->GetOpId());
   while (connection && !connection->TryAcquire()) {
      connection->Close();
      const Ref<Cnx> useless = std::move(connection);
      const Platform::MutexLock lock(_mutex);
      // Its place goes to the connection that is made instead, if there is no other idle one.
      useless->SetPool(nullptr);
      ServerEntry& server = _servers.at(request->GetSpec());
      connection = GetIdleConnection(server);
      wasIdle = true;
      if (connection) {
         // The useless connection and the idle one each had a place, and one is enough now: of 2
         // counted, 1 remains.
         --server.count;
      }
   }
   if (connection) {
      _hits += wasIdle ? 1 : 0;
      request->PostComplete(connection.Get(), nullptr);
   } else {
      ++_misses;
      StartConnection(request);
   }
   return !wasIdle;
}

void HttpConnectionPoolImpl::StartConnection(PendingConnectionRequest* request) {
   const Ref<Cnx> connection(new Cnx(this, request->GetSpec()));
   try {
      Connect(request->GetSpec(), &request->GetConnect(),
              [request = Ref<PendingConnectionRequest>(request), connection](Stream* stream,
                                                                             Exception* error) {
                 request->_pool->OnConnectComplete(request.Get(), connection.Get(), stream, error);
              });
   } catch (const Exception& exception) {
      // Complete is true for whoever comes first, so a connect that called back before it threw is
      // not reported twice.
      if (request->GetConnect().Complete()) {
         request->PostComplete(nullptr, exception.Clone());
      }
   }
}

void HttpConnectionPoolImpl::OnConnectComplete(PendingConnectionRequest* request, Cnx* connection,
                                               Stream* stream, Exception* error) {
   if (error) {
      request->Complete(nullptr, error);
      return;
   }
   std::unique_ptr<Exception> failure;
   try {
      connection->SetStream(stream);
      _bindings.Store(request->GetSpec(), connection);
   } catch (const Exception& exception) {
      failure.reset(exception.Clone());
   }
   // Stands outside the try block, so an exception from completing the request can't lead to a
   // second Complete.
   request->Complete(failure ? nullptr : connection, failure.get());
}

Ref<HttpConnectionPoolImpl::PendingConnectionRequest> HttpConnectionPoolImpl::PopPendingConnection(
      ServerEntry& server) {
   if (server.pending.empty()) {
      return nullptr;
   }
   const Ref<PendingConnectionRequest> request = std::move(server.pending.front());
   server.pending.pop_front();
   request->_queued = false;
   return request;
}

// Returns whether the request was still waiting. PopPendingConnection clears _queued under the
// same mutex, so a request is either served or removed, not both, and _position is used only while
// it is valid.
bool HttpConnectionPoolImpl::RemovePendingRequest(PendingConnectionRequest* request) {
   Released released;
   Ref<PendingConnectionRequest> removed;
   const Platform::MutexLock lock(_mutex);
   if (!request->_queued) {
      return false;
   }
   const auto server = _servers.find(request->GetSpec());
   removed = std::move(*request->_position);
   server->second.pending.erase(request->_position);
   request->_queued = false;
   ForgetIfUnused(server, released);
   return true;
}

// Connections.

void HttpConnectionPoolImpl::ReturnConnection(Stream* connection) {
   const Ref<Cnx> returned(dynamic_cast<Cnx*>(connection));
   // An idle connection has no pool set, so one that is given back a second time is refused here
   // too.
   if (!returned || returned->GetPool() != this) {
      throw InvalidArgumentException("Not a connection of this pool");
   }
   ConnectionSpec* const spec = returned->GetSpec();
   Ref<PendingConnectionRequest> request;
   {
      const Platform::MutexLock lock(_mutex);
      request = PopPendingConnection(_servers.at(spec));
   }
   if (request) {
      LogTo(_log.Get(), Logger::kVerbose,
            "[ReturnConnection] Reusing stream %1 for pending conn to %2", returned, spec);
      if (!Serve(request.Get(), returned, false)) {
         ProcessPendingConnections(spec);  // a place may be free
      }
      return;
   }
   if (!returned->BeginIdle(_idleTimeout)) {
      return;
   }
   bool isWanted = false;
   {
      Released released;
      const Platform::MutexLock lock(_mutex);
      // A close before the insertion has to be seen here, because RemoveConnection finds nothing
      // in _idle yet. After the insertion it finds the connection there and drops it.
      if (!returned->IsIdle()) {
         return;  // the server has closed it already
      }
      ServerEntry& server = _servers.at(spec);
      returned->SetPool(nullptr);
      server.idle.insert(returned);
      _idle.insert(returned);
      // Drops the oldest, which may be the one just added: with room for 2 and idle ones created
      // at 30 and 20, one from 10 goes at once. That can erase the server's entry, so the
      // reference server must not be used after the loop.
      while (_idle.size() > static_cast<size_t>(_maxPoolConnections)) {
         DropIdleConnection(*_idle.rbegin(), released);
      }
      // One may have come since.
      isWanted = _servers.count(spec) != 0 && !_servers.at(spec).pending.empty();
   }
   CallLater(_isWatchScheduled, _watchDelay, &HttpConnectionPoolImpl::WatchIdleConnections);
   // A request that queued after the first look may have found all places taken and been left
   // waiting; without this call it could stay there beside an idle connection.
   if (isWanted) {
      ProcessPendingConnections(spec);
   }
}

// Keeps at most one timer waiting per flag. The weak link lets the pool go while a timer runs. The
// function called has to clear the flag, or no further timer would start.
void HttpConnectionPoolImpl::CallLater(std::atomic<bool>& isScheduled, int64_t delay,
                                       void (HttpConnectionPoolImpl::*function)()) {
   if (isScheduled.exchange(true)) {
      return;
   }
   Ref<WeakLink> link;
   GetLink(link);
   Ref<System::ScheduledItem> timer;
   System::GetProcessPool()->ScheduleIoAfter(
         [link, function](System::ScheduledItem*) {
            Ref<Object> self;
            if (link->Resolve(self)) {
               (dynamic_cast<HttpConnectionPoolImpl&>(*self).*function)();
            }
         },
         delay, timer);
}

void HttpConnectionPoolImpl::WatchIdleConnections() {
   const Service::OpIdScope nobodys;
   // Cleared before the copy is made: a connection that turns idle later finds the flag down and
   // starts a new timer, and an earlier one is in the copy.
   _isWatchScheduled = false;
   std::vector<Ref<Cnx>> idle;
   {
      const Platform::MutexLock lock(_mutex);
      idle.assign(_idle.begin(), _idle.end());
   }
   for (const Ref<Cnx>& connection : idle) {
      connection->Watch();
   }
}

// One line for each server, however many wait there.
void HttpConnectionPoolImpl::WarnOfWaitingRequests() {
   const Service::OpIdScope nobodys;
   _isWarningScheduled = false;
   std::vector<Ref<PendingConnectionRequest>> first;
   {
      const Platform::MutexLock lock(_mutex);
      for (const auto& [spec, server] : _servers) {
         if (!server.pending.empty()) {
            first.push_back(server.pending.front());
         }
      }
   }
   const int64_t now = System::GetMonotonicTime();
   for (const Ref<PendingConnectionRequest>& request : first) {
      // With a _longestWait of 60 s and a timer started at 0, a request from second 10 has waited
      // 50 s at the first call and gets no line; at the second it has waited 110 s and is logged.
      if (now - request->GetStart() >= _longestWait) {
         const Service::OpIdScope opId(request->GetOpId());
         LogTo(_log.Get(), Logger::kWarning,
               "A request to %1 has waited for %2 s, since all %3 connections are in use. Each is "
               "until its answer is closed or released",
               request->GetSpec(), (now - request->GetStart()) / 1'000'000, _maxOpenConnections);
      }
   }
   if (!first.empty()) {
      CallLater(_isWarningScheduled, _longestWait, &HttpConnectionPoolImpl::WarnOfWaitingRequests);
   }
}

// Call it with the mutex held. The connection leaves both sets but keeps its place in the count.
// Setting the pool again lets ReturnConnection accept it later.
Ref<HttpConnectionPoolImpl::Cnx> HttpConnectionPoolImpl::GetIdleConnection(ServerEntry& server) {
   if (server.idle.empty()) {
      return nullptr;
   }
   const Ref<Cnx> connection = *server.idle.begin();
   server.idle.erase(server.idle.begin());
   _idle.erase(connection);
   connection->SetPool(this);
   return connection;
}

void HttpConnectionPoolImpl::DropOldConnections(Released& released) {
   if (_maxConnectionAge <= 0) {
      return;
   }
   // Age counts from creation, not from the last use. With a limit of 60 s at second 100, a
   // connection made at second 39 goes and one made at 40 stays. The oldest stands last, so the
   // loop ends at the first that is young enough.
   const int64_t oldest = System::GetMonotonicTime() - _maxConnectionAge;
   while (!_idle.empty() && (*_idle.rbegin())->GetCreationTime() < oldest) {
      DropIdleConnection(*_idle.rbegin(), released);
   }
}

// Frees the place at once and leaves the closing to released. Needs the mutex and a connection
// that is idle. ForgetIfUnused comes last, as it may make the iterator server invalid.
void HttpConnectionPoolImpl::DropIdleConnection(const Ref<Cnx>& connection, Released& released) {
   const Ref<Cnx> kept = connection;  // the argument may stand in the set
   const auto server = _servers.find(kept->GetSpec());
   server->second.idle.erase(kept);
   --server->second.count;
   _idle.erase(kept);
   released.connections.push_back(kept);
   ForgetIfUnused(server, released);
}

void HttpConnectionPoolImpl::CloseIdleConnections(ConnectionSpec* spec) {
   Released released;
   const Platform::MutexLock lock(_mutex);
   for (auto next = _idle.begin(); next != _idle.end();) {
      // Steps on before the drop, which makes the iterator to this element invalid.
      const Ref<Cnx> connection = *next++;
      if (!spec || connection->GetSpec() == spec) {
         DropIdleConnection(connection, released);
      }
   }
}

void HttpConnectionPoolImpl::RemoveConnection(Cnx* connection) {
   Released released;
   size_t left = 0;
   {
      const Platform::MutexLock lock(_mutex);
      const Ref<Cnx> removed(connection);
      // Not in the set: a request has taken it, it was dropped already or ReturnConnection has not
      // added it yet. Its place is not to be freed here.
      if (_idle.count(removed) == 0) {
         return;
      }
      DropIdleConnection(removed, released);
      left = _idle.size();
   }
   LogTo(_log.Get(), Logger::kVerbose, "[RemoveConnection] Connection removed; cnx: %1; pooled: %2",
         connection, left);
}

// Places.

bool HttpConnectionPoolImpl::IncConnectionCount(ServerEntry& server) {
   // A limit of 0 or less is none. With 20, a count of 19 rises to 20 and the next call gives
   // false.
   if (_maxOpenConnections > 0 && server.count >= _maxOpenConnections) {
      return false;
   }
   ++server.count;
   return true;
}

void HttpConnectionPoolImpl::DecConnectionCount(ConnectionSpec* spec) {
   bool isWanted = false;
   int32_t count = 0;
   {
      Released released;
      const Platform::MutexLock lock(_mutex);
      const auto server = _servers.find(spec);
      count = --server->second.count;
      isWanted = !server->second.pending.empty();
      ForgetIfUnused(server, released);
   }
   LogTo(_log.Get(), Logger::kTrivia, "[DecConnectionCount] Number of connections to %1 dec to %2",
         spec, count);
   if (isWanted) {
      // The next request is served from a queue and not in the caller's stack. A host that is
      // asked for a connection may take its time, so that work goes to the I/O queue. The task
      // holds pool and spec until it has run.
      System::ThreadPool* const pool = System::GetProcessPool();
      (IsHostAsked(spec) ? pool->GetIoQueue() : System::GetStepQueue(pool))
            ->Post([self = Ref<HttpConnectionPoolImpl>(this), kept = Ref<ConnectionSpec>(spec)] {
               self->ProcessPendingConnections(kept.Get());
            });
   }
}

// Idle connections are counted too, so a count of 0 also means that none is idle. The spec moves
// to released, so its last reference can end after the mutex is released. The iterator must not be
// used afterwards.
void HttpConnectionPoolImpl::ForgetIfUnused(ServerMap::iterator server, Released& released) {
   if (server->second.count == 0 && server->second.pending.empty()) {
      released.specs.push_back(std::move(server->second.spec));
      _servers.erase(server);
   }
}

// The rest.

void HttpConnectionPoolImpl::GetBindingInfo(ConnectionSpec* spec, const std::type_info& kind,
                                            Ref<System::BindingInfo>& local,
                                            Ref<System::BindingInfo>& peer) {
   _bindings.Find(spec, kind, local, peer);
}

// ReturnConnection reads the value each time it makes a connection idle, so a new one counts for
// connections given back from now on.
void HttpConnectionPoolImpl::SetIdleTimeout(int64_t timeoutMicros) {
   _idleTimeout = timeoutMicros;
}

void HttpConnectionPoolImpl::GetStats(PerfCounter::LwStatsBuilder& builder) {
   int64_t size = 0;
   {
      const Platform::MutexLock lock(_mutex);
      size = static_cast<int64_t>(_idle.size());
   }
   builder.Push("HttpClientConnectionPool");
   builder.Push(_role);
   builder.Insert("Hits", _hits);
   builder.Insert("Misses", _misses);
   builder.Insert("CurrentSize", size);
   builder.Pop();
   builder.Pop();
}

}  // namespace Tarvex::Http
