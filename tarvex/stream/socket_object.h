#pragma once

#include "tarvex/stream/io_object.h"

namespace Tarvex::System {

// An I/O object that opens and connects itself. Made for one address, and never opened again.
class StreamSocketObject : public virtual StreamIoObject {
public:
   // These throw system_error.
   virtual void Open() = 0;
   virtual void SetReceiveBufferSize(int32_t size) = 0;
   virtual void SetSendBufferSize(int32_t size) = 0;
   // Ends with kErrorSocketTimedOut when nobody answers. The completion may be called within the
   // call.
   virtual void AsyncConnect(WaitCompletion completion) = 0;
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
   // Fills an unopened object of the socket factory. One at a time. The completion may be called
   // within the call.
   virtual void AsyncAccept(StreamSocketObject* peer, WaitCompletion completion) = 0;
   // Where it was told to listen.
   virtual void GetBindingInfo(Ref<BindingInfo>& out) = 0;
   // 0, or -1 with the last system error.
   virtual int32_t SetNativeOption(int32_t level, int32_t name, const char* value,
                                   int32_t length) = 0;
};

}  // namespace Tarvex::System
