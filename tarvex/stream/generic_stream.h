#pragma once

#include <boost/system/error_code.hpp>
#include <vector>

#include "tarvex/core/work_queue.h"
#include "tarvex/stream/io_object.h"
#include "tarvex/stream/stream_base.h"

namespace Tarvex::System {

// The stream over an I/O object. Completions run on the completion queue that was fixed when the
// stream was made; operations that are refused call back on the default I/O queue.
class GenericStream : public StreamBase {
public:
   using error_code = boost::system::error_code;

   // For the calling thread's current work queue. WrongThreadException on a thread outside the
   // pool.
   GenericStream();
   explicit GenericStream(WorkQueue* queue);
   GenericStream(WorkQueue* queue, WorkQueue* completionQueue);
   GenericStream(StreamIoObject* object, WorkQueue* queue);

   void Write(const char* data, int32_t length) override;
   void AsyncWrite(const char* data, int32_t length, const WriteCallback& callback) override;
   int32_t Read(char* buffer, int32_t length) override;
   void AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) override;
   void Close() override;
   // A peer that takes what is written slowly, but all the time, does not run into the time-out.
   void SetWriteTimeout(int64_t timeout, int32_t logLevel, const char* text) override;
   bool GetNativeObject(const std::type_info& kind, Ref<BindingInfo>& local,
                        Ref<BindingInfo>& peer) override;
   std::string ToString() const override;

   WorkQueue* GetWorkQueue() const { return _workQueue.Get(); }
   WorkQueue* GetCompletionQueue() const { return _completionQueue.Get(); }

   // Replaces the object; pending operations stay with the old one.
   void SetIoObject(StreamIoObject* object);
   // Null before the first is set.
   Ref<StreamIoObject> GetIoObject() const;

   // The errors that mean the end of the stream to a read. For construction.
   void SetIgnoredErrorCodes(const error_code* codes, int32_t count);
   void GetIgnoredErrorCodes(std::vector<error_code>& out) const;

protected:
   ~GenericStream() override;

   void CloseNoLock() override TARVEX_REQUIRES(this);

   // Tells the socket whether writes are timed; for one that was connected after SetWriteTimeout.
   void ApplyUnsentLimit() TARVEX_REQUIRES(this);

   // Hands a refusal to the callback as a work item of its own.
   void PostRefusal(const Exception& refusal, UniqueFunction<void(Exception*)> callback);

   const Ref<WorkQueue> _workQueue;
   const Ref<WorkQueue> _completionQueue;
   Ref<StreamIoObject> _ioObject TARVEX_GUARDED_BY(this);
   bool _hasWriteTimeout TARVEX_GUARDED_BY(this) = false;

private:
   struct Result {
      error_code error;
      size_t bytes = 0;
   };

   // Null, with an exception in `refusal`, when the operation cannot start.
   Ref<StreamIoObject> BeginOperation(OperationRecord& record, std::unique_ptr<Exception>& refusal)
         TARVEX_REQUIRES(this);
   void StartRead(StreamIoObject* object, char* buffer, int32_t length);
   void StartWrite(StreamIoObject* object, const char* data, int32_t length);
   // False when there is nothing to read yet.
   bool TryRead(StreamIoObject* object, boost::asio::mutable_buffer space);
   void ReadableAgain(StreamIoObject* object, boost::asio::mutable_buffer space);
   void ReadCompleted();
   void WriteCompleted();
   bool IsIgnored(const error_code& error) const;

   std::vector<error_code> _ignoredErrorCodes;
   // Written before the item that reads it is posted.
   Result _readResult;
   Result _writeResult;
};

}  // namespace Tarvex::System
