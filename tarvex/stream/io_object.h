#pragma once

#include <boost/asio/buffer.hpp>
#include <boost/system/error_code.hpp>
#include <cstdint>
#include <functional>
#include <typeinfo>

#include "tarvex/core/binding_info.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/unique_function.h"

struct ssl_ctx_st;  // the TLS engine's own types
struct ssl_st;

namespace Tarvex::System {

// What a stream reads from and writes to: a socket, a pipe, any descriptor, or TLS over one of
// them. At most one read and one write may be pending, waits included; Close may come at any time
// and ends them. All its calls may come from any thread.
//
// Errors are numbers of the service model (see error_codes.h). A completion is called exactly once,
// on an I/O thread and never within the call that starts the operation; it only hands the result on
// to a work queue.
class StreamIoObject : public virtual Object {
public:
   using error_code = boost::system::error_code;
   using TransferCompletion = UniqueFunction<void(const error_code&, size_t)>;
   using WaitCompletion = UniqueFunction<void(const error_code&)>;

   virtual bool IsOpen() = 0;
   // Never throws and never waits. What is pending ends with kErrorOperationAborted.
   virtual void Close() = 0;

   // These wait until all is written, or something was read. Not for I/O threads.
   virtual void Write(boost::asio::const_buffer buffer, error_code& error) = 0;
   virtual size_t ReadSome(boost::asio::mutable_buffer buffer, error_code& error) = 0;

   virtual void AsyncWrite(boost::asio::const_buffer buffer, TransferCompletion completion) = 0;
   virtual void AsyncReadSome(boost::asio::mutable_buffer buffer,
                              TransferCompletion completion) = 0;
   // Complete when data, or the end of it, can be read, and when data can be written. Nothing is
   // consumed.
   virtual void AsyncWaitReadable(WaitCompletion completion) = 0;
   virtual void AsyncWaitWritable(WaitCompletion completion) = 0;

   // What is possible at once; boost::asio::error::would_block when nothing is.
   virtual size_t TryWriteSome(boost::asio::const_buffer buffer, error_code& error) = 0;
   virtual size_t TryReadSome(boost::asio::mutable_buffer buffer, error_code& error) = 0;
   // Whether a read would not have to wait: there is data, or the end of it, or an error.
   virtual bool HasInput() = 0;
   // The peer reads to the end of what was written, and can still send.
   virtual void EndSending(error_code& error) = 0;

   // The descriptor, -1 when closed. It may be closed, and its number used again, at any time:
   // whoever does more than print it goes through UseNativeHandle.
   virtual int32_t GetNativeHandle() = 0;
   // Calls the function at once with the descriptor, which stays open meanwhile; -1 when closed.
   virtual void UseNativeHandle(const std::function<void(int32_t)>& function) = 0;

   // The kind of binding information that the object has, and both sides of it. An object without
   // any throws NotSupportedException.
   virtual void FetchBindingInfo(const std::type_info*& kind, Ref<BindingInfo>& local,
                                 Ref<BindingInfo>& peer) = 0;
   // False, with both unchanged, when the object's are of another kind.
   bool GetBindingInfo(const std::type_info& kind, Ref<BindingInfo>& local, Ref<BindingInfo>& peer);
};

// An I/O object that encrypts what passes through another one.
class SslStreamObject : public virtual StreamIoObject {
public:
   enum HandshakeType : int32_t { kClient = 0, kServer = 1, kRenegotiate = 2 };

   virtual void AsyncHandshake(HandshakeType type, WaitCompletion completion) = 0;
   virtual ssl_st* GetSslHandle() = 0;
   // What FetchBindingInfo hands out. Either may be null.
   virtual void SetBindingInfo(BindingInfo* local, BindingInfo* peer) = 0;
};

// Puts TLS over the object, which the new one keeps. NotSupportedException for a third layer.
void WrapInSsl(StreamIoObject* lower, ssl_ctx_st* context, Ref<SslStreamObject>& out);
// The SSLException of an error from the TLS engine's queue. The caller owns it.
Exception* MakeSslException(int32_t code);

}  // namespace Tarvex::System
