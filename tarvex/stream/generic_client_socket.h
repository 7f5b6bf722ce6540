#pragma once

#include "tarvex/stream/address_resolver.h"
#include "tarvex/stream/generic_stream.h"

namespace Tarvex::System {

// The client end of a connection: tries the addresses of a name one after the other, and is an
// ordinary stream once one has answered. It connects once. Closing it ends a connect at any stage,
// with CanceledException.
class GenericClientSocket : public GenericStream {
public:
   using ConnectCallback = Functor<void, GenericClientSocket*, Exception*>;
   using SocketHook = TCPClientSocket::SocketHook;

   using GenericStream::GenericStream;

   // These are for the time before the connect, else InvalidStateException.
   void Bind(BindingInfo* local);
   void SetReceiveBufferSize(int32_t size);
   void SetSendBufferSize(int32_t size);

   // The callback runs on the stream's completion queue, exactly once. The hook may be empty.
   void AsyncConnect(SocketAddressResolver* resolver, const ConnectCallback& callback,
                     const SocketHook& hook);
   // Waits for it. The resolver is one for GetStepQueue: others may stand in the way of all else.
   void Connect(SocketAddressResolver* resolver);

protected:
   // Of the stream's pool.
   WorkQueue* GetStepQueue() const;
   void CloseNoLock() override TARVEX_REQUIRES(this);
   // Sets up a stream that has just connected, before anybody hears of it.
   virtual void PrepareConnection() {}
   // Whether a connect that has failed may be tried again.
   virtual bool MayTryAgain() const { return false; }

private:
   enum class ConnectionState : int32_t { kNew, kConnecting, kConnected, kClosed };
   // What a close has interrupted.
   enum class Interruption : int32_t { kNone, kResolving, kConnecting };

   // Each step of the connect runs on the queue, and the callback, too. Returns why it is refused.
   std::unique_ptr<Exception> BeginConnect(SocketAddressResolver* resolver,
                                           const ConnectCallback& callback, const SocketHook& hook,
                                           WorkQueue* queue);
   void CheckNew() const TARVEX_REQUIRES(this);
   int32_t CheckBufferSize(int32_t size) const TARVEX_REQUIRES(this);
   Interruption GetInterruption() const;
   void Resolved(const error_code& error);
   // Tries the addresses that are left until one begins to connect. `error` is how the last one
   // failed.
   void ConnectNext(error_code error);
   // False, with the error set, when the next address has to be tried.
   bool OpenSocket(StreamSocketObject* socket, error_code& error);
   bool CallHook(StreamSocketObject* socket);
   void SocketConnected(const error_code& error);
   void FailInterrupted(const char* message, SocketAddressResolver* resolver,
                        const error_code& error);
   void Complete(const error_code& error, StreamSocketObject* socket);

   int32_t _receiveBufferSize TARVEX_GUARDED_BY(this) = -1;
   int32_t _sendBufferSize TARVEX_GUARDED_BY(this) = -1;
   Ref<BindingInfo> _localBinding TARVEX_GUARDED_BY(this);
   ConnectionState _connectionState TARVEX_GUARDED_BY(this) = ConnectionState::kNew;
   Interruption _interruption TARVEX_GUARDED_BY(this) = Interruption::kNone;
   // Of the connect in progress.
   ConnectCallback _connectCallback TARVEX_GUARDED_BY(this);
   SocketHook _socketHook TARVEX_GUARDED_BY(this);
   Ref<SocketAddressResolver> _resolver TARVEX_GUARDED_BY(this);
   Ref<WorkQueue> _connectQueue TARVEX_GUARDED_BY(this);
   Ref<StreamSocketObject> _attempt TARVEX_GUARDED_BY(this);  // the socket that is connecting
};

}  // namespace Tarvex::System
