#pragma once

#include <atomic>
#include <cstdint>

#include "tarvex/core/stream.h"
#include "tarvex/core/work_queue.h"
#include "tarvex/platform/deadline.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::System {

// The end of a connection whose peer may still be sending: closes it so that the peer gets all that
// was written. Closing at once would reset the connection, and the reset would take away what the
// peer has not read yet. No write may be pending.
class FinalClose : public ObjectImpl {
public:
   static constexpr uint64_t kUnlimited = UINT64_MAX;

   // Reads away at most `mostInput` bytes. Holds `slot`, the connection's place among those that
   // are counted: a peer that has one gets less time, since others may wait for it.
   FinalClose(Stream* stream, uint64_t mostInput, Object* slot = nullptr)
         : _stream(stream), _slot(slot), _budget(mostInput) {}

   // Ends the sending side and gives the peer 5 seconds, or without a slot 30 while it goes on
   // sending. False when the stream cannot do that; it is closed then.
   bool Begin();
   // Reads until the peer has closed too, or has sent too much. From then on nobody else may read.
   void ReadAway();

private:
   using Clock = Platform::Deadline::Clock;

   // Closes the stream when the time is up.
   void LimitTime();
   void Finish();

   const Ref<Stream> _stream;
   const Ref<Object> _slot;
   uint64_t _budget;
   Platform::Deadline _end;
   std::atomic<Clock::time_point> _lastInput{Clock::time_point()};
   Platform::Mutex _mutex;
   bool _isFinished TARVEX_GUARDED_BY(_mutex) = false;
   Ref<ScheduledItem> _limit TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::System
