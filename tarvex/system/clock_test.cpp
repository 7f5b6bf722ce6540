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
   const auto since1601 = static_cast<int64_t>(Get100NsTime() / 10);
   EXPECT_GE(local, utc);
   EXPECT_GE(since1601 - 11644473600000000, local);
   const int64_t passed = GetMonotonicTime() - monotonic;
   EXPECT_LE(since1601 - 11644473600000000 - utc, passed + 1000);
   EXPECT_GE(GetRealTime(), real);
   int64_t user, kernel;
   GetCpuTime(user, kernel);
   EXPECT_GT(user + kernel, 0);
}

TEST(Clock, ThreadLimitsNeverShrink) {
   const ThreadLimits current{2, 10, 2, 4};
   const struct {
      ThreadLimits requested;
      const char* message;  // null: allowed
   } cases[] = {
         {{2, 10, 2, 4}, nullptr},
         {{1, 20, 1, 5}, nullptr},
         {{2, 8, 2, 4}, "Reducing TaskMax from 10 to 8 is not supported."},
         {{11, 10, 2, 4}, "TaskMin 11 is greater than TaskMax 10"},
         {{2, 10, 2, 3}, "Reducing IoMax from 4 to 3 is not supported."},
         {{2, 10, 5, 4}, "IoMin 5 is greater than IoMax 4"},
   };
   for (const auto& item : cases) {
      std::string message;
      try {
         CheckThreadLimits(current, item.requested);
      } catch (const InvalidArgumentException& exception) {
         message = exception.what();
      }
      EXPECT_EQ(message, item.message ? item.message : "");
   }
}

TEST(Clock, AsksTheHostForItsNameAndPaths) {
   EXPECT_NE(GetHostName(), "");
   EXPECT_EQ(GetCanonicalPath("/"), "/");
   EXPECT_THROW(GetCanonicalPath(""), SystemException);
}
