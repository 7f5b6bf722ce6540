#pragma once

#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <optional>
#include <string>
#include <unordered_set>

#include "tarvex/platform/mutex.h"
#include "tarvex/stream/stream_base.h"

namespace Tarvex::System {

// Closes streams whose operations have run out of time. One timer serves them all and runs on an
// I/O thread, so that time-outs come even when every worker is busy. Lock order: the ticker's, then
// a stream's.
class TimeoutTicker {
public:
   static constexpr std::chrono::seconds kInterval{5};

   explicit TimeoutTicker(std::chrono::milliseconds interval = kInterval) : _interval(interval) {}

   // Takes no reference: a stream unregisters itself with its last one.
   void Register(StreamBase* stream);
   void Unregister(StreamBase* stream);
   // One step of the countdown of every operation in progress.
   void Tick();

private:
   struct Expiry {
      int32_t level;
      std::string text;
   };

   void StartTimer() TARVEX_REQUIRES(_mutex);
   static bool CheckTimeout(StreamBase* stream, StreamBase::OperationRecord& record,
                            const char* direction, Expiry& expiry);

   const std::chrono::milliseconds _interval;
   Platform::Mutex _mutex;
   std::unordered_set<StreamBase*> _streams TARVEX_GUARDED_BY(_mutex);
   // Runs until it finds no stream, so there is never a second one.
   std::optional<boost::asio::steady_timer> _timer TARVEX_GUARDED_BY(_mutex);
};

TimeoutTicker& GetTimeoutTicker();

}  // namespace Tarvex::System
