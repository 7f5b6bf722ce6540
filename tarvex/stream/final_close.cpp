/*
 * Ends a connection in order: sending is shut down, then what the peer still sends is read and
 * thrown away until it closes, exceeds the budget or runs out of time. Begin comes first and
 * starts the timer chain in LimitTime; ReadAway then moves _lastInput, which LimitTime consults
 * each time it wakes. Finish stops that chain and closes the stream.
 */
#include "tarvex/stream/final_close.h"

#include <algorithm>
#include <chrono>

#include "tarvex/core/process_pool.h"
#include "tarvex/stream/stream_control.h"

namespace Tarvex::System {

using Platform::Deadline;
using Platform::MutexLock;
using std::chrono::seconds;

namespace {

constexpr seconds kLongest{30};
constexpr seconds kLongestSilence{5};

}  // namespace

bool FinalClose::Begin() {
   if (!EndSending(_stream.Get())) {
      _stream->Close();
      return false;
   }
   _end = Deadline(_slot ? kLongestSilence : kLongest);
   _lastInput = Clock::now();
   LimitTime();
   return true;
}

void FinalClose::LimitTime() {
   // The earlier of two limits: without a slot, input at second 10 gives time until 15, but input
   // at second 28 until 30 and not 33.
   const auto end = std::min(_lastInput.load() + kLongestSilence, _end.GetEnd());
   const auto left = std::chrono::ceil<std::chrono::microseconds>(end - Clock::now());
   if (left.count() <= 0) {
      _stream->Close();
      return;
   }
   const MutexLock lock(_mutex);
   // Checked under the mutex under which Finish sets it, so no timer is scheduled once Finish has
   // cancelled the last.
   if (!_isFinished) {
      GetProcessPool()->ScheduleIoAfter(
            [self = Ref<FinalClose>(this)](ScheduledItem*) { self->LimitTime(); }, left.count(),
            _limit);
   }
}

void FinalClose::Finish() {
   {
      const MutexLock lock(_mutex);
      _isFinished = true;
      _limit->Cancel();
   }
   _stream->Close();
}

void FinalClose::ReadAway() {
   constexpr int32_t kScratchSize = 16'384;
   constexpr int kMostReads = 16;  // then others have their turn
   char scratch[kScratchSize];
   for (int reads = 0; reads < kMostReads; ++reads) {
      const int32_t count = TryRead(_stream.Get(), scratch, kScratchSize);
      if (count < 0) {
         Finish();
         return;
      }
      // With 100 left, a read of 60 leaves 40, and a following one of 50 stops here.
      if (static_cast<uint64_t>(count) >= _budget) {
         return;  // until the limit, a peer that cannot go on sending may find the answer
      }
      if (count == 0) {
         break;
      }
      _budget -= static_cast<uint64_t>(count);
      _lastInput = Clock::now();
   }
   // A read of 0 bytes waits for input without taking it; the reference keeps this object alive
   // meanwhile.
   _stream->AsyncRead(nullptr, 0,
                      [self = Ref<FinalClose>(this)](Stream*, Exception* exception, int32_t) {
                         if (exception) {
                            self->Finish();
                         } else {
                            self->ReadAway();
                         }
                      });
}

}  // namespace Tarvex::System
