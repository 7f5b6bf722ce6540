/*
 * Threads queue for a turn through one atomic pointer, onto which each newcomer pushes its own
 * entry, newest first. The thread that holds the turn reverses that stack into a private list,
 * oldest first, from which Leave passes the turn on. The holder can also Take waiting records and
 * write them, then call Finish, Leave and Wake, so that several records cost one turn.
 */
#include "tarvex/logging/record_queue.h"

#include <utility>

#include "tarvex/platform/thread.h"

namespace Tarvex::Service {

namespace {

// Stands in for "taken, and nobody has come since".
constinit RecordQueue::Entry kTaken;

// Longer than a write into the page cache takes, shorter than a sleep and a wake-up cost.
constexpr int32_t kSpins = 500;

}  // namespace

bool RecordQueue::Entry::FinishAwake(State state) {
   int32_t waiting = kWaiting;
   return _state.compare_exchange_strong(waiting, state, std::memory_order_acq_rel);
}

void RecordQueue::Entry::FinishAsleep(State state) {
   _state.store(state, std::memory_order_release);
   _state.notify_one();
}

RecordQueue::Entry::State RecordQueue::Entry::Wait() {
   for (int32_t i = 0; i < kSpins; ++i) {
      const int32_t state = _state.load(std::memory_order_acquire);
      if (state != kWaiting) {
         return static_cast<State>(state);
      }
      Platform::SpinPause();
   }
   // The state may have changed since the last look: then the exchange fails and puts the new
   // state into the variable. Otherwise kSleeping tells FinishAwake that this thread needs a
   // wake-up call.
   int32_t state = kWaiting;
   if (_state.compare_exchange_strong(state, kSleeping, std::memory_order_acq_rel)) {
      _state.wait(kSleeping, std::memory_order_acquire);
      state = _state.load(std::memory_order_acquire);
   }
   return static_cast<State>(state);
}

bool RecordQueue::TryEnter() {
   Entry* expected = nullptr;
   return _arrivals.compare_exchange_strong(expected, &kTaken, std::memory_order_acquire);
}

bool RecordQueue::Enter(Entry& entry) {
   Entry* newest = nullptr;
   while (true) {
      if (!newest) {
         if (_arrivals.compare_exchange_weak(newest, &kTaken, std::memory_order_acquire)) {
            return true;
         }
         continue;
      }
      // The mark becomes null here, so that the oldest arrival ends the chain that CollectArrivals
      // walks.
      entry._next = newest == &kTaken ? nullptr : newest;
      if (_arrivals.compare_exchange_weak(newest, &entry, std::memory_order_release,
                                          std::memory_order_relaxed)) {
         return entry.Wait() == Entry::kMyTurn;
      }
   }
}

void RecordQueue::CollectArrivals() {
   if (_arrivals.load(std::memory_order_relaxed) == &kTaken) {
      return;
   }
   Entry* const newest = _arrivals.exchange(&kTaken, std::memory_order_acquire);
   Entry* oldest = nullptr;
   // Arrivals C, B, A, newest first, become A, B, C; _last is then C, whose link is null.
   for (Entry* entry = newest; entry;) {
      Entry* const older = entry->_next;
      entry->_next = oldest;
      oldest = entry;
      entry = older;
   }
   (_first ? _last->_next : _first) = oldest;
   _last = newest;
}

void RecordQueue::Leave() {
   if (!_first) {
      Entry* expected = &kTaken;
      if (_arrivals.compare_exchange_strong(expected, nullptr, std::memory_order_release,
                                            std::memory_order_relaxed)) {
         return;
      }
      CollectArrivals();
   }
   Entry* const next = _first;
   // The list moves on before the turn is handed over: after that it belongs to the next thread,
   // whose entry may be gone.
   _first = next->_next;
   if (!next->FinishAwake(Entry::kMyTurn)) {
      next->FinishAsleep(Entry::kMyTurn);
   }
}

void RecordQueue::Reset() {
   _arrivals = nullptr;
   _first = _last = nullptr;
}

void RecordQueue::Take(std::vector<Entry*>& entries, size_t maxSize) {
   CollectArrivals();
   size_t size = 0;
   for (const Entry* entry : entries) {
      size += entry->_record->text.size();
   }
   // An entry without a record ends the batch, so that nobody is overtaken. With a limit of 1000
   // and 700 taken, a record of 300 still fits, one of 301 stays in the list.
   while (_first && _first->_record && entries.size() < entries.capacity()) {
      size += _first->_record->text.size();
      if (size > maxSize) {
         break;
      }
      entries.push_back(_first);
      _first = _first->_next;
   }
}

void RecordQueue::Finish(const std::vector<Entry*>& entries, Entry*& asleep) {
   for (Entry* entry : entries) {
      if (!entry->FinishAwake(Entry::kWritten)) {
         entry->_next = std::exchange(asleep, entry);
      }
   }
}

void RecordQueue::Wake(Entry* asleep) {
   while (asleep) {
      // The link is read first, as the entry may be gone once its thread wakes.
      Entry* const entry = std::exchange(asleep, asleep->_next);
      entry->FinishAsleep(Entry::kWritten);
   }
}

}  // namespace Tarvex::Service
