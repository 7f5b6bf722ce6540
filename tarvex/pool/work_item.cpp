#include "tarvex/pool/work_item.h"

#include <atomic>

namespace Tarvex::System {

namespace {

// Items go from the threads that post to those that work, so what one side frees the other needs:
// they travel back in whole batches, and a thread takes or leaves one with a single exchange.
constexpr int32_t kBatch = 64;

struct Batch {
   WorkItem* items = nullptr;
   int32_t count = 0;
   bool closed = false;  // the thread ends: nothing is kept any more
};

void DeleteAll(WorkItem* items) {
   while (items) {
      delete std::exchange(items, items->next.load(std::memory_order_relaxed));
   }
}

// A few places for full batches. What finds no place is freed.
std::atomic<WorkItem*> shelf[16];

// A thread may still post while its values are being released, so the batch outlives its owner,
// which only empties it.
thread_local constinit Batch spare;

struct SpareOwner {
   ~SpareOwner() {
      DeleteAll(std::exchange(spare.items, nullptr));
      spare.count = 0;
      spare.closed = true;
   }
   void Touch() {}
};
thread_local SpareOwner spareOwner;

WorkItem* TakeShelved() {
   for (auto& place : shelf) {
      if (place.load(std::memory_order_relaxed)) {
         if (WorkItem* items = place.exchange(nullptr)) {
            return items;
         }
      }
   }
   return nullptr;
}

void Shelve(WorkItem* items) {
   for (auto& place : shelf) {
      WorkItem* expected = nullptr;
      if (!place.load(std::memory_order_relaxed) &&
          place.compare_exchange_strong(expected, items)) {
         return;
      }
   }
   DeleteAll(items);
}

}  // namespace

WorkItem* NewWorkItem(WorkQueue* queue, QueueSchedule* schedule) {
   Service::OpId opId = Service::GetOpId();  // may fail, so first
   if (!spare.items && !spare.closed) {
      spareOwner.Touch();
      spare.items = TakeShelved();
      spare.count = spare.items ? kBatch : 0;
   }
   WorkItem* item = spare.items;
   if (item) {
      spare.items = item->next.load(std::memory_order_relaxed);
      --spare.count;
   } else {
      item = new WorkItem;
   }
   item->queue = Ref<WorkQueue>(queue);
   item->schedule = schedule;
   item->opId = std::move(opId);
   return item;
}

void FreeWorkItem(WorkItem* item) {
   item->callback = nullptr;
   item->queue.Reset();
   item->opId.text.clear();
   if (spare.closed) {
      delete item;
      return;
   }
   spareOwner.Touch();
   if (spare.count == kBatch) {
      Shelve(std::exchange(spare.items, nullptr));
      spare.count = 0;
   }
   item->next.store(std::exchange(spare.items, item), std::memory_order_relaxed);
   ++spare.count;
}

void PostToItsQueue(WorkItem* item) {
   const Ref<WorkQueue> queue = item->queue;  // the item may run and be gone at once
   queue->PostItem(item);
}

}  // namespace Tarvex::System
