#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <deque>
#include <functional>
#include <string>
#include <vector>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/work_queue.h"
#include "tarvex/stream/tcp_socket.h"

namespace Tarvex::System {

// Turns a name into the I/O objects for its addresses. Made for one connect or bind.
class SocketAddressResolver : public virtual Object {
public:
   using error_code = boost::system::error_code;
   using SocketFactory = std::function<void(Ref<StreamSocketObject>&)>;

   // Throws system_error.
   virtual void Resolve() = 0;
   // The completion runs as a work item.
   virtual void AsyncResolve(StreamIoObject::WaitCompletion completion) = 0;
   // An unopened object for the next address; false when none is left. `local` may be null. Call
   // these from one thread at a time, after the resolution.
   virtual bool NextSocket(BindingInfo* local, Ref<StreamSocketObject>& out) = 0;
   // The same for listening, with what makes the objects for its connections, and a rank: of
   // several acceptors, the binding of the highest is the server's.
   virtual bool NextAcceptor(Ref<SocketAcceptorObject>& out, SocketFactory& factory,
                             int32_t& rank) = 0;
   // Ends a pending AsyncResolve with kErrorOperationAborted, at once.
   virtual void Cancel() = 0;
};

class TCPAddressResolver : public LockableObjectImpl, public virtual SocketAddressResolver {
public:
   // Passive addresses are for listening. The completion runs on the queue's completion queue.
   TCPAddressResolver(const std::string& host, int32_t port, bool passive, WorkQueue* queue);

   void Resolve() override;
   void AsyncResolve(StreamIoObject::WaitCompletion completion) override;
   bool NextSocket(BindingInfo* local, Ref<StreamSocketObject>& out) override;
   bool NextAcceptor(Ref<SocketAcceptorObject>& out, SocketFactory& factory,
                     int32_t& rank) override;
   void Cancel() override;
   std::string ToString() const override;

private:
   class LookUps;
   using Endpoint = boost::asio::ip::tcp::endpoint;
   using Endpoints = std::deque<Endpoint>;

   Endpoints LookUp(error_code& error) const;
   // Whether the resolution is neither complete nor cancelled.
   bool IsAwaited() const;
   void Finish(Endpoints results, const error_code& error);
   bool IsLocalhost() const;
   bool HasValidPort() const { return _port >= 0 && _port <= 65535; }

   boost::asio::io_context& _service;
   const std::string _host;
   const int32_t _port;
   const bool _passive;
   const Ref<WorkQueue> _completionQueue;
   StreamIoObject::WaitCompletion _callback TARVEX_GUARDED_BY(this);
   Endpoints _results TARVEX_GUARDED_BY(this);  // what is left to hand out
};

}  // namespace Tarvex::System
