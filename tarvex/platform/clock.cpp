#include "tarvex/platform/clock.h"

#include <sys/resource.h>
#include <time.h>

namespace Tarvex::Platform {

namespace {

int64_t Nanoseconds(clockid_t clock) {
   timespec time;
   clock_gettime(clock, &time);
   return time.tv_sec * 1'000'000'000 + time.tv_nsec;
}

int64_t Microseconds(const timeval& time) {
   return time.tv_sec * 1'000'000 + time.tv_usec;
}

// The conversion to local time reads the zone once, and does so only when it is told.
[[maybe_unused]] const bool zoneRead = (tzset(), true);

}  // namespace

int64_t WallClockNanoseconds() {
   return Nanoseconds(CLOCK_REALTIME);
}

int64_t MonotonicNanoseconds() {
   return Nanoseconds(CLOCK_MONOTONIC);
}

void GetProcessorTime(int64_t& user, int64_t& kernel) {
   rusage usage;
   getrusage(RUSAGE_SELF, &usage);
   user = Microseconds(usage.ru_utime);
   kernel = Microseconds(usage.ru_stime);
}

bool ToCivilTime(int64_t seconds, bool local, CivilTime& time) {
   const time_t instant = seconds;
   const bool converted =
         local ? localtime_r(&instant, &time.fields) : gmtime_r(&instant, &time.fields);
   time.secondsEastOfUtc = converted && local ? static_cast<int32_t>(time.fields.tm_gmtoff) : 0;
   return converted;
}

}  // namespace Tarvex::Platform
