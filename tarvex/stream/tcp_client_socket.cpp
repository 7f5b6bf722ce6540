/*
 * Puts host names and ports in front of GenericClientSocket, which itself works with resolvers and
 * BindingInfo objects. Connecting wraps host and port in a resolver, and binding parses the
 * address into an endpoint.
 */
#include "tarvex/stream/tcp_client_socket.h"

#include "tarvex/stream/tcp_binding_info.h"

namespace Tarvex::System {

Ref<SocketAddressResolver> TCPClientSocketAsio::MakeResolver(const std::string& host, int32_t port,
                                                             WorkQueue* queue) {
   return new TCPAddressResolver(host, port, false, queue);
}

void TCPClientSocketAsio::Connect(const std::string& host, int32_t port) {
   // The blocking connect resolves on the step queue, the asynchronous one on the stream's work
   // queue.
   GenericClientSocket::Connect(MakeResolver(host, port, GetStepQueue()).Get());
}

void TCPClientSocketAsio::AsyncConnect(const std::string& host, int32_t port,
                                       const ConnectCallback& callback, const SocketHook& hook) {
   // The wrapper hands the callback this type of socket and allows for an empty one. It captures a
   // bare `this`, so the socket must still exist when the connect completes.
   GenericClientSocket::AsyncConnect(
         MakeResolver(host, port, _workQueue.Get()).Get(),
         [this, callback](GenericClientSocket*, Exception* error) {
            if (callback) {
               callback(this, error);
            }
         },
         hook);
}

void TCPClientSocketAsio::PrepareConnection() {
   // A failure that this logs does not stop the connection.
   ApplyKeepAliveSettings(this, Service::GetClientKeepAliveSettings(), "client");
   // _hasWriteTimeout is read, and the limit applied, under the stream's lock.
   const Synchronized lock(this);
   if (_hasWriteTimeout) {
      ApplyUnsentLimit();
   }
}

void TCPClientSocketAsio::AsyncConnect(const std::string& host, int32_t port,
                                       const ConnectCallback& callback) {
   AsyncConnect(host, port, callback, nullptr);
}

void TCPClientSocketAsio::SetReceiveBufferSize(int32_t size) {
   GenericClientSocket::SetReceiveBufferSize(size);
}

void TCPClientSocketAsio::SetSendBufferSize(int32_t size) {
   GenericClientSocket::SetSendBufferSize(size);
}

void TCPClientSocketAsio::Bind(const std::string& address, int32_t port) {
   const Ref<BindingInfo> local(new TCPBindingInfoAsio(ParseBindAddress(address, port)));
   GenericClientSocket::Bind(local.Get());
}

}  // namespace Tarvex::System
