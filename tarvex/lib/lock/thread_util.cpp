/*
 * Provides a sleep with a minimum length and a default name for each thread.
 */
#include "tarvex/lib/lock/thread_util.h"

#include <algorithm>
#include <chrono>

#include "tarvex/lib/string/str.h"
#include "tarvex/platform/thread.h"

void Util_SleepMicroseconds(int32_t count) {
   using namespace std::chrono;
   const microseconds duration(std::max(count, 0));
   const auto deadline = steady_clock::now() + duration;
   // Rounds up: 1500 microseconds become 2 ms. A negative count acts as 0.
   auto left = ceil<milliseconds>(duration);
   do {
      Tarvex::Platform::Sleep(left);
      left = ceil<milliseconds>(deadline - steady_clock::now());
   } while (left.count() > 0);
}

const char* Util_GetThreadName() {
   thread_local char name[32];
   // Empty only until the thread's first call.
   if (name[0] == '\0') {
      Str_Snprintf(name, sizeof name, "host-%u", Tarvex::Platform::ThreadId());
   }
   return name;
}
