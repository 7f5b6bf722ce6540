/*
 * Checks that the clocks agree with one another when they are read in quick succession.
 */
#include "tarvex/system/clock.h"

#include <gtest/gtest.h>

#include <cstdlib>

using namespace Tarvex;
using namespace Tarvex::System;

TEST(Clock, AllClocksRunTogether) {
   const int64_t monotonic = GetMonotonicTime();
   const uint64_t real = GetRealTime();
   const int64_t utc = GetUtcDateTime().GetUtcTime();
   const int64_t local = GetLocalDateTime().GetUtcTime();
   // Ten units of 100 ns make a microsecond.
   const auto since1601 = static_cast<int64_t>(Get100NsTime() / 10);
   EXPECT_GE(local, utc);
   EXPECT_GE(since1601 - 11644473600000000, local);
   const int64_t passed = GetMonotonicTime() - monotonic;
   // The wall clock may have moved on by the monotonic time that passed, plus a millisecond of
   // tolerance.
   EXPECT_LE(since1601 - 11644473600000000 - utc, passed + 1000);
   EXPECT_GE(GetRealTime(), real);
   int64_t user, kernel;
   GetCpuTime(user, kernel);
   EXPECT_GT(user + kernel, 0);
}
