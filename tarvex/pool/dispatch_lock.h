#pragma once

#include <atomic>
#include <cstdint>

#include "tarvex/platform/thread.h"
#include "tarvex/platform/thread_safety.h"

namespace Tarvex::System {

// The lock of the dispatcher: held for well under a microsecond, so a thread spins before it
// sleeps. Its operations are sequentially consistent: whoever fails to take it may rely on the
// holder to see, after the unlock, everything that was stored before the attempt.
class TARVEX_CAPABILITY("mutex") DispatchLock {
public:
   bool try_lock() TARVEX_TRY_ACQUIRE(true) {
      uint32_t expected = kFree;
      return _state.compare_exchange_strong(expected, kHeld);
   }

   void lock() TARVEX_ACQUIRE() TARVEX_UNCHECKED_LOCKS {
      for (int32_t i = 0; i < kSpins; ++i) {
         if (_state.load(std::memory_order_relaxed) == kFree && try_lock()) {
            return;
         }
         Platform::SpinPause();
      }
      while (_state.exchange(kAwaited) != kFree) {
         _state.wait(kAwaited);
      }
   }

   void unlock() TARVEX_RELEASE() {
      if (_state.exchange(kFree) == kAwaited) {
         _state.notify_one();
      }
   }

private:
   static constexpr int32_t kSpins = 200;
   enum State : uint32_t { kFree = 0, kHeld = 1, kAwaited = 2 };

   std::atomic<uint32_t> _state{kFree};
};

}  // namespace Tarvex::System
