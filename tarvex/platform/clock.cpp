#include "tarvex/platform/clock.h"

#include <sys/resource.h>
#include <time.h>

#include <atomic>

#include "tarvex/platform/panic_state.h"

namespace Tarvex::Platform {

namespace {

std::chrono::microseconds ToMicroseconds(const timeval& time) {
   return std::chrono::seconds(time.tv_sec) + std::chrono::microseconds(time.tv_usec);
}

// The conversion to local time reads the zone once, and does so only when it is told.
[[maybe_unused]] const bool zoneRead = (tzset(), true);

// That of the last conversion.
constinit std::atomic<std::chrono::seconds> eastOfUtc{std::chrono::seconds(0)};

std::tm ToFields(std::chrono::sys_seconds instant) {
   const auto day = std::chrono::floor<std::chrono::days>(instant);
   const std::chrono::year_month_day date(day);
   const std::chrono::hh_mm_ss time(instant - day);
   std::tm fields{};
   fields.tm_year = static_cast<int>(date.year()) - 1900;
   fields.tm_mon = static_cast<int>(static_cast<unsigned>(date.month())) - 1;
   fields.tm_mday = static_cast<int>(static_cast<unsigned>(date.day()));
   fields.tm_hour = static_cast<int>(time.hours().count());
   fields.tm_min = static_cast<int>(time.minutes().count());
   fields.tm_sec = static_cast<int>(time.seconds().count());
   fields.tm_wday = static_cast<int>(std::chrono::weekday(day).c_encoding());
   fields.tm_yday = static_cast<int>((day - std::chrono::sys_days(date.year() / 1 / 1)).count());
   return fields;
}

}  // namespace

void GetProcessorTime(std::chrono::microseconds& user, std::chrono::microseconds& kernel) {
   rusage usage;
   getrusage(RUSAGE_SELF, &usage);
   user = ToMicroseconds(usage.ru_utime);
   kernel = ToMicroseconds(usage.ru_stime);
}

bool ToCivilTime(std::chrono::sys_seconds instant, bool local, CivilTime& time) {
   if (IsPanicking()) {
      // A thread that is halted may hold the C library's lock on the zone.
      time.eastOfUtc = local ? eastOfUtc.load() : std::chrono::seconds(0);
      time.fields = ToFields(instant + time.eastOfUtc);
      return true;
   }
   const time_t seconds = instant.time_since_epoch().count();
   const bool converted =
         local ? localtime_r(&seconds, &time.fields) : gmtime_r(&seconds, &time.fields);
   time.eastOfUtc = std::chrono::seconds(converted && local ? time.fields.tm_gmtoff : 0);
   if (converted && local) {
      eastOfUtc = time.eastOfUtc;
   }
   return converted;
}

}  // namespace Tarvex::Platform
