#pragma once

#include <boost/asio/buffer.hpp>
#include <boost/system/error_code.hpp>
#include <cstdint>
#include <functional>
#include <typeinfo>

#include "tarvex/core/binding_info.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/unique_function.h"

namespace Tarvex::System {

// What a stream reads from and writes to: a socket, a pipe, any descriptor, or TLS over one of
// them. At most one read and one write may be pending, waits included; Close may come at any time
// and ends them. All its calls may come from any thread.
//
// Errors are numbers of the service model (see error_codes.h). A completion is called exactly once,
// and only hands the result on to a work queue. That of a transfer may be called within the call
// that starts it; that of a wait never is.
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

   // What is possible at once; boost::asio::error::would_block when nothing is. What a write has
   // left over must come first in the next one.
   virtual size_t TryWriteSome(boost::asio::const_buffer buffer, error_code& error) = 0;
   virtual size_t TryReadSome(boost::asio::mutable_buffer buffer, error_code& error) = 0;
   // TryWriteSome for what is followed by more at once, or by the end: they can share a packet.
   virtual size_t TryWriteAhead(boost::asio::const_buffer buffer, error_code& error) {
      return TryWriteSome(buffer, error);
   }
   // The same with a file, from its position on. An error where the object cannot; nothing and no
   // error at the end of the file.
   virtual size_t TrySendFile(int32_t file, size_t length, error_code& error);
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
   virtual bool GetBindingInfo(const std::type_info& kind, Ref<BindingInfo>& local,
                               Ref<BindingInfo>& peer);
};

// The SSLException of an error from the TLS engine's queue. The caller owns it.
Exception* MakeSslException(int32_t code);

}  // namespace Tarvex::System
