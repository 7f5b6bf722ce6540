#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

// The items of one queue that wait, in the order in which they were posted. Any thread adds,
// without a lock; everything else needs the scheduler's. What an item costs does not depend on how
// many wait.
//
// The scheduler watches the list for as long as it will look at it again by itself. When it has
// stopped, the next thread that adds an item learns so, and has to bring the queue to its notice.
class WaitingItems {
public:
   // True when the caller has to tell the scheduler. The item may have run when this returns.
   bool Add(WorkItem* item) {
      item->next.store(nullptr, std::memory_order_relaxed);
      // Between these two steps the list seems to end at the previous item. Whoever takes items may
      // stop watching there, so whether it is watched is asked last.
      WorkItem* const previous = _last.exchange(item, std::memory_order_acq_rel);
      (previous ? previous->next : _first).store(item, std::memory_order_release);
      return !(_posted.fetch_add(kOne, std::memory_order_acq_rel) & kWatched) && BeginWatch();
   }

   // Null when there is none, or when it is still being added.
   WorkItem* TakeFirst() {
      WorkItem* const item = _first.load(std::memory_order_acquire);
      WorkItem* next = item ? item->next.load(std::memory_order_acquire) : nullptr;
      _hasMore = next != nullptr;
      if (!next) {
         if (!item || !TakeLast(item)) {
            return nullptr;
         }
      } else {
         _first.store(next, std::memory_order_relaxed);
         // It is still in the cache of whoever posted it.
         __builtin_prefetch(next);
         __builtin_prefetch(reinterpret_cast<const char*>(next) + 64);
      }
      ++_taken;
      return item;
   }

   // Whether there is an item to take. If not, the list is no longer watched.
   bool Watch() {
      if (_hasMore || CanTake()) {
         return true;
      }
      _posted.fetch_and(~kWatched, std::memory_order_acq_rel);
      return CanTake() && BeginWatch();
   }

   // Whether the item taken last seemed to be the last.
   bool IsEmpty() const { return !_hasMore; }

   // Without those that are just being added.
   int32_t GetSize() const {
      const uint64_t posted = _posted.load(std::memory_order_relaxed) / kOne;
      return std::max(static_cast<int32_t>(posted - _taken), 0);
   }

private:
   static constexpr uint64_t kWatched = 1;
   static constexpr uint64_t kOne = 2;

   // False when another thread was first, which then tells the scheduler.
   bool BeginWatch() { return !(_posted.fetch_or(kWatched, std::memory_order_acq_rel) & kWatched); }

   bool CanTake() const {
      const WorkItem* const item = _first.load(std::memory_order_acquire);
      return item && (item->next.load(std::memory_order_acquire) ||
                      _last.load(std::memory_order_acquire) == item);
   }

   // The item seems to be the last. False when another is being added behind it.
   bool TakeLast(WorkItem* item) {
      _first.store(nullptr, std::memory_order_relaxed);
      WorkItem* last = item;
      if (_last.compare_exchange_strong(last, nullptr, std::memory_order_acq_rel)) {
         return true;
      }
      _first.store(item, std::memory_order_relaxed);
      return false;
   }

   // What posting threads write.
   alignas(64) std::atomic<WorkItem*> _last{nullptr};
   std::atomic<uint64_t> _posted{0};  // kOne for each item ever added, and kWatched

   // What they write only when the list was empty.
   alignas(64) std::atomic<WorkItem*> _first{nullptr};
   uint64_t _taken = 0;
   bool _hasMore = false;  // behind the item taken last
};

}  // namespace Tarvex::System
