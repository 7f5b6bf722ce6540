#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/functor.h"
#include "tarvex/core/work_queue.h"

namespace Tarvex::System {

struct QueueSchedule;

// One piece of work. It has one holder at a time: its maker, the pool's input, its queue, or the
// worker that runs it. Made and given back through the two functions below, which keep items for
// reuse.
struct WorkItem {
   WorkItem* next = nullptr;           // among the posted or the spare items
   QueueSchedule* schedule = nullptr;  // the queue's
   Ref<WorkQueue> queue;
   Functor<void> callback;
   std::string opId;  // of the thread that made the item
};

// An item of the queue, with the calling thread's operation id.
WorkItem* NewWorkItem(WorkQueue* queue, QueueSchedule* schedule);
// Destroys what the item holds; call it with no lock held.
void FreeWorkItem(WorkItem* item);
// Gives a filled item to the pool.
void PostToItsQueue(WorkItem* item);

}  // namespace Tarvex::System
