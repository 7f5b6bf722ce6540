/*
 * Drains a stream through a chain of asynchronous reads. Start issues the first one; each
 * completion enters OnRead, which commits the bytes and issues the next, until a count of 0 or
 * less or an exception leads to Finish. Finish wakes the waiting threads, and the wait that sees
 * the end moves the state to kFinished. The lock guards the state, and since one read at most is
 * pending, the buffers have one user at a time on the reading side.
 */
#include "tarvex/core/read_stream_sink.h"

#include <memory>

#include "tarvex/core/buffer.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/lib/report/wait_scope.h"

namespace Tarvex::System {

namespace {

constexpr int32_t kChunk = 512;

class ReadStreamSinkImpl : public WaitableObjectImpl, public virtual ReadStreamSink {
public:
   explicit ReadStreamSinkImpl(Stream* stream)
         : _stream(stream), _scratchBuf(new ScratchBuffer(kChunk)) {}

   int32_t GetState() override {
      Synchronized lock(this);
      return _state;
   }

   void UseInfiniteBuffer() override { UseInfiniteBuffer(0); }
   void UseInfiniteBuffer(int32_t increment) override {
      Choose(new InfiniteBuffer(increment < 1 ? kChunk : increment));
   }
   void UseBasicBuffer(int32_t size) override { UseBasicBuffer(size, size); }
   void UseBasicBuffer(int32_t initialSize, int32_t maxSize) override {
      Choose(new BasicBuffer(initialSize, maxSize));
   }
   void UseCircularBuffer(int32_t size) override { Choose(new CircularBuffer(size)); }
   void DiscardData() override { Choose(nullptr); }
   void UseWriterBuffer(Writer* writer, int32_t chunkSize) override {
      Choose(new WriterBuffer(writer, chunkSize < 1 ? kChunk : chunkSize));
   }

   // The state changes after the first read is issued, so if AsyncRead throws, the sink stays in
   // kSetUp. A completion that arrives at once waits in OnRead for the lock held here.
   void Start() override {
      Synchronized lock(this);
      Require(kSetUp);
      StartRead();
      _state = kDraining;
   }

   void WaitForEnd() override {
      const WaitScope wait;
      Synchronized lock(this);
      Require(kDraining);
      while (!_streamClosed) {
         Wait();
      }
      // Set before the error is thrown, so that GetData also works after a failed drain. A second
      // wait throws InvalidStateException.
      _state = kFinished;
      if (_error) {
         _error->Throw();
      }
   }

   // False leaves the state at kDraining, so the caller may wait again. True moves it to
   // kFinished, after which WaitForEnd is no longer allowed.
   bool TimedWaitForEnd(int64_t timeout) override {
      const WaitScope wait;
      Synchronized lock(this);
      Require(kDraining);
      if (!_streamClosed) {
         TimedWait(timeout);
      }
      if (_streamClosed) {
         _state = kFinished;
      }
      return _streamClosed;
   }

   void GetString(std::string& out) override {
      Synchronized lock(this);
      out.clear();
      if (_buf) {
         _buf->GetString(out);
      }
   }

   const char* GetData(int32_t* length) override {
      Synchronized lock(this);
      Require(kFinished);
      // The scratch buffer answers when no buffer was chosen, so the caller gets a length in that
      // case too.
      return (_buf ? _buf : _scratchBuf)->GetData(length);
   }

   int64_t GetBytesDrained() override {
      Synchronized lock(this);
      return _bytesDrained;
   }

   std::string ToString() const override {
      Synchronized lock(this);
      return ASPrint(
            "ReadStreamSinkImpl(_stream=%1, _state=%2, _streamClosed=%3, _bytesDrained=%4, "
            "_readScratchBuf=%5, _scratchBuf=%6, _buf=%7)\n",
            _stream, _state, _streamClosed, _bytesDrained, _readScratchBuf, _scratchBuf,
            _buf ? _buf->ToString() : "<null>");
   }

private:
   void Require(State state) const {
      if (_state != state) {
         throw InvalidStateException();
      }
   }

   // Takes hold of the buffer before the state is checked, so that one refused with an exception
   // is released. Until Start, a later choice replaces an earlier one; null means that nothing is
   // kept.
   void Choose(Buffer* buffer) {
      Ref<Buffer> chosen(buffer);
      Synchronized lock(this);
      Require(kSetUp);
      _buf = chosen;
   }

   // Reads into the chosen buffer while it has room, then into the scratch buffer.
   void StartRead() {
      // A chosen buffer without room returns null, and the scratch buffer then takes the bytes so
      // that the stream is still drained and counted. With a basic buffer of 10 and a stream of 25
      // bytes, 10 are kept, 15 pass through the scratch buffer, and the count ends at 25.
      int32_t length = 0;
      char* space = _buf ? _buf->GetFreeSpace(&length) : nullptr;
      _readScratchBuf = space == nullptr;
      if (_readScratchBuf) {
         space = _scratchBuf->GetFreeSpace(&length);
      }
      // The callback holds a reference to the sink, which keeps the stream and the buffers alive
      // until the read completes, even if the caller has let go of the sink.
      _stream->AsyncRead(
            space, length,
            [self = Ref<ReadStreamSinkImpl>(this)](Stream*, Exception* error, int32_t count) {
               self->OnRead(error, count);
            });
   }

   void OnRead(Exception* error, int32_t count) {
      if (count > 0 && CommitsOutside()) {
         // Nothing else touches such a buffer, and its writer may take its time.
         _buf->Commit(count);
      }
      Synchronized lock(this);
      if (count <= 0) {
         Finish(error);
         return;
      }
      _bytesDrained += count;
      // No caller is there to catch what a commit or the next AsyncRead throws. It becomes the
      // error of the drain; otherwise the chain would stop and WaitForEnd would never return.
      try {
         if (!CommitsOutside()) {
            (_readScratchBuf ? _scratchBuf : _buf)->Commit(count);
         }
         StartRead();
      } catch (const Exception& failure) {
         Finish(&failure);
      } catch (const std::exception& failure) {  // no memory, say
         const InternalErrorException error(failure.what());
         Finish(&error);
      }
   }

   // OnRead also calls this without the lock. That works because the chosen buffer is fixed once
   // Start has succeeded, and the flag is set only when a read is about to be issued.
   bool CommitsOutside() const { return !_readScratchBuf && _buf->CallsOut(); }

   // Needs the lock held. The error is cloned because the original may live no longer than the
   // callback, while WaitForEnd throws it later from another thread.
   void Finish(const Exception* error) {
      _error.reset(error ? error->Clone() : nullptr);
      _streamClosed = true;
      Broadcast();
   }

   const Ref<Stream> _stream;
   int32_t _state = kSetUp;
   bool _streamClosed = false;
   std::unique_ptr<Exception> _error;
   int64_t _bytesDrained = 0;
   bool _readScratchBuf = false;  // changes only while no read is pending
   const Ref<Buffer> _scratchBuf;
   Ref<Buffer> _buf;
};

}  // namespace

void CreateReadStreamSink(Stream* stream, Ref<ReadStreamSink>& out) {
   out = new ReadStreamSinkImpl(stream);
}

}  // namespace Tarvex::System
