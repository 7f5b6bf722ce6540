#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "tarvex/lib/lock/event_wait_queue.h"

// A mutex that knows its owner and counts its acquisitions. Exclusive and recursive locks stand on
// it, and condition variables wait with it.
class MXUserLockCore {
public:
   static constexpr uint32_t kNoOwner = 0xFFFFFFFF;
   static constexpr uint32_t kInfinite = 0xFFFFFFFF;

   void Acquire();
   bool TryAcquire();

   // False, with nothing changed, when the calling thread does not hold the lock.
   bool Release();

   bool IsMine() const;
   int32_t Count() const { return _count.load(std::memory_order_relaxed); }
   const void* OwnerAddress() const { return &_owner; }

   // Gives up all levels of the calling thread's hold, sleeps until woken or for the time, and
   // takes them back. False when the calling thread does not hold the lock.
   bool Wait(Tarvex::System::EventWaitQueue& waiting, uint32_t milliseconds);

private:
   bool AcquireMutex();
   void Own(int32_t count);
   void Disown();

   std::mutex _mutex;
   std::atomic<int32_t> _count{0};  // changed by the owner alone
   std::atomic<uint32_t> _owner{kNoOwner};
};
