#pragma once

#include <atomic>

namespace Tarvex::Platform {

// Whether the process is panicking. Its threads then stop waiting for each other: whoever holds a
// lock may never give it back. There is no way back.
extern constinit std::atomic<bool> isPanicking;

inline bool IsPanicking() {
   return isPanicking.load(std::memory_order_relaxed);
}

// Whether a thread that cannot have a lock in a panicking process may try once more. Sleeps for a
// millisecond first. All waits of the process share one small allowance.
bool MayRetryInPanic();

}  // namespace Tarvex::Platform
