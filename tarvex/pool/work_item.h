#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/unique_function.h"
#include "tarvex/core/work_queue.h"

namespace Tarvex::System {

struct QueueSchedule;

// One piece of work. It has one holder at a time: its maker, the pool's input, its queue, or the
// worker that runs it. Made and given back through the two functions below, which keep items for
// reuse.
struct WorkItem {
   std::atomic<WorkItem*> next{nullptr};  // among the waiting or the spare items
   QueueSchedule* schedule = nullptr;     // the queue's
   Ref<WorkQueue> queue;
   UniqueFunction<void()> callback;
   Service::OpId opId;  // of the thread that made the item
};

// An item of the queue, with the calling thread's operation id.
WorkItem* NewWorkItem(WorkQueue* queue, QueueSchedule* schedule);
// Destroys what the item holds; call it with no lock held.
void FreeWorkItem(WorkItem* item);
// Gives a filled item to the pool.
void PostToItsQueue(WorkItem* item);

// An item made when an operation starts, for the time when it has ended. Frees it if that never
// comes.
class PreparedItem {
public:
   explicit PreparedItem(WorkQueue* queue) { queue->CreateItem(_item); }
   PreparedItem(PreparedItem&& other) noexcept : _item(std::exchange(other._item, nullptr)) {}
   PreparedItem& operator=(PreparedItem&&) = delete;
   ~PreparedItem() {
      if (_item) {
         FreeWorkItem(_item);
      }
   }

   void Fill(UniqueFunction<void()> callback) { _item->callback = std::move(callback); }
   // Once. The callback may have run when this returns.
   void Post() { PostToItsQueue(std::exchange(_item, nullptr)); }

private:
   WorkItem* _item = nullptr;
};

}  // namespace Tarvex::System
