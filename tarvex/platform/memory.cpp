#include "tarvex/platform/memory.h"

#include <malloc.h>

#include <atomic>
#include <chrono>

#include "tarvex/platform/mutex.h"

namespace Tarvex::Platform {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kLongRun{100};
constexpr int kPauseAfterLongRun = 100;  // times as long as the run was
constexpr size_t kMaxCheapPieces = 10000;

// While one run goes on, one more caller waits for its turn. What the others have freed by then is
// given back by that one.
constinit std::atomic<bool> nextIsWaiting{false};
constinit Mutex runMutex;
constinit Clock::time_point pauseEnd TARVEX_GUARDED_BY(runMutex);

}  // namespace

void ReturnFreeMemory() {
   if (nextIsWaiting.exchange(true)) {
      return;
   }
   const MutexLock lock(runMutex);
   nextIsWaiting = false;
   const Clock::time_point start = Clock::now();
   if (start < pauseEnd) {
      return;
   }
   malloc_trim(0);
   const Clock::time_point end = Clock::now();
   if (end - start > kLongRun) {
      pauseEnd = end + kPauseAfterLongRun * (end - start);
   }
}

void ReturnFreeMemoryIfCheap() {
   if (mallinfo2().ordblks <= kMaxCheapPieces) {
      ReturnFreeMemory();
   }
}

}  // namespace Tarvex::Platform
