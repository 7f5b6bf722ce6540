#pragma once

#include "tarvex/pool/scheduled_item.h"
#include "tarvex/pool/timer_queue.h"

namespace Tarvex::System {

// A call that runs on its queue once a delay has passed. Cancelling and running exclude each other.
class ScheduledTimer : public ObjectImpl, public ScheduledItemMixin {
public:
   // Takes the empty item over. The delay is in microseconds. The callback may run before this
   // returns, so it finds `out` set.
   static void Start(TimerQueue& timers, WorkItem* item,
                     const Functor<void, ScheduledItem*>& callback, int64_t delay,
                     Ref<ScheduledItem>& out);

   // The item runs all the same, without the call: the caller may hold locks, or be held by the
   // callback alone, so the callback is destroyed by a worker.
   bool Cancel() override;

private:
   ScheduledTimer(TimerQueue& timers, WorkItem* item, const Functor<void, ScheduledItem*>& callback)
         : _timers(timers), _delayed(item), _callback(callback) {}

   void Run();

   TimerQueue& _timers;
   DelayedItem _delayed;
   Functor<void, ScheduledItem*> _callback;
   bool _cancelled = false;  // written before the item is posted, read when it runs
};

}  // namespace Tarvex::System
