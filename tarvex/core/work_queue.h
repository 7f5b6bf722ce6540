#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/functor.h"
#include "tarvex/core/object.h"
#include "tarvex/core/stats.h"

namespace Tarvex::System {

struct WorkItem;

// A delayed call or a watched handle. Releasing it does not cancel it.
class TARVEX_API ScheduledItem : public virtual Object {
public:
   // True when the call was still to come; then it does not run.
   virtual bool Cancel() = 0;
   // An object that lives as long as the item. No reference is added.
   virtual Object* GetRef() = 0;
   // The call may run before this does.
   virtual void SetRef(Object* object) = 0;
};

// A named stream of work with a priority. Any thread may post. An item runs once, on a pool thread,
// with the "opId" log context of the thread that posted it. A serial queue runs its items one at a
// time, in order. Nothing else limits how many items of one queue run at the same time.
//
// An exception that leaves an item ends the process with a core dump, unless the setting
// "tarvex/threadPool/catchWorkItemExceptions" has it logged. Nearly all callbacks of the library
// are such items.
class TARVEX_API WorkQueue : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   virtual std::string GetName() = 0;
   // Takes the item over and clears the caller's pointer.
   virtual void PostItem(WorkItem*& item) = 0;
   // An empty callback throws InvalidArgumentException, here and below.
   virtual void Post(const Functor<void>& callback) = 0;
   // Runs the callback here once the delay (microseconds, not negative) has passed.
   virtual void ScheduleAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                              Ref<ScheduledItem>& out) = 0;
   // Where completions of operations started from this queue run; the queue itself if it has none.
   virtual void GetCompletionQueue(Ref<WorkQueue>& out) = 0;
   // An item of this queue to fill and post later.
   virtual void CreateItem(WorkItem*& out) = 0;
};

struct WorkQueueSpec {
   std::string name;
   // 0 (most urgent) to 25. Use few: each one that has ever had a queue keeps a worker from all
   // that is less urgent.
   int32_t priority = 16;
   std::string completionQueue;  // a name; empty: by priority; the queue's own: none
   // At least 1. Of the queues with one priority, the next to be served is that whose running items
   // weigh least together: with 2, a queue gets half as many workers as one beside it with 1.
   int32_t itemWeight = 1;
};

}  // namespace Tarvex::System
