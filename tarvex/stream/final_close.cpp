#include "tarvex/stream/final_close.h"

#include "tarvex/core/thread_pool.h"
#include "tarvex/stream/stream_control.h"

namespace Tarvex::System {

namespace {

constexpr int64_t kLongest = 5'000'000;

}  // namespace

bool FinalClose::Begin() {
   if (!EndSending(_stream.Get())) {
      _stream->Close();
      return false;
   }
   GetThreadPoolOrApps()->ScheduleIoAfter([stream = _stream](ScheduledItem*) { stream->Close(); },
                                          kLongest, _limit);
   return true;
}

void FinalClose::Finish() {
   _limit->Cancel();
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
      if (static_cast<uint64_t>(count) >= _budget) {
         return;  // until the limit, a peer that cannot go on sending may find the answer
      }
      if (count == 0) {
         break;
      }
      _budget -= static_cast<uint64_t>(count);
   }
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
