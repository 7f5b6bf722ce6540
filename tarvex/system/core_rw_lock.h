#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "tarvex/platform/event.h"
#include "tarvex/system/reader_slots.h"
#include "tarvex/system/thread_record.h"

namespace Tarvex::System {

// A reader-writer lock that does not know its readers; it knows the writer. While nobody waits,
// every operation is one atomic step on one word. Those that must wait queue under a mutex, and
// whoever makes the lock available calls the next of them.
//
// The lock stays free until the one that was called has woken up, and a running writer may take it
// meanwhile: were it handed to a sleeping thread, everybody else would soon sleep, too, and the
// lock would work at the pace of the scheduler. One that comes too late is handed the lock next
// time.
//
// Fair: readers that come while a writer waits queue behind it. Unfair: readers enter whenever no
// writer holds the lock. An upgrading reader goes before all writers in either.
//
// A lock that several threads read at once becomes shared: its readers then note their holds in
// slots of their own and leave the word alone. A writer closes the lock and looks through the
// slots; it shares the lock again when it is done. When somebody reads on for longer than it can
// spin, it ends the sharing and counts the readers in.
//
// Read holds don't nest here, and a thread that holds the lock may ask only for an upgrade.
class CoreRWLock {
public:
   explicit CoreRWLock(bool fair) : _closed(fair ? kWriter | kWriterWaits : kWriter) {}
   CoreRWLock(const CoreRWLock&) = delete;
   CoreRWLock& operator=(const CoreRWLock&) = delete;

   // With the calling thread's slots, returns the one that has the hold, to be given back with it;
   // null when the word counts it.
   ReaderSlots::Slot* ReadLock(const ReaderSlots* slots = nullptr) {
      uint32_t state = _state.load(std::memory_order_relaxed);
      if (state & kClosed) [[unlikely]] {
         state = SpinWhileClosed();
      }
      if (slots && state & kShared) {
         ReaderSlots::Slot* slot = slots->For(this);
         uintptr_t empty = 0;
         if (slot->compare_exchange_strong(empty, Address())) [[likely]] {
            // A writer clears the flag first and then looks at the slots: one of the two sees the
            // other.
            if (_state.load() & kShared) [[likely]] {
               return slot;
            }
            if (slot->exchange(0) != Address()) {
               return nullptr;  // it has counted the hold
            }
            SpinWhileClosed();
         }
      }
      const uint32_t before = _state.fetch_add(1, std::memory_order_acquire);
      if (before & _closed) [[unlikely]] {
         WaitToRead();
      } else if (slots && before & kReaders) {
         ConsiderSharing();
      }
      return nullptr;
   }

   void ReadUnlock(ReaderSlots::Slot* slot = nullptr) {
      if (!slot || slot->exchange(0) != Address()) {
         Release(1);
      }
   }

   void WriteLock();
   void WriteUnlock();
   // False when another thread is upgrading; the caller then keeps its read hold.
   bool Upgrade(ReaderSlots::Slot* slot = nullptr);
   void Downgrade();
   // Whether the calling thread holds the lock for writing.
   bool IsWriter() const {
      return _state.load(std::memory_order_relaxed) & kWriter &&
             _writer.load(std::memory_order_relaxed) == &threadRecord;
   }

private:
   // The word: the number of read holds that it counts, and six flags.
   static constexpr uint32_t kWriter = 1u << 31;
   static constexpr uint32_t kQueued = 1u << 30;       // somebody has to be told of a release
   static constexpr uint32_t kWriterWaits = 1u << 29;  // in the queue, or called and on its way
   static constexpr uint32_t kShared = 1u << 28;    // more holds are in slots; never with kWriter
   static constexpr uint32_t kCounting = 1u << 27;  // the holds in slots are being counted
   static constexpr uint32_t kClosed = 1u << 26;    // with kWriter: shared again after the write
   static constexpr uint32_t kReaders = kClosed - 1;
   static constexpr uint32_t kHeld = kWriter | kShared | kCounting | kReaders;

   // Lives on the waiting thread's stack.
   struct Waiter {
      const bool writer;
      bool passedOver = false;  // was called and came too late: it is handed the lock next time
      Waiter* previous = nullptr;
      Waiter* next = nullptr;
      Waiter* nextTold = nullptr;
      Platform::Event call{};
      Platform::Event admission{};
   };

   // Takes `amount` from the word. With waiters this happens under the guard, and the next holders
   // are told after it. Whoever has the lock next may destroy it, so nothing else touches it then.
   void Release(uint32_t amount) {
      uint32_t state = _state.load(std::memory_order_relaxed);
      while (true) {
         if (state & kQueued) {
            if (ReleaseToWaiters(amount)) {
               return;
            }
            state = _state.load(std::memory_order_relaxed);
         } else if (_state.compare_exchange_weak(state, state - amount, std::memory_order_release,
                                                 std::memory_order_relaxed)) {
            return;
         }
      }
   }

   uintptr_t Address() const { return reinterpret_cast<uintptr_t>(this); }
   void ConsiderSharing();
   void Charge(uint32_t price);
   bool AwaitReadersInSlots();
   void EndSharing();
   uint32_t SpinWhileClosed() const;
   void WaitToRead();
   void WaitToWrite();
   void WaitInQueue(Waiter* self, std::unique_lock<std::mutex>& lock);
   bool ReleaseToWaiters(uint32_t amount);
   void TellNext(std::unique_lock<std::mutex>& lock);
   Waiter* ChooseNext();
   bool CallOrAdmit(Waiter* waiter);
   void Append(Waiter* waiter);
   void Prepend(Waiter* waiter);
   void Remove(Waiter* waiter);
   void SetFlags();
   void ClearFlags();
   bool TryRead();
   bool TryWrite(uint32_t ownReads);
   void SetWriter();

   const uint32_t _closed;  // the flags that keep new readers out
   std::atomic<uint32_t> _state{0};
   std::atomic<uint32_t> _credit{0};           // what speaks for sharing
   std::atomic<const void*> _writer{nullptr};  // identifies the writing thread

   std::mutex _guard;  // of what follows
   Waiter* _first = nullptr;
   Waiter* _last = nullptr;
   Waiter* _upgrader = nullptr;
   uint32_t _waitingWriters = 0;
   bool _writerIsOnItsWay = false;  // was called, and stands in the queue no more
};

}  // namespace Tarvex::System
