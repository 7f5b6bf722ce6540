/*
 * Drives the periodic check in two ways: through a fake whose value the test sets, and through the
 * real memory checker in a process that is meant to die. The first test counts checks and log
 * lines around Start and Stop. Both wait for real timers, since the interval is at least a second.
 */
#include "tarvex/crash/resource_checker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class Checker : public ResourceChecker {
public:
   Checker() : ResourceChecker("Checker") {}
   void SetSystemLimit(int32_t limit) override { systemLimit = limit; }
   int64_t GetCurrentValue() override {
      ++checks;
      return value;
   }

   // Atomic because the checks count on pool threads while the test polls.
   std::atomic<int> checks{0};
   int64_t value = 5;
   int32_t systemLimit = 0;
};

}  // namespace

TEST(ResourceChecker, WarnsAboveTheSoftLimitUntilItIsStopped) {
   JoinPool();
   const CapturedLog log;
   const auto checker = MakeRef<Checker>();
   // Neither pair may lead to a check: the first has interval 0, the second has no limit. One
   // would spoil the exact count below.
   for (const auto& [interval, soft] : {std::pair(0, 1), std::pair(1, 0)}) {
      checker->Configure(interval, soft, 0, 0);
      checker->Start();
   }
   // The value 5 lies above the soft limit 4 but below the hard limit 6, so each check warns and
   // none panics.
   checker->Configure(1, 4, 6, 7);
   EXPECT_EQ(checker->systemLimit, 7);
   checker->Start();
   checker->Start();  // replaces the first
   ASSERT_TRUE(WaitUntil([&] { return checker->checks == 2; }));
   checker->Stop();
   // Longer than the interval of one second, so a timer that outlived Stop would show in the
   // count.
   std::this_thread::sleep_for(std::chrono::milliseconds(1200));
   EXPECT_EQ(checker->checks, 2);
   EXPECT_EQ(checker->GetRefCount(), 1);
   const std::vector<std::string> lines = log.Lines();
   EXPECT_EQ(std::count(lines.begin(), lines.end(),
                        "warning Checker: Current value 5 exceeds soft limit 4."),
             2);
}

TEST(ResourceCheckerDeathTest, EndsTheProcessAboveTheHardLimit) {
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   Ref<ResourceChecker> checker;
   CreateMemoryChecker(checker);
   EXPECT_GT(checker->GetCurrentValue(), 100);
   EXPECT_LT(checker->GetCurrentValue(), 10'000'000);
   EXPECT_EXIT(
         {
            JoinPool();
            checker->Configure(1, 0, 1, 0);
            checker->Start();
            std::this_thread::sleep_for(std::chrono::seconds(30));
         },
         testing::ExitedWithCode(255), "Memory exceeds hard limit. Panic");
}
