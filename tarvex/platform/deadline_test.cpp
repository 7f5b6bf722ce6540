/*
 * Checks that a Deadline takes extreme, negative, zero and ordinary durations without overflow.
 */
#include "tarvex/platform/deadline.h"

#include <gtest/gtest.h>

using namespace Tarvex::Platform;
using std::chrono::microseconds;

TEST(Deadline, BearsAnyTime) {
   const struct {
      microseconds time;
      bool isOver;
      // Bounds instead of one value, since the clock runs on before the check: two hours leave
      // slightly less, and the longest time is cut to a century, still more than 365 days.
      microseconds least, most;  // left
   } cases[] = {
         {microseconds::min(), false, microseconds(-1), microseconds(-1)},
         {microseconds(-1), false, microseconds(-1), microseconds(-1)},
         {microseconds(0), true, microseconds(0), microseconds(0)},
         {std::chrono::hours(2), false, std::chrono::hours(1), std::chrono::hours(2)},
         {microseconds::max(), false, std::chrono::hours(24 * 365), microseconds::max()},
   };
   for (const auto& each : cases) {
      const Deadline deadline(each.time);
      EXPECT_EQ(deadline.IsOver(), each.isOver) << each.time.count();
      EXPECT_GE(deadline.GetLeft(), each.least) << each.time.count();
      EXPECT_LE(deadline.GetLeft(), each.most) << each.time.count();
   }
}
