#include "tarvex/lib/lock/lock_core.h"

#include <chrono>

#include "tarvex/lib/lock/lock_header.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/platform/thread.h"

namespace {
constexpr int kSpins = 100;
}

bool MXUserLockCore::IsMine() const {
   // Only this thread can have written its own id, so a stale value still answers rightly.
   return _owner.load(std::memory_order_relaxed) == Tarvex::Platform::ThreadId();
}

void MXUserLockCore::Own(int32_t count) {
   _owner.store(Tarvex::Platform::ThreadId(), std::memory_order_relaxed);
   _count.store(count, std::memory_order_relaxed);
}

void MXUserLockCore::Disown() {
   _owner.store(kNoOwner, std::memory_order_relaxed);
   _count.store(0, std::memory_order_relaxed);
}

bool MXUserLockCore::AcquireMutex() {
   for (int spin = 0; spin < kSpins; ++spin) {
      if (Count() == 0 && _mutex.try_lock()) {
         return true;
      }
      Tarvex::Platform::SpinPause();
   }
   if (!Tarvex::Platform::IsPanicking()) [[likely]] {
      _mutex.lock();
      return true;
   }
   while (!_mutex.try_lock()) {
      if (!Tarvex::Platform::MayRetryInPanic()) {
         return false;
      }
   }
   return true;
}

void MXUserLockCore::Acquire() {
   if (IsMine()) {
      _count.store(Count() + 1, std::memory_order_relaxed);
   } else if (_mutex.try_lock() || AcquireMutex()) {
      Own(1);
   }
}

bool MXUserLockCore::TryAcquire() {
   if (IsMine()) {
      _count.store(Count() + 1, std::memory_order_relaxed);
      return true;
   }
   if (!_mutex.try_lock()) {
      return false;
   }
   Own(1);
   return true;
}

bool MXUserLockCore::Release() {
   if (!IsMine()) {
      return false;
   }
   if (Count() > 1) {
      _count.store(Count() - 1, std::memory_order_relaxed);
   } else {
      Disown();
      _mutex.unlock();
   }
   return true;
}

bool MXUserLockCore::Wait(Tarvex::System::EventWaitQueue& waiting, uint32_t milliseconds) {
   if (!IsMine()) {
      return false;
   }
   const int32_t count = Count();
   waiting.Wait(
         [this] {
            Disown();
            _mutex.unlock();
         },
         std::chrono::milliseconds(milliseconds == kInfinite ? -1 : int64_t{milliseconds}));
   _mutex.lock();
   Own(count);
   return true;
}
