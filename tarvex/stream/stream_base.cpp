/*
 * Keeps the book of one read and one write per stream: their state, their callbacks and a time-out
 * counted in ticks of a shared ticker. A derived stream asks CheckNotInProgress, marks the start,
 * and ends through CompleteRead or CompleteWrite, or through EndOperation when nobody is to be
 * called back. An operation in state kTimedOut still waits for its completion, which then reports
 * the time-out in place of its own result. The first time-out that is set registers the stream
 * with the ticker, and FinalDecRef takes it out again.
 */
#include "tarvex/stream/stream_base.h"

#include <algorithm>
#include <limits>

#include "tarvex/core/logger.h"
#include "tarvex/stream/timeout_ticker.h"
#include "tarvex/system/clock.h"
#include "tarvex/system/date_time.h"

namespace Tarvex::System {

using Service::Logger;

namespace {

// The ticker's interval in microseconds, the unit in which time-outs are passed in.
constexpr int64_t kTickInterval = TimeoutTicker::kInterval / std::chrono::microseconds(1);

// A callback's failure is its own: the stream has done its part.
template <typename Function>
void CallCaught(const char* message, const Function& function) {
   try {
      function();
   } catch (const Throwable& exception) {
      Service::LogDefault(Logger::kPanic, message, &exception);
   } catch (const std::exception& exception) {
      Service::LogDefault(Logger::kPanic, message, exception.what());
   } catch (...) {
      Service::LogDefault(Logger::kPanic, message, "unknown exception");
   }
}

}  // namespace

void StreamBase::FinalDecRef() {
   bool registered = false;
   {
      // Only the flag is taken under the lock. Unregister comes after it, because the ticker locks
      // itself first and the stream second; the other order could deadlock.
      const Synchronized lock(this);
      registered = std::exchange(_registeredWithTicker, false);
   }
   if (registered) {
      GetTimeoutTicker().Unregister(this);
   }
}

bool StreamBase::CheckNotInProgress(const OperationRecord& record,
                                    std::unique_ptr<Exception>& refusal) {
   // One that has timed out is still to complete.
   const OperationState state = record.state;
   // Both comparisons use one load of the atomic state, so they judge the same moment.
   if (state == OperationState::kInProgress || state == OperationState::kTimedOut) {
      refusal = std::make_unique<InProgressException>();
      return false;
   }
   return true;
}

void StreamBase::MarkOperationStart(OperationRecord& record) {
   record.startTime = GetMonotonicTime();
   ++record.number;
   // Set last: whoever sees kInProgress without the lock also sees the new number.
   record.state = OperationState::kInProgress;
}

std::string StreamBase::DescribeOperation(const OperationRecord& record) const {
   // Still 0 when no operation was ever marked as started, so there is no duration to tell.
   if (record.startTime < 1) {
      return ASPrint("Stream: %1.", ToString());
   }
   return ASPrint("Stream: %1, duration: %2 (hh:mm:ss.us)", ToString(),
                  TimeDeltaToString(GetMonotonicTime() - record.startTime));
}

bool StreamBase::EndOperation(OperationRecord& record, OperationState state) {
   // Read before the state is overwritten, as this is the only trace of the time-out.
   const bool timedOut = record.state == OperationState::kTimedOut;
   record.state = state;
   // The next operation starts with its full time again.
   record.remainingTicks = record.ticks;
   return timedOut;
}

void StreamBase::CompleteRead(int32_t bytes, std::unique_ptr<Exception> error) {
   ReadCallback callback;
   {
      const Synchronized lock(this);
      if (EndOperation(_readOp, OperationState::kCompleted)) {
         error = std::make_unique<TimeoutException>(DescribeOperation(_readOp));
         // Even a read that did get data reports none once it has timed out.
         bytes = 0;
      }
      // Leaves _readFun empty before the callback runs, so the callback may start the next read
      // and set a new one.
      callback.swap(_readFun);
   }
   if (callback) {
      CallCaught("Unexpected exception in readFun.Invoke: %1",
                 [&] { callback(this, error.get(), bytes); });
   }
}

void StreamBase::CompleteWrite(std::unique_ptr<Exception> error) {
   WriteCallback callback;
   {
      const Synchronized lock(this);
      if (EndOperation(_writeOp, OperationState::kCompleted)) {
         error = std::make_unique<TimeoutException>(DescribeOperation(_writeOp));
      }
      callback.swap(_writeFun);
   }
   if (callback) {
      CallCaught("Unexpected exception in writeFun.Invoke: %1",
                 [&] { callback(this, error.get()); });
   }
}

void StreamBase::SetWriteTimeout(int64_t timeout, int32_t logLevel, const char* text) {
   SetOperationTimeout(_writeOp, timeout, logLevel, text);
}

void StreamBase::SetReadTimeout(int64_t timeout, int32_t logLevel, const char* text) {
   SetOperationTimeout(_readOp, timeout, logLevel, text);
}

StreamBase::Timeout StreamBase::GetReadTimeout() const {
   const Synchronized lock(this);
   // Undoes the sum in SetOperationTimeout, rounded down to whole ticks. Were a tick 1,000,000 us,
   // a time-out of 2,500,000 would be kept as 3 ticks and come back as 2,000,000.
   const int64_t time = _readOp.ticks == 0 ? -1 : (_readOp.ticks - 1) * kTickInterval;
   return {time, _readOp.timeoutLogLevel, _readOp.timeoutMessage};
}

void StreamBase::SetOperationTimeout(OperationRecord& record, int64_t timeout, int32_t logLevel,
                                     const char* text) {
   {
      const Synchronized lock(this);
      record.timeoutLogLevel = logLevel;
      record.timeoutMessage = text ? text : "";
      // The added tick keeps a time-out of 0 apart from none, which is 0 ticks. The limit is
      // applied in 64 bits, before the cast could cut the number.
      record.ticks =
            timeout < 0 ? 0
                        : static_cast<int32_t>(std::min<int64_t>(
                                timeout / kTickInterval + 1, std::numeric_limits<int32_t>::max()));
      record.remainingTicks = record.ticks;
      if (record.ticks == 0 || _registeredWithTicker) {
         return;
      }
      // Set before the lock is released, so that of two concurrent calls only one registers.
      _registeredWithTicker = true;
   }
   // Without the stream's lock: the ticker takes its own first.
   GetTimeoutTicker().Register(this);
}

}  // namespace Tarvex::System
