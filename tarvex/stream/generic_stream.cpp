/*
 * Carries out reads and writes on an I/O object, both asynchronous and blocking. BeginOperation
 * refuses an operation or marks its record under the lock; the I/O itself runs without the lock.
 * An asynchronous operation leaves its outcome in _readResult or _writeResult and then posts an
 * item to the completion queue, which reports it through CompleteRead or CompleteWrite; a blocking
 * one ends its record and throws by itself. The result fields have no lock: they rely on one read
 * and one write at a time and on being stored before the post.
 */
#include "tarvex/stream/generic_stream.h"

#include <boost/asio/error.hpp>

#include "tarvex/platform/socket.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/pool/work_item.h"
#include "tarvex/stream/error_codes.h"
#include "tarvex/stream/io_log.h"

namespace Tarvex::System {

using boost::system::error_code;
using Service::Logger;
using Service::LogTo;

const Service::StaticLogger ioLog("IO", Logger::kQuiet);

namespace {

// A read of so much is likely to be one of many.
constexpr size_t kBulk = 4096;

Ref<WorkQueue> GetCompletionQueue(WorkQueue* queue) {
   Ref<WorkQueue> completionQueue;
   queue->GetCompletionQueue(completionQueue);
   return completionQueue;
}

}  // namespace

GenericStream::GenericStream()
      : GenericStream(ThreadPoolFair::GetCurrent()->GetCurrentWorkQueue()) {}

GenericStream::GenericStream(WorkQueue* queue)
      : GenericStream(queue, System::GetCompletionQueue(queue).Get()) {}

GenericStream::GenericStream(WorkQueue* queue, WorkQueue* completionQueue)
      : _workQueue(queue), _completionQueue(completionQueue) {}

GenericStream::GenericStream(StreamIoObject* object, WorkQueue* queue) : GenericStream(queue) {
   _ioObject = object;
}

GenericStream::~GenericStream() {
   // No lock is needed: an asynchronous operation under way would hold a reference through its
   // item, so nobody uses the stream any more.
   GenericStream::CloseNoLock();
}

void GenericStream::SetIoObject(StreamIoObject* object) {
   Ref<StreamIoObject> replaced(object);
   const Synchronized lock(this);
   _ioObject.Swap(replaced);
}

Ref<StreamIoObject> GenericStream::GetIoObject() const {
   const Synchronized lock(this);
   return _ioObject;
}

void GenericStream::SetWriteTimeout(int64_t timeout, int32_t logLevel, const char* text) {
   StreamBase::SetWriteTimeout(timeout, logLevel, text);
   const Synchronized lock(this);
   const bool has = timeout >= 0;
   // Only having a time-out or not matters: a change from -1 to 5000 applies the limit, one from
   // 5000 to 9000 does nothing here. 0 counts as a time-out.
   if (std::exchange(_hasWriteTimeout, has) != has) {
      ApplyUnsentLimit();
   }
}

// The system reports room for more only when a good part of what waits in the socket has gone. With
// megabytes in there, a write would look stuck for minutes. Streams without a time-out do without
// the limit, which costs those that move gigabytes a second within the machine.
void GenericStream::ApplyUnsentLimit() {
   constexpr int32_t kMostUnsent = 524'288;
   if (_ioObject) {
      _ioObject->UseNativeHandle([limit = _hasWriteTimeout ? kMostUnsent : 0](int32_t socket) {
         Platform::SetUnsentLimit(socket, limit);  // fails where the stream is no TCP connection
      });
   }
}

void GenericStream::SetIgnoredErrorCodes(const error_code* codes, int32_t count) {
   // Replaces the list without a lock, and ReadCompleted goes through it without one, too: set the
   // codes before the first read.
   _ignoredErrorCodes.assign(codes, codes + count);
}

void GenericStream::GetIgnoredErrorCodes(std::vector<error_code>& out) const {
   out = _ignoredErrorCodes;
}

bool GenericStream::IsIgnored(const error_code& error) const {
   for (const error_code& ignored : _ignoredErrorCodes) {
      if (ignored == error) {
         return true;
      }
   }
   return false;
}

// The caller holds the lock. The record is marked only after all checks have passed. The returned
// reference keeps the object alive during the I/O outside the lock, even when SetIoObject replaces
// it.
Ref<StreamIoObject> GenericStream::BeginOperation(OperationRecord& record,
                                                  std::unique_ptr<Exception>& refusal) {
   if (!_ioObject) {
      refusal = std::make_unique<InvalidStateException>();
      return nullptr;
   }
   if (!_ioObject->IsOpen()) {
      refusal = std::make_unique<TimeoutException>(DescribeOperation(record));
      return nullptr;
   }
   if (!CheckNotInProgress(record, refusal)) {
      return nullptr;
   }
   MarkOperationStart(record);
   return _ioObject;
}

// Reports through a queue, so that the callback isn't called inside AsyncRead or AsyncWrite. The
// refusal is cloned since the caller's own dies with its frame, and `self` keeps alive the stream
// that the callbacks capture bare.
void GenericStream::PostRefusal(const Exception& refusal,
                                UniqueFunction<void(Exception*)> callback) {
   WorkQueue* const queue = IsStepQueue(_completionQueue.Get())
                                  ? _completionQueue.Get()
                                  : ThreadPoolFair::GetOf(_completionQueue.Get())->GetIoQueue();
   PreparedItem item(queue);
   item.Fill([self = Ref<GenericStream>(this),
              refusal = std::unique_ptr<Exception>(refusal.Clone()),
              callback = std::move(callback)]() mutable { callback(refusal.get()); });
   item.Post();
}

void GenericStream::AsyncRead(char* buffer, int32_t length, const ReadCallback& callback) {
   std::unique_ptr<Exception> refusal;
   Ref<StreamIoObject> object;
   if (length < 0) {
      refusal = std::make_unique<InvalidArgumentException>("Read buffer size must be non-negative");
   } else {
      ReadCallback copy = callback;  // copies what the callback holds, so not under the lock
      const Synchronized lock(this);
      object = BeginOperation(_readOp, refusal);
      if (object) {
         // The previous callback ends up in `copy`, which is destroyed after the unlock.
         _readFun.swap(copy);
      }
   }
   if (refusal) {
      if (callback) {
         PostRefusal(*refusal, [this, callback](Exception* error) { callback(this, error, 0); });
      }
      return;
   }
   try {
      // A start that throws reaches the caller directly, and the callback is dropped. The record
      // goes back to idle, or later reads would be refused as in progress.
      StartRead(object.Get(), buffer, length);
   } catch (...) {
      ReadCallback dropped;
      const Synchronized lock(this);
      EndOperation(_readOp, OperationState::kIdle);
      _readFun.swap(dropped);
      throw;
   }
}

void GenericStream::StartRead(StreamIoObject* object, char* buffer, int32_t length) {
   PreparedItem item(_completionQueue.Get());
   // The item holds the stream, so the handlers below can capture `this` bare. The buffer isn't
   // held: it has to last until the callback.
   item.Fill([self = Ref<GenericStream>(this)] { self->ReadCompleted(); });
   // A read of nothing waits until there is data and takes none of it.
   if (length == 0) {
      object->AsyncWaitReadable([this, item = std::move(item)](const error_code& error) mutable {
         _readResult = {error, 0};
         item.Post();
      });
      return;
   }
   const boost::asio::mutable_buffer space(buffer, static_cast<size_t>(length));
   // The size of the last read decides: after 100 bytes the I/O service fills the buffer, after
   // 4096 or more a read is tried right here.
   if (_readResult.bytes < kBulk) {
      object->AsyncReadSome(
            space, [this, item = std::move(item)](const error_code& error, size_t bytes) mutable {
               _readResult = {error, bytes};
               item.Post();
            });
      return;
   }
   // Much data is read by the worker that goes on with it, whose cache it is in then. Often there
   // is more already.
   if (TryRead(object, space)) {
      item.Post();
      return;
   }
   // Replaces the work set above, since the data is still to be read when this runs. The object
   // comes along, as the stream may have another one by then.
   item.Fill([self = Ref<GenericStream>(this), object = Ref<StreamIoObject>(object), space] {
      self->ReadableAgain(object.Get(), space);
   });
   object->AsyncWaitReadable([this, item = std::move(item)](const error_code& error) mutable {
      _readResult = {error, 0};
      item.Post();
   });
}

bool GenericStream::TryRead(StreamIoObject* object, boost::asio::mutable_buffer space) {
   error_code error;
   const size_t read = object->TryReadSome(space, error);
   _readResult = {error, read};
   // True for data, end of stream and failures alike, as each settles the read; would_block alone
   // means to wait.
   return error != boost::asio::error::would_block;
}

void GenericStream::ReadableAgain(StreamIoObject* object, boost::asio::mutable_buffer space) {
   if (_readResult.error || TryRead(object, space)) {
      ReadCompleted();
   } else {
      // Woken in vain. TryRead has stored the count of a read that got nothing, which is below
      // kBulk, so StartRead now goes by AsyncReadSome.
      StartRead(object, static_cast<char*>(space.data()), static_cast<int32_t>(space.size()));
   }
}

void GenericStream::ReadCompleted() {
   const Result result = _readResult;
   std::unique_ptr<Exception> error;
   // An ignored code gives no exception, just the count of bytes.
   if (result.error && !IsIgnored(result.error)) {
      MakeExceptionFromErrorCode(result.error, error);
   }
   CompleteRead(static_cast<int32_t>(result.bytes), std::move(error));
}

void GenericStream::AsyncWrite(const char* data, int32_t length, const WriteCallback& callback) {
   std::unique_ptr<Exception> refusal;
   Ref<StreamIoObject> object;
   // Zero is allowed here, unlike in Write: it waits until the stream is writable.
   if (length < 0) {
      refusal = std::make_unique<InvalidArgumentException>("Write buffer length must be positive");
   } else {
      WriteCallback copy = callback;
      const Synchronized lock(this);
      object = BeginOperation(_writeOp, refusal);
      if (object) {
         _writeFun.swap(copy);
      }
   }
   if (refusal) {
      if (callback) {
         PostRefusal(*refusal, [this, callback](Exception* error) { callback(this, error); });
      }
      return;
   }
   try {
      StartWrite(object.Get(), data, length);
   } catch (...) {
      WriteCallback dropped;
      const Synchronized lock(this);
      EndOperation(_writeOp, OperationState::kIdle);
      _writeFun.swap(dropped);
      throw;
   }
}

void GenericStream::StartWrite(StreamIoObject* object, const char* data, int32_t length) {
   PreparedItem item(_completionQueue.Get());
   item.Fill([self = Ref<GenericStream>(this)] { self->WriteCompleted(); });
   if (length == 0) {
      object->AsyncWaitWritable([this, item = std::move(item)](const error_code& error) mutable {
         _writeResult = {error, 0};
         item.Post();
      });
      return;
   }
   // Most writes find room, and then need no way through the I/O service.
   boost::asio::const_buffer rest(data, static_cast<size_t>(length));
   error_code error;
   // Moves the start past what was taken: if 6,000 of 10,000 bytes fit, AsyncWrite gets the other
   // 4,000. They stay in the caller's memory, which has to last until the callback.
   rest += object->TryWriteSome(rest, error);
   if (error == boost::asio::error::would_block) {
      error.clear();
   }
   if (error || rest.size() == 0) {
      _writeResult = {error, 0};
      item.Post();
      return;
   }
   object->AsyncWrite(rest,
                      [this, item = std::move(item)](const error_code& result, size_t) mutable {
                         _writeResult = {result, 0};
                         item.Post();
                      });
}

void GenericStream::WriteCompleted() {
   std::unique_ptr<Exception> error;
   // The ignored codes are for reads alone; a write reports them like other errors.
   MakeExceptionFromErrorCode(_writeResult.error, error);
   CompleteWrite(std::move(error));
}

int32_t GenericStream::Read(char* buffer, int32_t length) {
   if (length < 0) {
      throw InvalidArgumentException("Read buffer size must be non-negative");
   }
   std::unique_ptr<Exception> refusal;
   Ref<StreamIoObject> object;
   {
      const Synchronized lock(this);
      object = BeginOperation(_readOp, refusal);
   }
   if (refusal) {
      refusal->Throw();
   }
   error_code error;
   // Blocks without the lock, or Close could not get in and no write could start.
   const size_t read =
         object->ReadSome(boost::asio::buffer(buffer, static_cast<size_t>(length)), error);
   std::string description;
   {
      const Synchronized lock(this);
      // The time-out counts only if the read failed as well: one that got its bytes, or ended in
      // an ignored code, returns normally. The description is also the flag for the throw below,
      // so it must not be empty.
      if (EndOperation(_readOp, OperationState::kIdle) && error && !IsIgnored(error)) {
         description = DescribeOperation(_readOp);
      }
   }
   if (!description.empty()) {
      throw TimeoutException(description);
   }
   if (!IsIgnored(error)) {
      ThrowIfError(error);
   }
   return static_cast<int32_t>(read);
}

void GenericStream::Write(const char* data, int32_t length) {
   if (length <= 0) {
      throw InvalidArgumentException("Write buffer length must be positive");
   }
   std::unique_ptr<Exception> refusal;
   Ref<StreamIoObject> object;
   {
      const Synchronized lock(this);
      object = BeginOperation(_writeOp, refusal);
   }
   if (refusal) {
      refusal->Throw();
   }
   error_code error;
   object->Write(boost::asio::buffer(data, static_cast<size_t>(length)), error);
   std::string description;
   {
      const Synchronized lock(this);
      if (EndOperation(_writeOp, OperationState::kIdle) && error) {
         description = DescribeOperation(_writeOp);
      }
   }
   if (!description.empty()) {
      throw TimeoutException(description);
   }
   ThrowIfError(error);
}

void GenericStream::Close() {
   const Synchronized lock(this);
   CloseNoLock();
}

void GenericStream::CloseNoLock() {
   LogTo(ioLog, Logger::kVerbose, "Close; %1", _ioObject);
   // The closed object stays in place: a second Close does nothing, and later operations are
   // refused with TimeoutException instead of InvalidStateException.
   if (_ioObject && _ioObject->IsOpen()) {
      _ioObject->Close();
   }
}

bool GenericStream::GetNativeObject(const std::type_info& kind, Ref<BindingInfo>& local,
                                    Ref<BindingInfo>& peer) {
   // Cleared first, so that the caller keeps no old bindings when the stream has no object and
   // this throws.
   local.Reset();
   peer.Reset();
   const Ref<StreamIoObject> object = GetIoObject();
   if (!object) {
      throw InvalidStateException();
   }
   return object->GetBindingInfo(kind, local, peer);
}

std::string GenericStream::ToString() const {
   const Ref<StreamIoObject> object = GetIoObject();
   return object ? object->ToString() : "(null)";
}

}  // namespace Tarvex::System
