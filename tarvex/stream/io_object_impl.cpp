/*
 * Carries a stream's reads, writes and waits over a non-blocking Asio socket or descriptor. The
 * blocking calls are loops: they try at once, and on would_block they wait and try again. Tries
 * and starts hold the lock shared, but no thread keeps it while it waits, so Close and
 * CancelPending, which need it alone, can come in between. Errors of tries and asynchronous
 * operations go through TranslateEnd, which makes an operation that met a closed stream look
 * aborted.
 */
#include "tarvex/stream/io_object_impl.h"

#include <boost/asio/write.hpp>
#include <future>

#include "tarvex/core/logger.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/socket.h"
#include "tarvex/platform/wait.h"
#include "tarvex/stream/error_codes.h"

namespace Tarvex::System {

using boost::asio::const_buffer;
using boost::asio::mutable_buffer;
using boost::system::error_code;
using Service::Logger;

bool StreamIoObject::GetBindingInfo(const std::type_info& kind, Ref<BindingInfo>& local,
                                    Ref<BindingInfo>& peer) {
   // FetchBindingInfo must set this or throw, since it is dereferenced below without a check. The
   // references go to locals first, so that a mismatch leaves the caller's untouched.
   const std::type_info* found = nullptr;
   Ref<BindingInfo> ownLocal;
   Ref<BindingInfo> ownPeer;
   FetchBindingInfo(found, ownLocal, ownPeer);
   if (*found != kind) {
      return false;
   }
   local = ownLocal;
   peer = ownPeer;
   return true;
}

size_t StreamIoObject::TrySendFile(int32_t, size_t, error_code& error) {
   error = MakeServiceError(Platform::kErrorNotSupported);
   return 0;
}

namespace {

// What was started on a closed object ends as if it had been closed a little later. On an open one
// the descriptor is bad for this direction.
error_code TranslateEnd(error_code (*translate)(const error_code&), const error_code& error,
                        bool isOpen) {
   if (!error) [[likely]] {
      return error;
   }
   // With bad_descriptor and isOpen false the result is kErrorOperationAborted; with isOpen true
   // the same error goes to the translation of this kind of stream.
   return error == boost::asio::error::bad_descriptor && !isOpen
                ? MakeServiceError(Platform::kErrorOperationAborted)
                : translate(error);
}

}  // namespace

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::Opened() {
   error_code ignored;
   // The tries rely on this: without it write_some and read_some would block with the lock held,
   // and Close could not get in.
   _stream.non_blocking(true, ignored);
   _handle = _stream.native_handle();
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::Close() {
   error_code error;
   {
      const ExclusiveHolder lock(_lock);
      if (!_stream.is_open()) {
         return;
      }
      // Runs while the stream is still open and the lock is held alone, so an override must not
      // call anything that takes the lock.
      PrepareClose();
      _handle = -1;
      if constexpr (std::is_same_v<NativeStream, NativeDescriptor>) {
         _stream.close(error);
      } else {
         // First, so that what is pending ends as canceled and not as if the peer had closed, and
         // no thread wakes up for what follows.
         Platform::FileDescriptor descriptor(_stream.release(error));
         // A watched socket is shut down in any case, because that is what wakes the reader in
         // WaitForInput. Otherwise the shutdown is left out when closing frees the port, and
         // _shutdownError then reads as success.
         const bool freesPort = !_isWatched && Platform::FreesPortOnClose(descriptor.Get());
         _shutdownError = freesPort || Platform::ShutDownSocket(descriptor.Get()) == 0
                                ? error_code()
                                : MakeServiceError(Platform::GetLastError());
         if (_isWatched) {
            // The wait has ended. The number must stay taken until the thread has left it.
            _closed = std::move(descriptor);
         }
      }
   }
   if (error) {
      Service::LogDefault(Logger::kWarning,
                          "[StreamIoObjectImpl::Close] Error while closing %1: error code %2:'%3'",
                          static_cast<const Object*>(this), _translate(error).value(),
                          _translate(error).message());
   }
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::CancelPending() {
   const ExclusiveHolder lock(_lock);
   // The cancel below reaches only what is pending now. A long AsyncWrite may be between two
   // steps, and finds out by comparing this count when it starts the next one.
   ++_cancellations;
   error_code ignored;
   _stream.cancel(ignored);
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::TranslateTry(error_code& error) const {
   // would_block must stay as it is, since Write and ReadSome compare with it to decide whether to
   // wait.
   if (error && error != boost::asio::error::would_block) {
      error = TranslateEnd(_translate, error, _stream.is_open());
   }
}

template <typename NativeStream>
size_t StreamIoObjectImpl<NativeStream>::TryWriteSome(const_buffer buffer, error_code& error) {
   const SharedHolder lock(_lock);
   const size_t written = _stream.write_some(buffer, error);
   TranslateTry(error);
   return written;
}

template <typename NativeStream>
size_t StreamIoObjectImpl<NativeStream>::TryReadSome(mutable_buffer buffer, error_code& error) {
   const SharedHolder lock(_lock);
   const size_t read = _stream.read_some(buffer, error);
   TranslateTry(error);
   return read;
}

template <typename NativeStream>
bool StreamIoObjectImpl<NativeStream>::WaitFor(WaitType type, error_code& error) {
   std::promise<error_code> ended;
   std::future<error_code> end = ended.get_future();
   // The future was taken before the promise moves into the completion. The lock is free again
   // while this thread blocks, so Close can end the wait.
   AsyncWait(type, [ended = std::move(ended)](const error_code& result) mutable {
      ended.set_value(result);
   });
   const WaitScope wait;
   // Success also clears the would_block of the failed try, which lets the loop in Write go on.
   error = end.get();
   return !error;
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::Write(const_buffer buffer, error_code& error) {
   do {
      // Of 10 bytes a try may take 4, which leaves 6; the next may take none and report
      // would_block, and after the wait the last 6 go out. An empty buffer still gets one try.
      buffer += TryWriteSome(buffer, error);
      if (error == boost::asio::error::would_block && !WaitFor(NativeStream::wait_write, error)) {
         return;
      }
   } while (!error && buffer.size() > 0);
}

template <typename NativeStream>
size_t StreamIoObjectImpl<NativeStream>::ReadSome(mutable_buffer buffer, error_code& error) {
   size_t read = 0;
   do {
      read = TryReadSome(buffer, error);
   } while (error == boost::asio::error::would_block && WaitForInput(error));
   return read;
}

// The way through an I/O thread would take twice as long.
template <typename NativeStream>
bool StreamIoObjectImpl<NativeStream>::WaitForInput(error_code& error) {
   if constexpr (std::is_same_v<NativeStream, NativeDescriptor>) {
      return WaitFor(NativeStream::wait_read, error);  // nothing else could end it
   }
   Platform::Watched socket{-1, false, false};
   {
      const ExclusiveHolder lock(_lock);
      if (!_stream.is_open()) {
         return true;  // the next try finds it closed
      }
      // Flag and number are taken under one lock. Close thus comes either before, and is seen
      // above, or after, and then parks the descriptor in _closed. One flag is enough because at
      // most one read may be pending.
      _isWatched = true;
      socket.descriptor = _handle;
   }
   // Still holds would_block from the try, which would make the result below false.
   error.clear();
   {
      const WaitScope wait;
      if (Platform::WaitForDescriptors(&socket, 1, std::chrono::microseconds(-1)) < 0) {
         error = MakeServiceError(Platform::GetLastError());
      }
   }
   // Declared before the lock and so destroyed after it: a descriptor that Close left here is
   // closed once the lock is free.
   Platform::FileDescriptor closed;
   const ExclusiveHolder lock(_lock);
   _isWatched = false;
   closed = std::move(_closed);
   return !error;
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::AsyncWrite(const_buffer buffer,
                                                  TransferCompletion completion) {
   // Several steps: each must find the stream open, or closed for good, but not in between.
   class Operation {
   public:
      Operation(StreamIoObjectImpl* object, const_buffer buffer, TransferCompletion completion)
            : _object(object), _rest(buffer), _completion(std::move(completion)) {}

      static void Start(Operation operation) {
         StreamIoObjectImpl& object = *operation._object;
         {
            const SharedHolder lock(object._lock);
            // Only the first step has written nothing, and it notes the count. If that was 3 and
            // CancelPending has made it 4 before the second step, the write ends here instead of
            // going on.
            if (operation._written == 0) {
               operation._cancellations = object._cancellations;
            }
            if (operation._cancellations == object._cancellations) {
               // Copied first, because the operation is moved in the same call and the order in
               // which arguments are evaluated is not fixed.
               const const_buffer rest = operation._rest;
               object._stream.async_write_some(rest, std::move(operation));
               return;
            }
         }
         // Cancelled between two steps, when there was nothing pending to end.
         operation(boost::asio::error::operation_aborted, 0);
      }
      void operator()(const error_code& error, size_t written) {
         // For 10 bytes sent as 4 and 6, the first step leaves 6 and starts again, and the second
         // completes with 10. If Close came in between, the next step fails with bad_descriptor
         // and is reported as aborted.
         _written += written;
         _rest += written;
         if (error || _rest.size() == 0) {
            _completion(TranslateEnd(_object->_translate, error, _object->IsOpen()), _written);
         } else {
            Start(std::move(*this));
         }
      }

   private:
      Ref<StreamIoObjectImpl> _object;
      const_buffer _rest;
      TransferCompletion _completion;
      size_t _written = 0;
      uint32_t _cancellations = 0;
   };
   Operation::Start(Operation(this, buffer, std::move(completion)));
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::AsyncReadSome(mutable_buffer buffer,
                                                     TransferCompletion completion) {
   const SharedHolder lock(_lock);
   // The handler captures values and not the object, so it does not keep the object alive. Whether
   // the stream was open is noted at the start: a later Close does not change how bad_descriptor
   // is translated.
   _stream.async_read_some(buffer, [translate = _translate, isOpen = _stream.is_open(),
                                    completion = std::move(completion)](const error_code& error,
                                                                        size_t read) mutable {
      completion(TranslateEnd(translate, error, isOpen), read);
   });
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::AsyncWait(WaitType type, WaitCompletion completion) {
   const SharedHolder lock(_lock);
   _stream.async_wait(type, [translate = _translate,
                             completion = std::move(completion)](const error_code& error) mutable {
      // Passing false reports bad_descriptor as aborted whatever the state of the stream.
      completion(TranslateEnd(translate, error, false));
   });
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::AsyncWaitReadable(WaitCompletion completion) {
   AsyncWait(NativeStream::wait_read, std::move(completion));
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::AsyncWaitWritable(WaitCompletion completion) {
   AsyncWait(NativeStream::wait_write, std::move(completion));
}

template <typename NativeStream>
bool StreamIoObjectImpl<NativeStream>::HasInput() {
   const SharedHolder lock(_lock);
   Platform::Watched watched{_handle, false, false};
   // A closed stream counts as having input, and so does a failed poll, because a read would
   // return at once with the error. The shared lock keeps the descriptor open during the poll.
   return watched.descriptor == -1 ||
          Platform::WaitForDescriptors(&watched, 1, std::chrono::microseconds(0)) != 0;
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::EndSending(error_code& error) {
   if constexpr (std::is_same_v<NativeStream, NativeDescriptor>) {
      error = MakeServiceError(Platform::kErrorNotSupported);
   } else {
      const SharedHolder lock(_lock);
      _stream.shutdown(NativeStream::shutdown_send, error);
      error = TranslateEnd(_translate, error, false);
   }
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::UseNativeHandle(
      const std::function<void(int32_t)>& function) {
   // Held while the function runs, which keeps the descriptor open. The function must not call
   // Close or CancelPending on this object: they would wait for this very lock.
   const SharedHolder lock(_lock);
   function(_handle);
}

template <typename NativeStream>
void StreamIoObjectImpl<NativeStream>::FetchBindingInfo(const std::type_info*&, Ref<BindingInfo>&,
                                                        Ref<BindingInfo>&) {
   throw NotSupportedException();
}

template <typename NativeStream>
std::string StreamIoObjectImpl<NativeStream>::ToString() const {
   std::string local;
   std::string peer;
   try {
      const std::type_info* kind = nullptr;
      Ref<BindingInfo> localInfo;
      Ref<BindingInfo> peerInfo;
      // Throws for a stream without binding information, and both texts then stay empty.
      const_cast<StreamIoObjectImpl*>(this)->FetchBindingInfo(kind, localInfo, peerInfo);
      local = localInfo ? localInfo->ToString() : "";
      peer = peerInfo ? peerInfo->ToString() : "";
   } catch (const Exception&) {
      // An object that is bound to nothing.
   }
   // Read once, so that the number and the closed mark agree even if Close comes meanwhile. An
   // open handle 7 without binding information ends in "h:7, >".
   const int32_t handle = _handle;
   return ASPrint("<io_obj p:0x%1, h:%2, %3%4%5%6>",
                  PrintFormatter(reinterpret_cast<uintptr_t>(this), "%lx"), handle, local,
                  local.empty() || peer.empty() ? "" : ", ", peer,
                  handle == -1 ? " FD Closed" : "");
}

// The member templates are defined only in this source, so another native stream type needs a line
// here and its extern counterpart in the header.
template class StreamIoObjectImpl<TcpNativeSocket>;
template class StreamIoObjectImpl<LocalNativeSocket>;
template class StreamIoObjectImpl<NativeDescriptor>;

}  // namespace Tarvex::System
