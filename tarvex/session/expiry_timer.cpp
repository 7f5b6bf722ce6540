#include "tarvex/session/expiry_timer.h"

#include <algorithm>

#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/system/clock.h"

namespace Tarvex {

void ExpiryTimer::SweepBy(int64_t due, const Sweep& sweep) {
   System::ThreadPool* const pool = System::GetProcessPool();
   if (due < 0 || !pool || (_pending && _due <= due)) {
      return;
   }
   if (_pending) {
      _pending->Cancel();
      _pending.Reset();
   }
   _due = due;
   pool->ScheduleLongTaskAfter(
         [sweep](System::ScheduledItem* item) {
            const Service::OpIdScope nobodys;
            sweep(item);
         },
         std::max<int64_t>(0, due - System::GetMonotonicTime()), _pending);
}

void ExpiryTimer::SweepBegins(System::ScheduledItem* item) {
   // One that was replaced too late to be cancelled leaves its successor alone.
   if (_pending == item) {
      _pending.Reset();
   }
}

}  // namespace Tarvex
