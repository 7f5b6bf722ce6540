#include "tarvex/system/core_rw_lock.h"

#include <utility>

#include "tarvex/platform/thread.h"
#include "tarvex/system/thread_record.h"

namespace Tarvex::System {

bool CoreRWLock::IsWriter() const {
   return _writer.load(std::memory_order_relaxed) == &threadRecord;
}

void CoreRWLock::SetWriter() {
   _writer.store(&threadRecord, std::memory_order_relaxed);
}

// Called by a thread that reads beside others. Sharing pays when there are many reads to a write,
// since each time a writer has to look at the slots of all threads.
void CoreRWLock::ConsiderSharing() {
   constexpr uint32_t kEnough = 100;
   if (_concurrentReads.fetch_add(1, std::memory_order_relaxed) < kEnough) {
      return;
   }
   uint32_t state = _state.load(std::memory_order_relaxed);
   while (!(state & (kQueued | kShared)) &&
          !_state.compare_exchange_weak(state, state | kShared, std::memory_order_relaxed)) {
   }
}

// Announces a waiter and, for a shared lock, counts the holds in slots. From here on all that
// matters happens under the guard, until nobody waits any more.
void CoreRWLock::CloseToOthers() {
   if (!(_state.fetch_or(kQueued, std::memory_order_relaxed) & kShared)) {
      return;
   }
   _state.fetch_xor(kShared | kCounting);
   _concurrentReads.store(0, std::memory_order_relaxed);
   ReaderSlots::ForAll(this, [this](ReaderSlots::Slot& slot) {
      uintptr_t held = Address();
      if (slot.compare_exchange_strong(held, held | ReaderSlots::kCounted)) {
         _state.fetch_add(1, std::memory_order_relaxed);
      }
   });
   // What the readers did whose slots were free again comes before the next writer, too.
   _state.fetch_and(~kCounting, std::memory_order_release);
}

void CoreRWLock::WaitToRead() {
   Waiter self{.writer = false};
   std::unique_lock lock(_guard);
   _state.fetch_sub(1, std::memory_order_relaxed);  // what the attempt has added
   WaitInQueue(&self, lock);
}

void CoreRWLock::WriteLock() {
   uint32_t free = 0;
   if (!_state.compare_exchange_strong(free, kWriter, std::memory_order_acquire)) {
      WaitToWrite();
   }
   SetWriter();
}

void CoreRWLock::WaitToWrite() {
   // Whoever waits by now sleeps, or is on its way.
   constexpr int kSpins = 100;
   for (int i = 0; i < kSpins; ++i) {
      uint32_t state = _state.load(std::memory_order_relaxed);
      if (!(state & ~kQueued) &&
          _state.compare_exchange_weak(state, state | kWriter, std::memory_order_acquire)) {
         return;
      }
      Platform::SpinPause();
   }
   Waiter self{.writer = true};
   std::unique_lock lock(_guard);
   WaitInQueue(&self, lock);
}

void CoreRWLock::WriteUnlock() {
   _writer.store(nullptr, std::memory_order_relaxed);
   Release(kWriter);
}

bool CoreRWLock::Upgrade(ReaderSlots::Slot* slot) {
   uint32_t alone = 1;
   if (!_state.compare_exchange_strong(alone, kWriter, std::memory_order_acquire)) {
      Waiter self{.writer = true};
      std::unique_lock lock(_guard);
      if (_upgrader) {
         return false;
      }
      _upgrader = &self;
      CloseToOthers();
      TellNext(lock);
      self.call.Wait();
   }
   if (slot) {
      slot->store(0);  // the word has counted the hold, or there would be no writer
   }
   SetWriter();
   return true;
}

void CoreRWLock::Downgrade() {
   _writer.store(nullptr, std::memory_order_relaxed);
   Release(kWriter - 1);
}

// False, with nothing released, when nobody waits any more.
bool CoreRWLock::ReleaseToWaiters(uint32_t amount) {
   std::unique_lock lock(_guard);
   if (!_first && !_upgrader) {
      return false;
   }
   _state.fetch_sub(amount, std::memory_order_release);
   TellNext(lock);
   return true;
}

// Needs the guard; returns without it, and with the lock taken.
void CoreRWLock::WaitInQueue(Waiter* self, std::unique_lock<std::mutex>& lock) {
   self->previous = _last;
   (_last ? _last->next : _first) = self;
   _last = self;
   CloseToOthers();
   TellNext(lock);
   self->call.Wait();
   lock.lock();
   const bool entered = TryEnter(self);
   if (entered) {
      Remove(self);
   }
   self->passedOver = !entered;
   lock.unlock();
   if (!entered) {
      self->admission.Wait();
   }
}

void CoreRWLock::Remove(Waiter* waiter) {
   (waiter->previous ? waiter->previous->next : _first) = waiter->next;
   (waiter->next ? waiter->next->previous : _last) = waiter->previous;
   OpenIfNobodyWaits();
}

void CoreRWLock::OpenIfNobodyWaits() {
   if (!_first && !_upgrader) {
      _state.fetch_and(~kQueued, std::memory_order_relaxed);
   }
}

// Tells those whose turn it is, and gives the guard up.
void CoreRWLock::TellNext(std::unique_lock<std::mutex>& lock) {
   Waiter* told = ChooseNext();
   lock.unlock();
   while (told) {
      Waiter* next = told->nextTold;  // the waiter may end once it is told
      (told->passedOver ? told->admission : told->call).Set();
      told = next;
   }
}

// The upgrader, once it reads alone. Otherwise in a fair lock the readers up to the first writer,
// or that writer when it is the first of all; in an unfair one all readers and the first writer. A
// writer only while nobody holds the lock.
CoreRWLock::Waiter* CoreRWLock::ChooseNext() {
   Waiter* told = nullptr;
   if (_upgrader && TryMakeWriter(1)) {
      told = std::exchange(_upgrader, nullptr);
      OpenIfNobodyWaits();
      return told;
   }
   const bool fair = _closed & kQueued;
   if (fair && _upgrader) {
      return nullptr;
   }
   bool writerSeen = false;
   Waiter* next;
   for (Waiter* waiter = _first; waiter; waiter = next) {
      next = waiter->next;
      const uint32_t state = _state.load(std::memory_order_relaxed);
      if (state & kWriter || (fair && writerSeen)) {
         break;
      }
      const bool isTurn =
            !waiter->writer || (state == kQueued && !writerSeen && (!fair || waiter == _first));
      writerSeen |= waiter->writer;
      if (isTurn && CallOrAdmit(waiter)) {
         waiter->nextTold = std::exchange(told, waiter);
      }
   }
   return told;
}

// False when the waiter need not be told: it is on its way, or somebody was faster again.
bool CoreRWLock::CallOrAdmit(Waiter* waiter) {
   if (!waiter->called) {
      waiter->called = true;
      return true;
   }
   if (!waiter->passedOver || !TryEnter(waiter)) {
      return false;
   }
   Remove(waiter);
   return true;
}

bool CoreRWLock::TryEnter(const Waiter* waiter) {
   if (waiter->writer) {
      return TryMakeWriter(0);
   }
   uint32_t state = _state.load(std::memory_order_relaxed);
   while (!(state & kWriter)) {
      if (_state.compare_exchange_weak(state, state + 1, std::memory_order_acquire)) {
         return true;
      }
   }
   return false;
}

// Gives the lock to a writer when nobody holds it; to an upgrader when it is the only reader left.
bool CoreRWLock::TryMakeWriter(uint32_t ownReads) {
   uint32_t expected = kQueued | ownReads;
   return _state.compare_exchange_strong(expected, kQueued | kWriter, std::memory_order_acquire);
}

}  // namespace Tarvex::System
