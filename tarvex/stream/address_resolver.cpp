/*
 * Turns a host name and port into endpoints and hands them out one by one as unopened sockets or
 * acceptors. Resolve looks up on the calling thread; AsyncResolve answers numeric addresses and
 * localhost itself and passes other names to LookUps, which shares one blocking look-up among
 * those who ask for the same name meanwhile. Asynchronous results go through Finish, where whoever
 * takes the callback first decides the outcome. Both ways fill _results, which NextSocket and
 * NextAcceptor then use up from the front.
 */
#include "tarvex/stream/address_resolver.h"

#include <algorithm>
#include <unordered_map>
#include <vector>

#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/stream/blocking_threads.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/io_log.h"
#include "tarvex/stream/tcp_binding_info.h"

namespace Tarvex::System {

using boost::asio::ip::tcp;
using boost::system::error_code;
using Service::Logger;
using Service::LogTo;

// Looks names up, each once at a time for all who ask, so that one whose server is silent holds up
// no others.
class TCPAddressResolver::LookUps {
public:
   void Ask(TCPAddressResolver* resolver) {
      const std::string& name = resolver->_host;
      {
         const Platform::MutexLock lock(_mutex);
         // The first asker creates the entry and posts the look-up; a second one finds size 2 and
         // just joins. Under the lock nobody can join between a failed post and the erase, so the
         // erase drops this one asker.
         Asking& asking = _asking[name];
         asking.emplace_back(resolver);
         if (asking.size() > 1 || _threads.Post([this, name] { LookUp(name); })) {
            return;
         }
         _asking.erase(name);
      }
      resolver->Finish({}, MakeServiceError(Platform::GetLastError()));
   }

private:
   using Asking = std::vector<Ref<TCPAddressResolver>>;

   void LookUp(const std::string& name) {
      Asking asking;
      Ref<TCPAddressResolver> first;
      {
         const Platform::MutexLock lock(_mutex);
         Asking& all = _asking[name];
         if (std::none_of(all.begin(), all.end(),
                          [](const auto& one) { return one->IsAwaited(); })) {
            // Swapped out, so that the references are released after the lock is.
            asking.swap(all);
            _asking.erase(name);
            return;  // they have given up meanwhile
         }
         first = all.front();
      }
      error_code error;
      // Without the lock, for this can block long; those who ask for the name meanwhile still join
      // the entry and get this answer too.
      Endpoints results = first->LookUp(error);
      {
         const Platform::MutexLock lock(_mutex);
         // Taking the list and removing the entry is one step under the lock: whoever asks later
         // finds no entry and starts a new look-up.
         asking = std::move(_asking.extract(name).mapped());
      }
      // The look-up used the port of the first asker, so each gets its own written in: with ports
      // 80 and 443, one answer serves both.
      for (const auto& resolver : asking) {
         for (Endpoint& endpoint : results) {
            endpoint.port(static_cast<uint16_t>(resolver->_port));
         }
         resolver->Finish(results, error);
      }
   }

