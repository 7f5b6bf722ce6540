#pragma once

#include <chrono>
#include <cstdint>
#include <ctime>

// What the clocks of std::chrono leave open.
namespace Tarvex::Platform {

// Published times of files and of the machine's clock count from 1601-01-01T00:00:00Z.
constexpr std::chrono::seconds kFrom1601To1970{11'644'473'600};

// An instant in their unit, 100 nanoseconds.
constexpr uint64_t To100NsFrom1601(std::chrono::system_clock::time_point time) {
   using Unit = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;
   return std::chrono::duration_cast<Unit>(time.time_since_epoch()).count() +
          Unit(kFrom1601To1970).count();
}

// The process's time on the processors.
void GetProcessorTime(std::chrono::microseconds& user, std::chrono::microseconds& kernel);

struct CivilTime {
   std::tm fields;
   std::chrono::seconds eastOfUtc;
};

// The calendar time of an instant in the machine's time zone, or in UTC. False when the calendar
// does not reach it.
bool ToCivilTime(std::chrono::sys_seconds instant, bool local, CivilTime& time);

}  // namespace Tarvex::Platform
