#include "tarvex/platform/clock.h"

#include <sys/resource.h>
#include <time.h>

namespace Tarvex::Platform {

namespace {

std::chrono::microseconds ToMicroseconds(const timeval& time) {
   return std::chrono::seconds(time.tv_sec) + std::chrono::microseconds(time.tv_usec);
}

// The conversion to local time reads the zone once, and does so only when it is told.
[[maybe_unused]] const bool zoneRead = (tzset(), true);

}  // namespace

void GetProcessorTime(std::chrono::microseconds& user, std::chrono::microseconds& kernel) {
   rusage usage;
   getrusage(RUSAGE_SELF, &usage);
   user = ToMicroseconds(usage.ru_utime);
   kernel = ToMicroseconds(usage.ru_stime);
}

bool ToCivilTime(std::chrono::sys_seconds instant, bool local, CivilTime& time) {
   const time_t seconds = instant.time_since_epoch().count();
   const bool converted =
         local ? localtime_r(&seconds, &time.fields) : gmtime_r(&seconds, &time.fields);
   time.eastOfUtc = std::chrono::seconds(converted && local ? time.fields.tm_gmtoff : 0);
   return converted;
}

}  // namespace Tarvex::Platform
