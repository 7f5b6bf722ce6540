/*
 * Converts a few instants to local time twice, first as usual and then with the process marked as
 * panicking, and expects identical text.
 */
#include "tarvex/platform/clock.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <time.h>

#include "tarvex/platform/panic_state.h"

using namespace Tarvex;

// A panicking process does without the C library's conversion, but must say the same.
TEST(Clock, TellsTheSameTimeInAPanic) {
   // POSIX counts offsets westward, so this zone lies 5:30 east of UTC: instant 0 prints as
   // 05:30:00 with 19800.
   ASSERT_EQ(setenv("TZ", "XXX-5:30", 1), 0);
   tzset();
   const auto print = [](int64_t seconds) {
      Platform::CivilTime time;
      EXPECT_TRUE(Platform::ToCivilTime(std::chrono::sys_seconds(std::chrono::seconds(seconds)),
                                        true, time));
      char text[64];
      strftime(text, sizeof text, "%Y-%m-%dT%H:%M:%S %w %j", &time.fields);
      return text + (" " + std::to_string(time.eastOfUtc.count()));
   };
   // In this zone 1'709'231'399 is the last second of 29 February 2024, and 1'735'669'800 the
   // first of 2025.
   for (const int64_t seconds : {0L, 68'169'600L, 1'709'231'399L, 1'735'669'800L, 4'102'444'799L}) {
      const std::string usual = print(seconds);
      Platform::isPanicking = true;
      EXPECT_EQ(print(seconds), usual);
      // Cleared so that the next round's `usual` comes from the ordinary conversion again.
      Platform::isPanicking = false;
   }
}
