#pragma once

#include <string>
#include <string_view>

#include "tarvex/platform/mutex.h"
#include "tarvex/stream/generic_stream.h"
#include "tarvex/stream/io_object_impl.h"

namespace Tarvex::System {

// The I/O object over a descriptor that somebody else has opened: a pipe, a terminal, a file.
class DescriptorStreamObjectAsio : public StreamIoObjectImpl<NativeDescriptor> {
public:
   // Owns the descriptor, unless this throws.
   DescriptorStreamObjectAsio(boost::asio::io_context& service, int32_t descriptor);

   void Cancel() { CancelPending(); }
   // Gives back what somebody has read beyond his own: it is read again before all else.
   void Unread(std::string_view data);

   void AsyncReadSome(boost::asio::mutable_buffer buffer, TransferCompletion completion) override;
   size_t TryReadSome(boost::asio::mutable_buffer buffer, error_code& error) override;
   bool HasInput() override;
   // What cannot be waited for, such as a file, is ready.
   void AsyncWaitReadable(WaitCompletion completion) override;
   void AsyncWaitWritable(WaitCompletion completion) override;

private:
   size_t ReadAgain(boost::asio::mutable_buffer buffer);
   bool HasUnread();

   Platform::Mutex _mutex;
   std::string _unread TARVEX_GUARDED_BY(_mutex);
};

class DescriptorStreamAsio : public GenericStream, public virtual DescriptorStream {
public:
   // Owns the descriptor from then on, unless this throws.
   explicit DescriptorStreamAsio(int32_t descriptor);
   DescriptorStreamAsio(int32_t descriptor, WorkQueue* queue);
   DescriptorStreamAsio(int32_t descriptor, WorkQueue* queue, WorkQueue* completionQueue);

   void Cancel() override { _descriptorObject->Cancel(); }
   void Unread(std::string_view data) { _descriptorObject->Unread(data); }
   bool QueryFlag() override { return false; }

private:
   void Open(int32_t descriptor);

   Ref<DescriptorStreamObjectAsio> _descriptorObject;
};

}  // namespace Tarvex::System
