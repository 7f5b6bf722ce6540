/*
 * Holds the panic flag and one allowance of about 100 retries for the whole process, which nothing
 * refills.
 */
#include "tarvex/platform/panic_state.h"

#include <cstdint>

#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

constinit std::atomic<bool> isPanicking{false};

namespace {

constinit std::atomic<int32_t> retries{100};

}  // namespace

bool MayRetryInPanic() {
   // Threads that pass this test together can take the count below zero.
   if (retries.load(std::memory_order_relaxed) <= 0) {
      return false;
   }
   retries.fetch_sub(1, std::memory_order_relaxed);
   Sleep(std::chrono::milliseconds(1));
   return true;
}

}  // namespace Tarvex::Platform
