#include "tarvex/platform/thread.h"

#include <pthread.h>
#include <sched.h>
#include <unistd.h>

#include <chrono>
#include <thread>

namespace Tarvex::Platform {

namespace {

thread_local constinit uint32_t threadId = 0;

// The thread that lives on in a forked child has a new id.
[[maybe_unused]] const int kForgetInChild = pthread_atfork(nullptr, nullptr, [] { threadId = 0; });

}  // namespace

uint32_t ThreadId() {
   if (threadId == 0) [[unlikely]] {
      threadId = static_cast<uint32_t>(gettid());
   }
   return threadId;
}

void YieldThread() {
   sched_yield();
}

void SleepMilliseconds(uint32_t milliseconds) {
   if (milliseconds == 0) {
      YieldThread();
   } else {
      std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
   }
}

}  // namespace Tarvex::Platform
