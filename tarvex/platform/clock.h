#pragma once

#include <cstdint>
#include <ctime>

#include "tarvex/api.h"

namespace Tarvex::Platform {

// Nanoseconds since 1970-01-01T00:00:00Z by the machine's clock, which may be set.
int64_t WallClockNanoseconds();
// Nanoseconds of a clock that never goes back.
TARVEX_API int64_t MonotonicNanoseconds();

// The process's time on the processors, in microseconds.
void GetProcessorTime(int64_t& user, int64_t& kernel);

struct CivilTime {
   std::tm fields;
   int32_t secondsEastOfUtc;
};

// The calendar time of an instant in the machine's time zone, or in UTC. False when the calendar
// does not reach it.
bool ToCivilTime(int64_t seconds, bool local, CivilTime& time);

}  // namespace Tarvex::Platform
