#pragma once

#include <cstdint>

#include "tarvex/core/work_queue.h"

namespace Tarvex {

// Has an object's sweep run on the thread pool when the first thing in it is due. The object's lock
// guards the timer.
class ExpiryTimer {
public:
   using Sweep = Functor<void, System::ScheduledItem*>;

   // Sees to a sweep at `due` (monotonic microseconds, negative for never) or before. The sweep
   // must keep its object alive. While the process has no thread pool, nothing is scheduled.
   void SweepBy(int64_t due, const Sweep& sweep);
   // Every sweep says first that it has begun.
   void SweepBegins(System::ScheduledItem* item);

private:
   Ref<System::ScheduledItem> _pending;
   int64_t _due = 0;
};

}  // namespace Tarvex
