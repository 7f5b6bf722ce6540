#pragma once

#include <atomic>
#include <cstdint>

namespace Tarvex::System {

struct QueueSchedule;
class WorkDispatcher;

// Says of one worker whether its item waits in a call of the library. The worker sets and clears it
// without a lock. The dispatcher looks only when it has work for which there is no place, and then
// gives away the places of those who wait. To be found, a mark stands in the dispatcher's list; it
// stays there until the dispatcher looks.
class alignas(64) WaitMark {
public:
   explicit WaitMark(WorkDispatcher* owner) : dispatcher(owner) {}

   WorkDispatcher* const dispatcher;
   QueueSchedule* schedule = nullptr;  // of the item that the worker runs; null between two
   WaitMark* next = nullptr;           // in the list
   WaitMark* nextFree = nullptr;       // once its worker has gone: it may still stand in the list

   // For the worker.
   bool IsSet() const { return (_state.load(std::memory_order_relaxed) & ~kListed) != 0; }
   // True when the caller has to put the mark into the list.
   bool Set() { return !(_state.fetch_or(kWaits | kListed) & kListed); }
   // True when the place has been given away.
   bool Clear() { return (_state.fetch_and(kListed) & kReplaced) != 0; }

   // For the dispatcher.
   bool Waits() const { return (_state.load() & kWaits) != 0; }
   // It has taken the mark from the list, because the worker did not wait. False when it does
   // again: then the mark has to go back.
   bool Unlist() {
      uint32_t state = kListed;
      return _state.compare_exchange_strong(state, 0);
   }
   // It has taken the mark from the list. True when the worker waits; from now on its place is
   // given away.
   bool Replace() {
      uint32_t state = kListed;
      while (!_state.compare_exchange_weak(state, state & kWaits ? uint32_t{kReplaced} : 0)) {
      }
      return (state & kWaits) != 0;
   }

private:
   enum State : uint32_t { kListed = 1, kWaits = 2, kReplaced = 4 };

   std::atomic<uint32_t> _state{0};
};

}  // namespace Tarvex::System
