#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/stream.h"

namespace Tarvex::System {

// What the asynchronous streams have in common: one operation at a time in each direction, its
// completion, and time-outs. The object's lock is the stream's; no callback runs under it.
class StreamBase : public virtual Stream, public WaitableObjectImpl {
public:
   void SetWriteTimeout(int64_t timeout, int32_t logLevel, const char* text) override;
   void SetReadTimeout(int64_t timeout, int32_t logLevel, const char* text) override;

protected:
   enum class OperationState : int32_t { kIdle, kInProgress, kCompleted, kTimedOut };

   // One direction. The stream's lock guards it; the ticker reads the atomic fields without.
   struct OperationRecord {
      std::atomic<OperationState> state{OperationState::kIdle};
      std::atomic<int32_t> remainingTicks{0};
      std::atomic<uint32_t> number{0};  // tells an operation from the one before
      int32_t ticks = 0;                // 0 for no time-out
      int64_t startTime = 0;
      int32_t timeoutLogLevel = 0;
      std::string timeoutMessage;
   };

   // What SetReadTimeout was told.
   struct Timeout {
      int64_t time;
      int32_t logLevel;
      std::string text;
   };

   ~StreamBase() override = default;

   Timeout GetReadTimeout() const;

   void FinalDecRef() override;

   // Closes what the stream reads from and writes to, so that pending operations end. Must not
   // wait.
   virtual void CloseNoLock() TARVEX_REQUIRES(this) = 0;

   // False, with an exception in `refusal`, while one is in progress.
   static bool CheckNotInProgress(const OperationRecord& record,
                                  std::unique_ptr<Exception>& refusal);
   static void MarkOperationStart(OperationRecord& record);
   std::string DescribeOperation(const OperationRecord& record) const;

   // Ends an operation, with the time-out as its error if it ran into one, and calls back.
   void CompleteRead(int32_t bytes, std::unique_ptr<Exception> error) TARVEX_EXCLUDES(this);
   void CompleteWrite(std::unique_ptr<Exception> error) TARVEX_EXCLUDES(this);
   // Ends a synchronous operation, or one that could not be started. Returns whether it timed out.
   static bool EndOperation(OperationRecord& record, OperationState state);

   OperationRecord _writeOp;
   OperationRecord _readOp;
   WriteCallback _writeFun TARVEX_GUARDED_BY(this);
   ReadCallback _readFun TARVEX_GUARDED_BY(this);

private:
   friend class TimeoutTicker;

   void SetOperationTimeout(OperationRecord& record, int64_t timeout, int32_t logLevel,
                            const char* text);

   bool _registeredWithTicker TARVEX_GUARDED_BY(this) = false;
};

}  // namespace Tarvex::System