   Platform::Mutex _mutex;
   std::unordered_map<std::string, Asking> _asking TARVEX_GUARDED_BY(_mutex);  // by name
   BlockingThreads _threads;
};

TCPAddressResolver::TCPAddressResolver(const std::string& host, int32_t port, bool passive,
                                       WorkQueue* queue)
      : _service(ThreadPoolFair::GetOf(queue)->GetIoContext()),
        _host(host),
        _port(port),
        _passive(passive),
        _completionQueue([&] {
           Ref<WorkQueue> completionQueue;
           queue->GetCompletionQueue(completionQueue);
           return completionQueue;
        }()) {}

bool TCPAddressResolver::IsLocalhost() const {
   return Ascii_EqualIgnoringCase(_host, "localhost");
}

TCPAddressResolver::Endpoints TCPAddressResolver::LookUp(error_code& error) const {
   if (!HasValidPort()) {
      error = MakeServiceError(Platform::kErrorSocketInvalidArgument);
      return {};
   }
   tcp::resolver::flags flags{};
   if (_passive) {
      flags = tcp::resolver::passive;
   }
   Endpoints found;
   tcp::resolver resolver(_service);
   for (const auto& entry : resolver.resolve(_host, std::to_string(_port),
                                             flags | tcp::resolver::numeric_service, error)) {
      // The first of equal endpoints stays, so none is tried twice and the resolver's order is
      // kept.
      if (std::find(found.begin(), found.end(), entry.endpoint()) == found.end()) {
         found.push_back(entry.endpoint());
      }
   }
   error = TranslateSocketError(error);
   if (IsLocalhost()) {
      // Most who listen on this host do so for IPv4.
      std::stable_partition(found.begin(), found.end(),
                            [](const Endpoint& endpoint) { return endpoint.address().is_v4(); });
   }
   return found;
}

void TCPAddressResolver::Resolve() {
   error_code error;
   // The look-up runs without the object's lock, and a failure leaves _results as they were.
   Endpoints found = [&] {
      const WaitScope wait;
      return LookUp(error);
   }();
   if (error) {
      throw boost::system::system_error(error, "resolve");
   }
   const Synchronized lock(this);
   _results.swap(found);
}

void TCPAddressResolver::AsyncResolve(StreamIoObject::WaitCompletion completion) {
   {
      const Synchronized lock(this);
      // Stored before anything below can call Finish, which drops a result when there is no
      // callback.
      _callback = BindToQueue<const error_code&>(_completionQueue.Get(), std::move(completion));
      _results.clear();
   }
   // An address needs no look-up, and neither does this host.
   const auto port = static_cast<uint16_t>(_port);
   error_code notNumeric;
   const auto address = boost::asio::ip::make_address(_host, notNumeric);
   // Checked before `port` is used: the cast would have turned 70000 into 4464.
   if (!HasValidPort()) {
      Finish({}, MakeServiceError(Platform::kErrorSocketInvalidArgument));
   } else if (!notNumeric) {
      Finish({Endpoint(address, port)}, {});
   } else if (IsLocalhost()) {
      Finish({Endpoint(boost::asio::ip::address_v4::loopback(), port),
              Endpoint(boost::asio::ip::address_v6::loopback(), port)},
             {});
   } else {
      // One table for the process, not destroyed, as a thread may still be in a look-up when the
      // process exits.
      static auto& lookUps = *new LookUps;
      lookUps.Ask(this);
   }
}

bool TCPAddressResolver::IsAwaited() const {
   const Synchronized lock(this);
   return static_cast<bool>(_callback);
}

// The callback marks a pending resolution: the first call takes it, and a later one does nothing.
// So when Cancel comes during a look-up, the look-up runs on to its end and its answer is dropped
// here. The results are in place before the callback runs, and it runs without the lock.
void TCPAddressResolver::Finish(Endpoints results, const error_code& error) {
   StreamIoObject::WaitCompletion callback;
   {
      const Synchronized lock(this);
      if (!_callback) {
         return;  // cancelled
      }
      callback = std::move(_callback);
      _results.swap(results);
   }
   callback(error);
}

void TCPAddressResolver::Cancel() {
   Finish({}, MakeServiceError(Platform::kErrorOperationAborted));
}

bool TCPAddressResolver::NextSocket(BindingInfo* local, Ref<StreamSocketObject>& out) {
   const TCPBindingInfoAsio* const binding = CastToTCPBindingInfoAsio(local);
   const Synchronized lock(this);
   if (_results.empty()) {
      return false;
   }
   out = new TCPSocketObjectAsio(_service, binding ? binding->GetEndpoint() : Endpoint(),
                                 _results.front());
   _results.pop_front();
   return true;
}

bool TCPAddressResolver::NextAcceptor(Ref<SocketAcceptorObject>& out, SocketFactory& factory,
                                      int32_t& rank) {
   const Synchronized lock(this);
   while (IsLocalhost() && !_results.empty() && !_results.front().address().is_loopback()) {
      LogTo(ioLog, Logger::kWarning, "Skip non-loopback interface address; %1, address: '%2'",
            static_cast<const Object*>(this), _results.front().address().to_string());
      _results.pop_front();
   }
   if (_results.empty()) {
      return false;
   }
   out = new TCPAcceptorObjectAsio(_service, _results.front());
   // The endpoint is copied because the front is popped below; the I/O context is kept by
   // reference and must outlive the factory.
   factory = [&service = _service, endpoint = _results.front()](Ref<StreamSocketObject>& socket) {
      socket = new TCPSocketObjectAsio(service, endpoint);
   };
   // Of an IPv4 and an IPv6 acceptor, the IPv6 one wins with 10 against 1.
   rank = _results.front().address().is_v4() ? 1 : 10;
   _results.pop_front();
   return true;
}

std::string TCPAddressResolver::ToString() const {
   return ASPrint("<resolver p:0x%1, '%2:%3'>",
                  PrintFormatter(reinterpret_cast<uintptr_t>(this), "%lx"), _host, _port);
}

}  // namespace Tarvex::System
