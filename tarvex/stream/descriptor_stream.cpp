/*
 * Wraps a descriptor opened elsewhere as a stream, with a buffer for bytes that were read too far
 * and given back. Reads and checks for input look into _unread first and turn to the base class
 * when it is empty. _unread has its own mutex, apart from _lock, which covers the native stream.
 * Open builds the object on the pool's I/O context and attaches it to the generic stream.
 */
#include "tarvex/stream/descriptor_stream.h"

#include <boost/asio/error.hpp>
#include <boost/asio/post.hpp>

#include "tarvex/platform/error.h"
#include "tarvex/platform/standard_streams.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/stream/error_codes.h"

namespace Tarvex::System {

using boost::system::error_code;

DescriptorStreamObjectAsio::DescriptorStreamObjectAsio(boost::asio::io_context& service,
                                                       int32_t descriptor)
      : StreamIoObjectImpl(service, TranslateFileError) {
   // Without this, a pipe that nobody reads could end the process.
   [[maybe_unused]] static const bool isSecured = (Platform::SecureStandardStreams(), true);
   const ExclusiveHolder lock(_lock);
   error_code error;
   _stream.assign(descriptor, error);
   ThrowIfError(TranslateFileError(error));
   Opened();
}

void DescriptorStreamObjectAsio::Unread(std::string_view data) {
   const Platform::MutexLock lock(_mutex);
   // At the front: after Unread("cd") and then Unread("ab"), the next read gives "abcd".
   _unread.insert(0, data);
}

size_t DescriptorStreamObjectAsio::ReadAgain(boost::asio::mutable_buffer buffer) {
   const Platform::MutexLock lock(_mutex);
   // Copies as much as fits: of 10 bytes, a buffer of 4 takes 4 and leaves 6. A result of 0 sends
   // the callers on to the descriptor.
   const size_t read = boost::asio::buffer_copy(buffer, boost::asio::buffer(_unread));
   _unread.erase(0, read);
   return read;
}

bool DescriptorStreamObjectAsio::HasUnread() {
   const Platform::MutexLock lock(_mutex);
   return !_unread.empty();
}

size_t DescriptorStreamObjectAsio::TryReadSome(boost::asio::mutable_buffer buffer,
                                               error_code& error) {
   // The caller may pass in an old error, and the path through _unread sets none.
   error.clear();
   const size_t read = ReadAgain(buffer);
   return read > 0 ? read : StreamIoObjectImpl::TryReadSome(buffer, error);
}

void DescriptorStreamObjectAsio::AsyncReadSome(boost::asio::mutable_buffer buffer,
                                               TransferCompletion completion) {
   if (const size_t read = ReadAgain(buffer)) {
      completion(error_code(), read);
   } else {
      StreamIoObjectImpl::AsyncReadSome(buffer, std::move(completion));
   }
}

bool DescriptorStreamObjectAsio::HasInput() {
   return HasUnread() || StreamIoObjectImpl::HasInput();
}

namespace {

// The caller then goes on to the read or write itself and learns the real result there. Other
// errors pass unchanged.
StreamIoObject::WaitCompletion ReadyIfNotSupported(StreamIoObject::WaitCompletion completion) {
   return [completion = std::move(completion)](const error_code& error) mutable {
      completion(error == MakeServiceError(Platform::kErrorNotSupported) ? error_code() : error);
   };
}

}  // namespace

void DescriptorStreamObjectAsio::AsyncWaitReadable(WaitCompletion completion) {
   if (HasUnread()) {
      // The lock covers the use of _stream. The completion is posted, so that it does not run
      // inside this call.
      const SharedHolder lock(_lock);
      boost::asio::post(_stream.get_executor(), [completion = std::move(completion)]() mutable {
         completion(error_code());
      });
      return;
   }
   StreamIoObjectImpl::AsyncWaitReadable(ReadyIfNotSupported(std::move(completion)));
}

void DescriptorStreamObjectAsio::AsyncWaitWritable(WaitCompletion completion) {
   StreamIoObjectImpl::AsyncWaitWritable(ReadyIfNotSupported(std::move(completion)));
}

DescriptorStreamAsio::DescriptorStreamAsio(int32_t descriptor) {
   Open(descriptor);
}

DescriptorStreamAsio::DescriptorStreamAsio(int32_t descriptor, WorkQueue* queue)
      : GenericStream(queue) {
   Open(descriptor);
}

DescriptorStreamAsio::DescriptorStreamAsio(int32_t descriptor, WorkQueue* queue,
                                           WorkQueue* completionQueue)
      : GenericStream(queue, completionQueue) {
   Open(descriptor);
}

void DescriptorStreamAsio::Open(int32_t descriptor) {
   _descriptorObject = new DescriptorStreamObjectAsio(
         ThreadPoolFair::GetOf(_workQueue.Get())->GetIoContext(), descriptor);
   SetIoObject(_descriptorObject.Get());
   // The end of the data is then no error: the reader gets 0 bytes.
   const error_code end = boost::asio::error::eof;
   SetIgnoredErrorCodes(&end, 1);
}

}  // namespace Tarvex::System
