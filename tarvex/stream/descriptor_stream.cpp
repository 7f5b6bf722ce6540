#include "tarvex/stream/descriptor_stream.h"

#include <boost/asio/error.hpp>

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

namespace {

StreamIoObject::WaitCompletion ReadyIfNotSupported(StreamIoObject::WaitCompletion completion) {
   return [completion = std::move(completion)](const error_code& error) mutable {
      completion(error == MakeServiceError(Platform::kErrorNotSupported) ? error_code() : error);
   };
}

}  // namespace

void DescriptorStreamObjectAsio::AsyncWaitReadable(WaitCompletion completion) {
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
   const error_code end = boost::asio::error::eof;
   SetIgnoredErrorCodes(&end, 1);
}

}  // namespace Tarvex::System
