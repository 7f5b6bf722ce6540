#pragma once

#include <boost/asio/basic_socket_acceptor.hpp>
#include <boost/asio/basic_waitable_timer.hpp>
#include <chrono>
#include <memory>

#include "tarvex/stream/io_object_impl.h"

namespace Tarvex::System {

// An I/O object that opens and connects itself. Made for one address, and never opened again.
class StreamSocketObject : public virtual StreamIoObject {
public:
   // These throw system_error.
   virtual void Open() = 0;
   virtual void SetReceiveBufferSize(int32_t size) = 0;
   virtual void SetSendBufferSize(int32_t size) = 0;
   // Ends with kErrorSocketTimedOut when nobody answers.
   virtual void AsyncConnect(WaitCompletion completion) = 0;
};

class TCPSocketObjectAsio : public StreamIoObjectImpl<TcpNativeSocket>,
                            public virtual StreamSocketObject {
public:
   using Endpoint = boost::asio::ip::tcp::endpoint;

   static constexpr std::chrono::seconds kConnectLimit{20};

   // For connecting. A local endpoint of no address and port 0 stands for none.
   TCPSocketObjectAsio(boost::asio::io_context& service, const Endpoint& local,
                       const Endpoint& remote);
   // For a connection to accept.
   explicit TCPSocketObjectAsio(boost::asio::io_context& service);

   void Open() override;
   void Close() override;
   void SetReceiveBufferSize(int32_t size) override;
   void SetSendBufferSize(int32_t size) override;
   void AsyncConnect(WaitCompletion completion) override;
   // Both ends, as they were if the socket is closed.
   void FetchBindingInfo(const std::type_info*& kind, Ref<BindingInfo>& local,
                         Ref<BindingInfo>& peer) override;

   // Takes the descriptor of an accepted connection over. The peer's address comes from accept,
   // since it cannot be asked for after a reset.
   void Assign(int32_t descriptor, const Endpoint& remote, error_code& error);

private:
   using Timer =
         boost::asio::basic_waitable_timer<std::chrono::steady_clock,
                                           boost::asio::wait_traits<std::chrono::steady_clock>,
                                           IoExecutor>;
   struct Attempt;

   void PrepareClose() override TARVEX_REQUIRES(_lock);
   Endpoint GetLocalEndpoint() const TARVEX_REQUIRES_SHARED(_lock);

   Endpoint _local TARVEX_GUARDED_BY(_lock);
   Endpoint _remote TARVEX_GUARDED_BY(_lock);
   error_code _shutdownError TARVEX_GUARDED_BY(_lock);
};

// Listens on one endpoint.
class SocketAcceptorObject : public virtual Object {
public:
   using WaitCompletion = StreamIoObject::WaitCompletion;

   // These throw system_error.
   virtual void Open() = 0;
   virtual void BindAndListen() = 0;
   virtual void SetReceiveBufferSize(int32_t size) = 0;
   virtual void SetSendBufferSize(int32_t size) = 0;
   // A pending accept ends with kErrorOperationAborted.
   virtual void Close() = 0;
   // Fills an unopened object of the socket factory. One at a time.
   virtual void AsyncAccept(StreamSocketObject* peer, WaitCompletion completion) = 0;
   // Where it was told to listen.
   virtual void GetBindingInfo(Ref<BindingInfo>& out) = 0;
   // 0, or -1 with the last system error.
   virtual int32_t SetNativeOption(int32_t level, int32_t name, const char* value,
                                   int32_t length) = 0;
};

class TCPAcceptorObjectAsio : public ObjectImpl, public virtual SocketAcceptorObject {
public:
   using Endpoint = boost::asio::ip::tcp::endpoint;

   TCPAcceptorObjectAsio(boost::asio::io_context& service, const Endpoint& endpoint)
         : _acceptor(service), _endpoint(endpoint) {}

   void Open() override;
   void BindAndListen() override;
   void SetReceiveBufferSize(int32_t size) override;
   void SetSendBufferSize(int32_t size) override;
   void Close() override;
   void AsyncAccept(StreamSocketObject* peer, WaitCompletion completion) override;
   void GetBindingInfo(Ref<BindingInfo>& out) override;
   int32_t SetNativeOption(int32_t level, int32_t name, const char* value, int32_t length) override;
   std::string ToString() const override;

private:
   using error_code = boost::system::error_code;

   void Wait(Ref<TCPSocketObjectAsio> peer, WaitCompletion completion);
   void Accept(Ref<TCPSocketObjectAsio> peer, WaitCompletion completion);
   void CompleteLater(const error_code& error, WaitCompletion completion);

   mutable Platform::SharedLock _lock;
   boost::asio::basic_socket_acceptor<boost::asio::ip::tcp, IoExecutor> _acceptor
         TARVEX_GUARDED_BY(_lock);
   const Endpoint _endpoint;
};

}  // namespace Tarvex::System
