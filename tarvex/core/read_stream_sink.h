#pragma once

#include "tarvex/core/lockable.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/core/stream.h"

namespace Tarvex::System {

// Drains a stream to its end on the thread pool and keeps what the chosen buffer keeps; without a
// choice only the count. Choose a buffer, start, wait for the end, take the data. Serves one stream
// once, and does not close it. Calls out of this order throw InvalidStateException.
class TARVEX_API ReadStreamSink : public virtual WaitableObject {
public:
   enum State : int32_t { kSetUp = 0, kDraining = 1, kFinished = 2 };

   virtual int32_t GetState() = 0;
   // Keeps everything.
   virtual void UseInfiniteBuffer() = 0;
   virtual void UseInfiniteBuffer(int32_t increment) = 0;
   // Keeps the first bytes.
   virtual void UseBasicBuffer(int32_t size) = 0;
   virtual void UseBasicBuffer(int32_t initialSize, int32_t maxSize) = 0;
   // Keeps the last bytes.
   virtual void UseCircularBuffer(int32_t size) = 0;
   virtual void DiscardData() = 0;
   virtual void UseWriterBuffer(Writer* writer, int32_t chunkSize) = 0;
   virtual void Start() = 0;
   // Throws the error that ended the draining, if one did.
   virtual void WaitForEnd() = 0;
   // Returns whether the end has come; does not throw its error.
   virtual bool TimedWaitForEnd(int64_t timeout) = 0;
   // Allowed at any time.
   virtual void GetString(std::string& out) = 0;
   // Only after the end.
   virtual const char* GetData(int32_t* length) = 0;
   virtual int64_t GetBytesDrained() = 0;
};

TARVEX_API void CreateReadStreamSink(Stream* stream, Ref<ReadStreamSink>& out);

}  // namespace Tarvex::System
