/*
 * Reads the system, steady, host and processor clocks and converts them to the units that callers
 * expect, mostly microseconds.
 */
#include "tarvex/system/clock.h"

#include <chrono>

#include "tarvex/lib/host/host_info.h"
#include "tarvex/platform/clock.h"

namespace Tarvex::System {

using std::chrono::duration_cast;
using std::chrono::microseconds;
using std::chrono::steady_clock;
using std::chrono::system_clock;

namespace {

// The time since 1970 is cut to whole microseconds before it is split into fields.
DateTime Now(bool local) {
   return DateTimeFromUtc(
         duration_cast<microseconds>(system_clock::now().time_since_epoch()).count(), local);
}

}  // namespace

uint64_t Get100NsTime() {
   return Platform::To100NsFrom1601(system_clock::now());
}

int64_t GetMonotonicTime() {
   // Good for differences, since the starting point of a steady clock is not specified.
   return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

uint64_t GetRealTime() {
   // Nanoseconds to microseconds, rounded down.
   return Hostinfo_TimerNanoseconds() / 1000;
}

void GetCpuTime(int64_t& user, int64_t& kernel) {
   microseconds userTime, kernelTime;
   Platform::GetProcessorTime(userTime, kernelTime);
   user = userTime.count();
   kernel = kernelTime.count();
}

DateTime GetLocalDateTime() {
   return Now(true);
}

DateTime GetUtcDateTime() {
   return Now(false);
}

}  // namespace Tarvex::System
