#pragma once

#include <atomic>
#include <boost/asio/basic_stream_socket.hpp>
#include <boost/asio/basic_waitable_timer.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/local/stream_protocol.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>
#include <chrono>

#include "tarvex/platform/file.h"
#include "tarvex/platform/shared_lock.h"
#include "tarvex/stream/io_object.h"

namespace Tarvex::System {

// The I/O service's streams, with its executor as it is: the general one costs every operation.
using IoExecutor = boost::asio::io_context::executor_type;
using TcpNativeSocket = boost::asio::basic_stream_socket<boost::asio::ip::tcp, IoExecutor>;
using LocalNativeSocket =
      boost::asio::basic_stream_socket<boost::asio::local::stream_protocol, IoExecutor>;
using NativeDescriptor = boost::asio::posix::basic_stream_descriptor<IoExecutor>;
using IoTimer = boost::asio::basic_waitable_timer<
      std::chrono::steady_clock, boost::asio::wait_traits<std::chrono::steady_clock>, IoExecutor>;

// Gives the service's errors the numbers that callers of a kind of stream expect.
using ErrorTranslation = boost::system::error_code (*)(const boost::system::error_code&);

// Hold a SharedLock for a scope.
class TARVEX_SCOPED_CAPABILITY SharedHolder {
public:
   explicit SharedHolder(Platform::SharedLock& lock) TARVEX_ACQUIRE_SHARED(lock) : _lock(lock) {
      _lock.AcquireShared();
   }
   SharedHolder(const SharedHolder&) = delete;
   SharedHolder& operator=(const SharedHolder&) = delete;
   ~SharedHolder() TARVEX_RELEASE() { _lock.Release(); }

private:
   Platform::SharedLock& _lock;
};

class TARVEX_SCOPED_CAPABILITY ExclusiveHolder {
public:
   explicit ExclusiveHolder(Platform::SharedLock& lock) TARVEX_ACQUIRE(lock) : _lock(lock) {
      _lock.AcquireExclusive();
   }
   ExclusiveHolder(const ExclusiveHolder&) = delete;
   ExclusiveHolder& operator=(const ExclusiveHolder&) = delete;
   ~ExclusiveHolder() TARVEX_RELEASE() { _lock.Release(); }

private:
   Platform::SharedLock& _lock;
};

// The I/O object over one of the streams above. Where a call has to wait, the I/O service does, and
// Close ends that. So the descriptor can be closed at once, by whoever comes, between two calls
// that use it. Only a blocking read of a socket waits in the system itself; when Close comes
// meanwhile, it leaves the descriptor to that reader.
template <typename NativeStream>
class StreamIoObjectImpl : public ObjectImpl, public virtual StreamIoObject {
public:
   bool IsOpen() override { return _handle != -1; }
   void Close() override;

   void Write(boost::asio::const_buffer buffer, error_code& error) override;
   size_t ReadSome(boost::asio::mutable_buffer buffer, error_code& error) override;
   void AsyncWrite(boost::asio::const_buffer buffer, TransferCompletion completion) override;
   void AsyncReadSome(boost::asio::mutable_buffer buffer, TransferCompletion completion) override;
   void AsyncWaitReadable(WaitCompletion completion) override;
   void AsyncWaitWritable(WaitCompletion completion) override;
   size_t TryWriteSome(boost::asio::const_buffer buffer, error_code& error) override;
   size_t TryReadSome(boost::asio::mutable_buffer buffer, error_code& error) override;
   bool HasInput() override;
   void EndSending(error_code& error) override;

   int32_t GetNativeHandle() override { return _handle; }
   void UseNativeHandle(const std::function<void(int32_t)>& function) override;
   void FetchBindingInfo(const std::type_info*& kind, Ref<BindingInfo>& local,
                         Ref<BindingInfo>& peer) override;

   std::string ToString() const override;

protected:
   StreamIoObjectImpl(boost::asio::io_context& service, ErrorTranslation translate)
         : _stream(service), _translate(translate) {}
   ~StreamIoObjectImpl() override = default;

   // Call it once the native stream has been opened or given its descriptor.
   void Opened() TARVEX_REQUIRES(_lock);
   // Ends what is pending as Close does, and leaves the stream open.
   void CancelPending();
   // Leaves would_block, with which a try ends when nothing was possible.
   void TranslateTry(error_code& error) const TARVEX_REQUIRES_SHARED(_lock);
   // What there is to do before the stream is closed.
   virtual void PrepareClose() TARVEX_REQUIRES(_lock) {}

   // Those that use the stream share the lock, and Close has it alone: operations of the two
   // directions do not disturb each other.
   mutable Platform::SharedLock _lock;
   NativeStream _stream TARVEX_GUARDED_BY(_lock);
   std::atomic<int32_t> _handle{-1};
   error_code _shutdownError TARVEX_GUARDED_BY(_lock);  // of a socket's close
   const ErrorTranslation _translate;

private:
   using WaitType = typename NativeStream::wait_type;

   void AsyncWait(WaitType type, WaitCompletion completion);
   bool WaitFor(WaitType type, error_code& error);
   bool WaitForInput(error_code& error);

   bool _isWatched TARVEX_GUARDED_BY(_lock) = false;           // by a thread that waits for input
   Platform::FileDescriptor _closed TARVEX_GUARDED_BY(_lock);  // while it was watched
   uint32_t _cancellations TARVEX_GUARDED_BY(_lock) = 0;
};

extern template class StreamIoObjectImpl<TcpNativeSocket>;
extern template class StreamIoObjectImpl<LocalNativeSocket>;
extern template class StreamIoObjectImpl<NativeDescriptor>;

}  // namespace Tarvex::System
