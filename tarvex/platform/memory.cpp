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
constexpr int64_t kWorthARun = 32 << 20;
constexpr int64_t kWorthALongRun = 128 << 20;
constexpr size_t kMaxCheapPieces = 10000;

// While one run goes on, one more caller waits for its turn. What the others have freed by then is
// given back by that one.
constinit std::atomic<bool> nextIsWaiting{false};
constinit std::atomic<int64_t> freedSinceRun{0};
constinit Mutex runMutex;
constinit Clock::time_point pauseEnd TARVEX_GUARDED_BY(runMutex);

}  // namespace

void ReturnFreeMemory(int64_t freed) {
   if ((freedSinceRun += freed) < kWorthARun || nextIsWaiting.exchange(true)) {
      return;
   }
   const MutexLock lock(runMutex);
   nextIsWaiting = false;
   const Clock::time_point start = Clock::now();
   if (freedSinceRun < (start < pauseEnd ? kWorthALongRun : kWorthARun)) {
      return;
   }
   freedSinceRun = 0;
   malloc_trim(0);
   const Clock::time_point end = Clock::now();
   if (end - start > kLongRun) {
      pauseEnd = end + kPauseAfterLongRun * (end - start);
   }
}

void LimitFreeMemory() {
   // Unless they are set, both grow with the largest piece that was ever freed, the second to 64
   // MB.
   mallopt(M_MMAP_THRESHOLD, 16 << 20);
   mallopt(M_TRIM_THRESHOLD, 16 << 20);
}

void ReturnFreeMemoryIfCheap() {
   if (mallinfo2().ordblks <= kMaxCheapPieces) {
      ReturnFreeMemory();
   }
}

}  // namespace Tarvex::Platform
