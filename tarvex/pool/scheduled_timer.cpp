/*
 * Runs a callback on a work queue after a delay unless it is cancelled first. Start ties timer and
 * item together, and whoever takes the item out of the timer queue decides whether Run still makes
 * the call.
 */
#include "tarvex/pool/scheduled_timer.h"

#include <utility>

#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

void ScheduledTimer::Start(TimerQueue& timers, WorkItem* item,
                           const Functor<void, ScheduledItem*>& callback, int64_t delay,
                           Ref<ScheduledItem>& out) {
   const Ref<ScheduledTimer> timer(new ScheduledTimer(timers, item, callback));
   // The item's callback holds a reference, so the timer outlives a caller that drops `out`.
   item->callback = [timer] { timer->Run(); };
   out = timer;
   timers.Add(timer->_delayed, delay);
}

void ScheduledTimer::Run() {
   // Taken out, since whoever keeps the timer need not keep what the callback holds.
   const auto callback = std::exchange(_callback, nullptr);
   if (!_cancelled) {
      callback(this);
   }
}

bool ScheduledTimer::Cancel() {
   WorkItem* item = _timers.Remove(_delayed);
   if (!item) {
      return false;
   }
   _cancelled = true;
   PostToItsQueue(item);
   return true;
}

}  // namespace Tarvex::System
