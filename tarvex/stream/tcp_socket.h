#pragma once

#include <chrono>

#include "tarvex/stream/acceptor_object_impl.h"

namespace Tarvex::System {

class TCPSocketObjectAsio : public StreamIoObjectImpl<TcpNativeSocket>,
                            public virtual StreamSocketObject {
public:
   using Endpoint = boost::asio::ip::tcp::endpoint;

   static constexpr std::chrono::seconds kConnectLimit{20};

   // For connecting. A local endpoint of no address and port 0 stands for none.
   TCPSocketObjectAsio(boost::asio::io_context& service, const Endpoint& local,
                       const Endpoint& remote);
   // For a connection to accept at this endpoint.
   TCPSocketObjectAsio(boost::asio::io_context& service, const Endpoint& listening);

   void Open() override;
   void Close() override;
   void SetReceiveBufferSize(int32_t size) override;
   void SetSendBufferSize(int32_t size) override;
   void AsyncConnect(WaitCompletion completion) override;
   size_t TryWriteAhead(boost::asio::const_buffer buffer, error_code& error) override;
   size_t TrySendFile(int32_t file, size_t length, error_code& error) override;
   // Both ends, as they were if the socket is closed.
   void FetchBindingInfo(const std::type_info*& kind, Ref<BindingInfo>& local,
                         Ref<BindingInfo>& peer) override;

   // Takes the descriptor of an accepted connection over. The peer's address comes from accept,
   // since it cannot be asked for after a reset.
   void Assign(int32_t descriptor, const Endpoint& remote, error_code& error);

private:
   struct Attempt;

   template <typename Option>
   void SetSocketOption(const Option& option) TARVEX_REQUIRES(_lock);
   void AwaitConnect(const std::shared_ptr<Attempt>& attempt) TARVEX_REQUIRES(_lock);
   void ConnectEnded(const std::shared_ptr<Attempt>& attempt, error_code error);
   void GiveToService(Platform::FileDescriptor descriptor, error_code& error)
         TARVEX_REQUIRES(_lock);
   void PrepareClose() override TARVEX_REQUIRES(_lock) { GetLocalEndpoint(); }
   const Endpoint& GetLocalEndpoint() TARVEX_REQUIRES(_lock);

   Platform::FileDescriptor _unconnected TARVEX_GUARDED_BY(_lock);  // not the service's yet
   Endpoint _local TARVEX_GUARDED_BY(_lock);
   bool _isLocalFinal TARVEX_GUARDED_BY(_lock) = false;  // the system need not be asked again
   Endpoint _remote TARVEX_GUARDED_BY(_lock);
};

// Listens on one endpoint.
class TCPAcceptorObjectAsio : public AcceptorObjectImpl<TCPSocketObjectAsio> {
public:
   TCPAcceptorObjectAsio(boost::asio::io_context& service, const Endpoint& endpoint);

   void Open() override;
   void BindAndListen() override;
   void SetReceiveBufferSize(int32_t size) override;
   void SetSendBufferSize(int32_t size) override;
   void GetBindingInfo(Ref<BindingInfo>& out) override;

private:
   const Endpoint _endpoint;
};

}  // namespace Tarvex::System
