/*
 * Declares the TCP form of the generic server socket. Accepting and closing are left to the base,
 * options go to the acceptors that Bind has brought about, and CreateStream is where the base's
 * connections become TCP streams.
 */
#pragma once

#include "tarvex/core/stream.h"
#include "tarvex/stream/generic_server_socket.h"

namespace Tarvex::System {

// The factory's TCP server socket. Its streams have the native options.
class TCPServerSocketAsio : public GenericServerSocket, public virtual TCPServerSocket {
public:
   using AcceptCallback = System::AcceptCallback;

   void Accept(Ref<Stream>& out) override;
   void AsyncAccept(const AcceptCallback& callback) override;
   void AsyncAccept(const Functor<void, ServerSocket*, Exception*>& accepted,
                    const Functor<void, Stream*, Exception*>& ready) override;
   void Close() override;
   void Bind(const std::string& address, int32_t port) override;
   void GetBindingInfo(Ref<TCPBindingInfo>& out) override;
   void SetReceiveBufferSize(int32_t size) override;
   void SetSendBufferSize(int32_t size) override;
   int32_t SetNativeOption(int32_t level, int32_t name, const char* value, int32_t length) override;

protected:
   void CreateStream(StreamIoObject* object, WorkQueue* queue, Ref<Stream>& out) override;

private:
   // `set` is the acceptor's method for one direction, so that both sizes share one loop and one
   // translation of errors.
   void SetBufferSize(void (SocketAcceptorObject::*set)(int32_t), int32_t size);
};

}  // namespace Tarvex::System
