/*
 * Counts down the time left to the write and the read of each registered stream, and closes a
 * stream when a count runs out. Register starts the timer if none is running; its handler calls
 * Tick, then arms the timer again or drops it once no stream is left. Tick holds the ticker's lock
 * during its pass, so Unregister has to wait and the raw pointers stay valid.
 */
#include "tarvex/stream/timeout_ticker.h"

#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/pool/thread_pool_fair.h"

namespace Tarvex::System {

using Service::Logger;

void TimeoutTicker::Register(StreamBase* stream) {
   const Platform::MutexLock lock(_mutex);
   _streams.insert(stream);
   if (!_timer) {
      auto* const pool = dynamic_cast<ThreadPoolFair*>(GetProcessPool());
      if (!pool) {
         throw WrongThreadException();
      }
      _timer.emplace(pool->GetIoContext());
      StartTimer();
   }
}

void TimeoutTicker::Unregister(StreamBase* stream) {
   const Platform::MutexLock lock(_mutex);
   _streams.erase(stream);
}

void TimeoutTicker::StartTimer() {
   _timer->expires_after(_interval);
   _timer->async_wait([this](const boost::system::error_code&) {
      // Tick takes the lock itself, so it must come before the lock below. A stream registered
      // between the two finds a timer and starts none, but the check for an empty set then sees
      // it.
      Tick();
      const Platform::MutexLock lock(_mutex);
      if (_streams.empty()) {
         _timer.reset();
      } else {
         StartTimer();
      }
   });
}

void TimeoutTicker::Tick() {
   std::vector<Expiry> expired;
   {
      const Platform::MutexLock lock(_mutex);
      for (StreamBase* const stream : _streams) {
         Expiry expiry;
         if (CheckTimeout(stream, stream->_writeOp, "Write", expiry) ||
             CheckTimeout(stream, stream->_readOp, "Read", expiry)) {
            expired.push_back(std::move(expiry));
         }
      }
   }
   // Logging waits until the lock is released, and uses text made while the stream was sure to
   // exist.
   for (const Expiry& expiry : expired) {
      Service::LogDefault(static_cast<Logger::LogLevel>(expiry.level), "%1", expiry.text);
   }
}

bool TimeoutTicker::CheckTimeout(StreamBase* stream, StreamBase::OperationRecord& record,
                                 const char* direction, Expiry& expiry) {
   using State = StreamBase::OperationState;
   const uint32_t number = record.number;
   if (record.state != State::kInProgress) {
      return false;
   }
   int32_t left = record.remainingTicks;
   // Leaves in left the value before the decrement, so 1 marks the tick that uses up the time. A
   // count of 3 goes to 2, 1 and 0 and expires on the third tick; a count of 0 never expires.
   while (left > 0 && !record.remainingTicks.compare_exchange_weak(left, left - 1)) {
   }
   if (left != 1) {
      return false;
   }
   const Synchronized lock(stream);
   // The number tells a new operation from the one counted, even if both are in progress.
   if (record.state != State::kInProgress || record.number != number) {
      // It has ended meanwhile, and the next one has all its time.
      record.remainingTicks = record.ticks;
      return false;
   }
   record.state = State::kTimedOut;
   expiry = {record.timeoutLogLevel,
             ASPrint("%1%2%3 timeout after approximately %4ms. Closing stream %5",
                     record.timeoutMessage, record.timeoutMessage.empty() ? "" : " : ", direction,
                     record.ticks * int64_t{kInterval / std::chrono::milliseconds(1)},
                     stream->ToString())};
   stream->CloseNoLock();
   return true;
}

TimeoutTicker& GetTimeoutTicker() {
   static auto& ticker = *new TimeoutTicker;
   return ticker;
}

}  // namespace Tarvex::System
