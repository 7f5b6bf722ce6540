/*
 * Joins the generic client socket, the native TCP options and the TCPClientSocket interface in one
 * class. The public methods translate their arguments and pass them to the generic base, which
 * does the connecting.
 */
#pragma once

#include "tarvex/stream/generic_client_socket.h"
#include "tarvex/stream/tcp_native_options.h"

namespace Tarvex::System {

// The factory's TCP client socket.
class TCPClientSocketAsio : public TCPNativeOptionsImpl<GenericClientSocket>,
                            public virtual TCPClientSocket {
public:
   using ConnectCallback = TCPClientSocket::ConnectCallback;
   using SocketHook = TCPClientSocket::SocketHook;

   using TCPNativeOptionsImpl<GenericClientSocket>::TCPNativeOptionsImpl;

   void Connect(const std::string& host, int32_t port) override;
   void AsyncConnect(const std::string& host, int32_t port, const ConnectCallback& callback,
                     const SocketHook& hook) override;
   void AsyncConnect(const std::string& host, int32_t port,
                     const ConnectCallback& callback) override;
   // The interface and the generic base both have buffer size setters; these overrides lead calls
   // through the interface to the base.
   void SetReceiveBufferSize(int32_t size) override;
   void SetSendBufferSize(int32_t size) override;
   void Bind(const std::string& address, int32_t port) override;

private:
   // Adds the TCP settings to a connection: keep-alive and, with a write time-out, the limit on
   // unsent data.
   void PrepareConnection() override;
   static Ref<SocketAddressResolver> MakeResolver(const std::string& host, int32_t port,
                                                  WorkQueue* queue);
};

}  // namespace Tarvex::System
