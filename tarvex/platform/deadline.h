#pragma once

#include <algorithm>
#include <chrono>

namespace Tarvex::Platform {

// When something has to end that may take several waits.
class Deadline {
public:
   using Clock = std::chrono::steady_clock;

   // There is no limit.
   Deadline() = default;
   // So long from now; negative for no limit.
   explicit Deadline(std::chrono::microseconds time)
         : _end(time < time.zero() ? kNever : Clock::now() + std::min(time, kLongest)) {}

   bool IsOver() const { return Clock::now() >= _end; }
   // What is left, never below zero; -1 when there is no limit, as whoever waits takes it.
   std::chrono::microseconds GetLeft() const {
      using std::chrono::microseconds;
      return _end == kNever ? microseconds(-1)
                            : std::max(std::chrono::ceil<microseconds>(_end - Clock::now()),
                                       microseconds::zero());
   }
   // The last moment of the clock when there is no limit.
   Clock::time_point GetEnd() const { return _end; }

private:
   static constexpr Clock::time_point kNever = Clock::time_point::max();
   // A century: the clock counts nanoseconds, in which the longest times do not fit.
   static constexpr std::chrono::microseconds kLongest = std::chrono::hours(24 * 36525);

   Clock::time_point _end = kNever;
};

}  // namespace Tarvex::Platform
