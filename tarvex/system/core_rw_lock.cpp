#include "tarvex/system/core_rw_lock.h"

#include <algorithm>
#include <utility>

#include "tarvex/platform/thread.h"

namespace Tarvex::System {

namespace {

// Whoever keeps the lock for longer sleeps, or is on its way.
constexpr int kSpins = 100;

// Sharing pays when there are many reads to a write, since each time a writer has to look at the
// slots of all threads. It begins with that many concurrent reads more than the writes outweigh,
// and has to prove itself again after a thousand writes.
constexpr uint32_t kConcurrentRead = 10;
constexpr uint32_t kWrite = 32 * kConcurrentRead;
constexpr uint32_t kSharedWrite = 1;
constexpr uint32_t kEnoughToShare = 1000;

}  // namespace

void CoreRWLock::SetWriter() {
   _writer.store(&threadRecord, std::memory_order_relaxed);
}

// Called by a thread that reads beside others.
void CoreRWLock::ConsiderSharing() {
   if (_credit.load(std::memory_order_relaxed) < kEnoughToShare) {
      _credit.fetch_add(kConcurrentRead, std::memory_order_relaxed);
      return;
   }
   uint32_t state = _state.load(std::memory_order_relaxed);
   while (!(state & (kQueued | kWriterWaits | kShared)) &&
          !_state.compare_exchange_weak(state, state | kShared, std::memory_order_relaxed)) {
   }
}

void CoreRWLock::Charge(uint32_t price) {
   if (const uint32_t credit = _credit.load(std::memory_order_relaxed)) {
      _credit.store(credit - std::min(credit, price), std::memory_order_relaxed);
   }
}

// For the writer that has closed a shared lock. False when somebody still reads.
bool CoreRWLock::AwaitReadersInSlots() {
   int spins = kSpins;
   ReaderSlots::ForAll(this, [&](const ReaderSlots::Slot& slot) {
      while (slot.load() == Address() && --spins > 0) {
         Platform::SpinPause();
      }
   });
   return spins > 0;
}

// Counts the holds in slots. Needs the guard and kWriterWaits, which keeps sharing from beginning
// anew.
void CoreRWLock::EndSharing() {
   _state.fetch_xor(kShared | kCounting);
   ReaderSlots::ForAll(this, [this](ReaderSlots::Slot& slot) {
      uintptr_t held = Address();
      if (slot.compare_exchange_strong(held, held | ReaderSlots::kCounted)) {
         _state.fetch_add(1, std::memory_order_relaxed);
      }
   });
   // What the readers did whose slots were free again comes before the next writer, too.
   _state.fetch_and(~kCounting, std::memory_order_release);
}

// Returns the word as it is then.
uint32_t CoreRWLock::SpinWhileClosed() const {
   uint32_t state = _state.load(std::memory_order_relaxed);
   for (int i = 0; i < kSpins && (state & (kClosed | kQueued)) == kClosed; ++i) {
      Platform::SpinPause();
      state = _state.load(std::memory_order_relaxed);
   }
   return state;
}

void CoreRWLock::WaitToRead() {
   Waiter self{.writer = false};
   std::unique_lock lock(_guard);
   _state.fetch_sub(1, std::memory_order_relaxed);  // what the attempt has added
   WaitInQueue(&self, lock);
}

void CoreRWLock::WriteLock() {
   uint32_t free = 0;
   if (_state.load(std::memory_order_relaxed) != free ||
       !_state.compare_exchange_strong(free, kWriter, std::memory_order_acquire)) {
      WaitToWrite();
   }
   Charge(_state.load(std::memory_order_relaxed) & kClosed ? kSharedWrite : kWrite);
   SetWriter();
}

void CoreRWLock::WaitToWrite() {
   bool closed = false;
   for (int i = 0; i < kSpins && !closed; ++i) {
      if (TryWrite(0)) {
         return;
      }
      uint32_t shared = kShared;  // and nothing else: nobody waits
      closed = _state.load(std::memory_order_relaxed) == shared &&
               _state.compare_exchange_strong(shared, kWriter | kClosed);
      if (!closed) {
         Platform::SpinPause();
      }
   }
   if (closed && AwaitReadersInSlots()) {
      return;
   }
   Waiter self{.writer = true};
   std::unique_lock lock(_guard);
   if (closed) {
      _state.fetch_sub((kWriter | kClosed) - kShared);  // and waiting ends the sharing
   }
   ++_waitingWriters;
   WaitInQueue(&self, lock);
}

void CoreRWLock::WriteUnlock() {
   _writer.store(nullptr, std::memory_order_relaxed);
   const bool share = _credit.load(std::memory_order_relaxed) > 0;
   uint32_t state = _state.load(std::memory_order_relaxed);
   while (share && (state & (kClosed | kQueued | kWriterWaits)) == kClosed) {
      if (_state.compare_exchange_weak(state, state - (kWriter | kClosed) + kShared,
                                       std::memory_order_release, std::memory_order_relaxed)) {
         return;
      }
   }
   Release(kWriter | (state & kClosed));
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
      SetFlags();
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
   Release((_state.load(std::memory_order_relaxed) & (kWriter | kClosed)) - 1);
}

// Needs the guard; returns without it, and with the lock taken.
void CoreRWLock::WaitInQueue(Waiter* self, std::unique_lock<std::mutex>& lock) {
   Append(self);
   TellNext(lock);
   self->call.Wait();
   if (!self->writer && TryRead()) {
      return;
   }
   lock.lock();
   if (self->writer) {
      _writerIsOnItsWay = false;
   }
   self->passedOver = true;
   Prepend(self);
   TellNext(lock);  // and so itself, when the lock is still free
   self->admission.Wait();
}

// False, with nothing released, when nobody has to be told any more.
bool CoreRWLock::ReleaseToWaiters(uint32_t amount) {
   std::unique_lock lock(_guard);
   if (!_first && !_upgrader) {
      return false;
   }
   _state.fetch_sub(amount, std::memory_order_release);
   TellNext(lock);
   return true;
}

// Tells those whose turn it is, and gives the guard up.
void CoreRWLock::TellNext(std::unique_lock<std::mutex>& lock) {
   Waiter* told = ChooseNext();
   ClearFlags();
   lock.unlock();
   while (told) {
      Waiter* next = told->nextTold;  // the waiter may end once it is told
      (told->passedOver ? told->admission : told->call).Set();
      told = next;
   }
}

// The upgrader, once it reads alone. Otherwise in a fair lock the readers up to the first writer,
// or that writer when it is the first of all; in an unfair one all readers and the first writer. A
// writer only while nobody holds the lock, and one at a time.
CoreRWLock::Waiter* CoreRWLock::ChooseNext() {
   if (_upgrader && TryWrite(1)) {
      return std::exchange(_upgrader, nullptr);
   }
   const bool fair = _closed & kWriterWaits;
   if (fair && (_upgrader || _writerIsOnItsWay)) {
      return nullptr;
   }
   Waiter* told = nullptr;
   bool writerSeen = _writerIsOnItsWay;
   Waiter* next;
   for (Waiter* waiter = _first; waiter; waiter = next) {
      next = waiter->next;
      const bool isTurn = !waiter->writer || !(writerSeen || (fair && told));
      writerSeen |= waiter->writer;
      if (isTurn && CallOrAdmit(waiter)) {
         waiter->nextTold = std::exchange(told, waiter);
      }
      if (fair && writerSeen) {
         break;
      }
   }
   return told;
}

// Takes the waiter out of the queue when it can have the lock. A first time it is only called, and
// others may be faster.
bool CoreRWLock::CallOrAdmit(Waiter* waiter) {
   if (waiter->passedOver) {
      if (!(waiter->writer ? TryWrite(0) : TryRead())) {
         return false;
      }
      _waitingWriters -= waiter->writer ? 1 : 0;
   } else {
      if (_state.load(std::memory_order_relaxed) & (waiter->writer ? kHeld : kWriter)) {
         return false;
      }
      _writerIsOnItsWay |= waiter->writer;
   }
   Remove(waiter);
   return true;
}

void CoreRWLock::Append(Waiter* waiter) {
   waiter->previous = _last;
   (_last ? _last->next : _first) = waiter;
   _last = waiter;
   SetFlags();
}

void CoreRWLock::Prepend(Waiter* waiter) {
   waiter->previous = nullptr;
   waiter->next = _first;
   (_first ? _first->previous : _last) = waiter;
   _first = waiter;
   SetFlags();
}

void CoreRWLock::Remove(Waiter* waiter) {
   (waiter->previous ? waiter->previous->next : _first) = waiter->next;
   (waiter->next ? waiter->next->previous : _last) = waiter->previous;
}

// For a waiter that has come.
void CoreRWLock::SetFlags() {
   const bool writerWaits = _waitingWriters > 0 || _upgrader;
   const uint32_t flags = kQueued | (writerWaits ? kWriterWaits : 0);
   if (_state.fetch_or(flags, std::memory_order_relaxed) & kShared && writerWaits) {
      EndSharing();
   }
}

// For waiters that have gone.
void CoreRWLock::ClearFlags() {
   const uint32_t queued = _first || _upgrader ? kQueued : 0;
   const uint32_t writerWaits = _waitingWriters > 0 || _upgrader ? kWriterWaits : 0;
   _state.fetch_and(~(kQueued | kWriterWaits) | queued | writerWaits, std::memory_order_relaxed);
}

bool CoreRWLock::TryRead() {
   uint32_t state = _state.load(std::memory_order_relaxed);
   while (!(state & kWriter)) {
      if (_state.compare_exchange_weak(state, state + 1, std::memory_order_acquire)) {
         return true;
      }
   }
   return false;
}

// Makes a writer when nobody holds the lock but its own reads.
bool CoreRWLock::TryWrite(uint32_t ownReads) {
   uint32_t state = _state.load(std::memory_order_relaxed);
   while ((state & kHeld) == ownReads) {
      if (_state.compare_exchange_weak(state, state - ownReads + kWriter,
                                       std::memory_order_acquire)) {
         return true;
      }
   }
   return false;
}

}  // namespace Tarvex::System
