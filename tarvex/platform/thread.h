#pragma once

#include <cstdint>

#include "tarvex/api.h"

namespace Tarvex::Platform {

// The calling thread's id: unique in the system among living threads, never 0, asked of the system
// once a thread.
TARVEX_API uint32_t ThreadId();

// Gives up the rest of the time slice.
void YieldThread();

// Sleeps at least this long; 0 yields.
void SleepMilliseconds(uint32_t milliseconds);

// Tells the processor that the thread spins on a value which another thread is about to change.
inline void SpinPause() {
#if defined(__x86_64__) || defined(__i386__)
   __builtin_ia32_pause();
#elif defined(__aarch64__)
   asm volatile("yield");
#endif
}

}  // namespace Tarvex::Platform
