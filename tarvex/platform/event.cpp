/*
 * Lets one thread sleep on a futex word until another sets it. Wait spins briefly, then marks the
 * word kAwaited and sleeps; Set makes a system call only if it finds that mark.
 */
#include "tarvex/platform/event.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <thread>

#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

namespace {

constexpr int64_t kNanosecondsPerSecond = 1'000'000'000;

// A short wait is cheaper to spin through than to sleep through, where another processor can end
// it.
const int kSpins = std::thread::hardware_concurrency() > 1 ? 100 : 0;

// A moment, not a duration, so that sleeping again after an early wake-up does not lengthen the
// wait. At 10.7 s, a timeout of 1.5 s gives 11 s and 1.2 billion ns, carried over to 12.2 s.
timespec TimeAfter(std::chrono::microseconds timeout) {
   using namespace std::chrono;
   timespec time;
   clock_gettime(CLOCK_MONOTONIC, &time);
   time.tv_sec += duration_cast<seconds>(timeout).count();
   time.tv_nsec += nanoseconds(timeout % seconds(1)).count();
   if (time.tv_nsec >= kNanosecondsPerSecond) {
      time.tv_nsec -= kNanosecondsPerSecond;
      ++time.tv_sec;
   }
   return time;
}

long Futex(std::atomic<uint32_t>* word, int operation, uint32_t value, const timespec* deadline) {
   return syscall(SYS_futex, word, operation | FUTEX_PRIVATE_FLAG, value, deadline, nullptr,
                  FUTEX_BITSET_MATCH_ANY);
}

}  // namespace

void Event::Set() {
   if (_state.exchange(kSet, std::memory_order_acq_rel) == kAwaited) {
      // The event may be gone by now. Then this wakes nobody, or somebody who looks and sleeps on.
      Futex(&_state, FUTEX_WAKE, 1, nullptr);
   }
}

bool Event::Wait(std::chrono::microseconds timeout) {
   constexpr std::chrono::microseconds kNone{0};
   if (timeout != kNone) {
      for (int i = 0; i < kSpins && !IsSet(); ++i) {
         SpinPause();
      }
   }
   if (IsSet() || timeout == kNone) {
      return IsSet();
   }
   timespec deadline;
   if (timeout > kNone) {
      deadline = TimeAfter(timeout);
   }
   uint32_t clear = kClear;
   // Only kClear is replaced, so a Set that came first is not lost.
   _state.compare_exchange_strong(clear, kAwaited, std::memory_order_acquire);
   const int error = errno;
   while (!IsSet()) {
      // The kernel sleeps only while the word is still kAwaited, so a Set just before this call is
      // noticed. Other early returns just look again.
      if (Futex(&_state, FUTEX_WAIT_BITSET, kAwaited, timeout > kNone ? &deadline : nullptr) != 0 &&
          errno == ETIMEDOUT) {
         uint32_t awaited = kAwaited;
         // Fails if Set came at the last moment; the result is then true despite the timeout.
         _state.compare_exchange_strong(awaited, kClear, std::memory_order_acquire);
         break;
      }
   }
   errno = error;
   return IsSet();
}

}  // namespace Tarvex::Platform
