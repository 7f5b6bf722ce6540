#include "tarvex/system/core_rw_lock.h"

#include <utility>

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
   _state.fetch_and(~kShared);
   _concurrentReads.store(0, std::memory_order_relaxed);
   ReaderSlots::ForAll(this, [this](ReaderSlots::Slot& slot) {
      uintptr_t held = Address();
      if (slot.compare_exchange_strong(held, held | ReaderSlots::kCounted)) {
         _state.fetch_add(1, std::memory_order_relaxed);
      }
   });
}

void CoreRWLock::WaitToRead() {
   Waiter self{.writer = false};
   std::unique_lock lock(_guard);
   _state.fetch_sub(1, std::memory_order_relaxed);  // what the attempt has added
   Enqueue(&self);
   Admit(lock);
   self.admitted.Wait();
}

void CoreRWLock::WriteLock() {
   uint32_t free = 0;
   if (!_state.compare_exchange_strong(free, kWriter, std::memory_order_acquire)) {
      Waiter self{.writer = true};
      std::unique_lock lock(_guard);
      Enqueue(&self);
      Admit(lock);
      self.admitted.Wait();
   }
   SetWriter();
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
      Admit(lock);
      self.admitted.Wait();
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
   Admit(lock);
   return true;
}

void CoreRWLock::Enqueue(Waiter* waiter) {
   (_first ? _last->next : _first) = waiter;
   _last = waiter;
   CloseToOthers();
}

// Lets in all those that may enter now, and gives the guard up.
void CoreRWLock::Admit(std::unique_lock<std::mutex>& lock) {
   Waiter* admitted = TakeAdmitted();
   lock.unlock();
   while (admitted) {
      Waiter* next = admitted->next;  // the waiter ends once it is told
      admitted->admitted.Set();
      admitted = next;
   }
}

// Gives the lock to those that may enter now and takes them out of the queue. While kQueued is set,
// nobody but this makes a writer.
CoreRWLock::Waiter* CoreRWLock::TakeAdmitted() {
   Waiter* admitted = nullptr;
   if (_upgrader && TryMakeWriter(1)) {
      admitted = std::exchange(_upgrader, nullptr);
   } else if (_first && _first->writer && TryMakeWriter(0)) {
      admitted = std::exchange(_first, _first->next);
      admitted->next = nullptr;
   } else if (!(_state.load(std::memory_order_relaxed) & kWriter)) {
      const bool fair = _closed & kQueued;
      Waiter** link = &_first;
      Waiter* last = nullptr;
      while (Waiter* waiter = *link) {
         if (fair && (waiter->writer || _upgrader)) {
            break;
         }
         if (waiter->writer) {
            last = waiter;
            link = &waiter->next;
         } else {
            *link = waiter->next;
            waiter->next = admitted;
            admitted = waiter;
            _state.fetch_add(1, std::memory_order_acquire);
         }
      }
      if (!*link) {
         _last = last;
      }
   }
   if (!_first && !_upgrader) {
      _state.fetch_and(~kQueued, std::memory_order_relaxed);
   }
   return admitted;
}

// Gives the lock to a writer when nobody holds it; to an upgrader when it is the only reader left.
bool CoreRWLock::TryMakeWriter(uint32_t ownReads) {
   uint32_t expected = kQueued | ownReads;
   return _state.compare_exchange_strong(expected, kQueued | kWriter, std::memory_order_acquire);
}

}  // namespace Tarvex::System
