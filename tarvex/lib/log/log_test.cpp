/*
 * Tests the log from registration to delivery, each test in a child process of its own because
 * outputs are never removed. The outputs hand their lines to Collect, which stores them in a
 * shared list, and TakeLines empties that list, so each check sees only what came since the one
 * before. Expected lines are given with their level, in order of arrival.
 */
#include "tarvex/lib/log/log.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "tarvex/platform/error.h"

namespace {

// The log is set up once in a process, so each test runs in a child that begins with a fresh one.
void InFreshProcess(void (*body)()) {
   // This style starts the test program anew for the child instead of only forking, so the log's
   // static state is fresh.
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   // The parent sees only the exit code and stderr of the child. Failed expectations are therefore
   // printed and turned into exit code 1. A failed ASSERT merely returns from the body, so it is
   // reported here too.
   const auto run = [body] {
      body();
      const testing::TestResult& result =
            *testing::UnitTest::GetInstance()->current_test_info()->result();
      for (int i = 0; i < result.total_part_count(); ++i) {
         fprintf(stderr, "%s\n", result.GetTestPartResult(i).message());
      }
      std::exit(result.Failed() ? 1 : 0);
   };
   EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

using Line = std::pair<int32_t, std::string>;

std::mutex linesMutex;
std::vector<Line> lines;

void Collect(int32_t level, char* line) {
   // Needed because callbacks of different threads may overlap.
   const std::lock_guard<std::mutex> hold(linesMutex);
   lines.emplace_back(level, line);
}

std::vector<Line> TakeLines() {
   const std::lock_guard<std::mutex> hold(linesMutex);
   return std::exchange(lines, {});
}

TEST(LogDeathTest, LinesWaitWholeForTheFirstOutput) {
   InFreshProcess([] {
      // Too long for the 320-byte buffer on the stack, so it takes the path through the 32 KB one,
      // yet short enough not to be cut.
      const std::string longLine(32000, 'x');
      Log("Test: %I64d\n", int64_t{1} << 40);
      Warning("a\nb");
      // Verbose is 130 and the threshold before the first output is 125, so this line is dropped
      // at once and never waits.
      Log_Level(kLogVerbose, "above the level that waits\n");
      Log("%s\n", longLine.c_str());
      ASSERT_NE(Log_RegisterCustomOutput(0, Collect, kLogInfo), nullptr);
      // The waiting "b" has gained a newline, since the early buffer needs one to end each record.
      // The "b" logged after registration is delivered as it was written.
      EXPECT_EQ(TakeLines(), (std::vector<Line>{{125, "Test: 1099511627776\n"},
                                                {115, "a\n"},
                                                {115, "b\n"},
                                                {125, longLine + "\n"}}));
      Warning("a\nb");
      EXPECT_EQ(TakeLines(), (std::vector<Line>{{115, "a\n"}, {115, "b"}}));
   });
}

TEST(LogDeathTest, OldestWholeLinesGiveWayInAFullBuffer) {
   InFreshProcess([] {
      // A record takes 82 bytes of header and 55.5 of text on average, so 2000 of them need about
      // 275000 bytes, four times the ring. Some 476 should remain, which is why more than 400 are
      // asked for.
      for (int i = 0; i < 2000; ++i) {
         Log("%04d %s\n", i, std::string(i % 100, 'x').c_str());
      }
      Log_RegisterCustomOutput(0, Collect, kLogInfo);
      const std::vector<Line> kept = TakeLines();
      ASSERT_GT(kept.size(), 400u);
      // The survivors must be the newest without a gap: if 476 remain, the first is number 1524.
      int number = 2000 - static_cast<int>(kept.size());
      for (const Line& line : kept) {
         char expected[16];
         snprintf(expected, sizeof expected, "%04d ", number);
         EXPECT_EQ(line.second, expected + std::string(number % 100, 'x') + "\n");
         ++number;
      }
   });
}

TEST(LogDeathTest, OutputsGetTheirLevels) {
   InFreshProcess([] {
      Log_RegisterCustomOutput(0, Collect, kLogVerbose);
      // What arrives for each level; 0 for nothing.
      const std::pair<int32_t, int32_t> cases[] = {
            {100, 100}, {105, 105}, {110, 110}, {115, 115}, {120, 120}, {125, 125}, {130, 130},
            {135, 0},   {140, 0},   {150, 0},   {99, 125},  {112, 125}, {151, 125}, {-1, 125}};
      // The first output sets the threshold to its own level, here 130. That lets verbose through
      // and stops 135 and above, while numbers that are no level, such as 99 or 112, arrive as
      // info.
      for (const auto& [level, arrives] : cases) {
         Log_Level(level, "line\n");
         const std::vector<Line> expected(arrives != 0 ? 1 : 0, Line(arrives, "line\n"));
         EXPECT_EQ(TakeLines(), expected) << level;
      }
   });
}

TEST(LogDeathTest, LongMessagesAreCutBetweenCharacters) {
   InFreshProcess([] {
      Log_RegisterCustomOutput(0, Collect, kLogInfo);
      const std::string ascii(40000, 'x');
      Log("%s", ascii.c_str());
      // The single byte in front makes the cut come out even: 1 + 3 * 10922 is 32767, so the room
      // is filled exactly. Taking off one character of three bytes leaves 32764.
      std::string wide = "x";
      while (wide.size() < 40000) {
         wide += "\u20AC";
      }
      Log("%s", wide.c_str());
      // 32767 bytes fit; the last whole character makes room for the newline.
      EXPECT_EQ(TakeLines(), (std::vector<Line>{{125, ascii.substr(0, 32766) + "\n"},
                                                {125, wide.substr(0, 32764) + "\n"}}));
   });
}

TEST(LogDeathTest, NothingIsLostOrCutWhileThreadsSetUpTheLog) {
   // Repeated because the threads interleave differently each time.
   for (int run = 0; run < 5; ++run) {
      InFreshProcess([] {
         constexpr int kThreads = 8;
         constexpr int kMessages = 40;
         {
            std::vector<std::jthread> threads;
            std::atomic<int> started{0};
            for (int i = 0; i < kThreads; ++i) {
               threads.emplace_back([&started, i] {
                  // Longer than a message's own buffer, so that the spare room is fought over too.
                  const std::string tail(i == 0 ? 400 : 10, 'x');
                  ++started;
                  while (started < kThreads) {
                  }
                  for (int message = 0; message < kMessages; ++message) {
                     Log("%d %d %s\n", i, message, tail.c_str());
                     // Registers in the middle of the logging, so that lines are parked, replayed
                     // and delivered directly in one run.
                     if (i == 1 && message == kMessages / 2) {
                        Log_RegisterCustomOutput(0, Collect, kLogInfo);
                     }
                  }
               });
            }
         }
         // The next message number due from each thread. Lines of different threads may mix
         // freely, but those of one thread must arrive complete and in order.
         int next[kThreads] = {};
         for (const Line& line : TakeLines()) {
            const int thread = std::atoi(line.second.c_str());
            EXPECT_EQ(line.second, std::to_string(thread) + " " + std::to_string(next[thread]) +
                                         " " + std::string(thread == 0 ? 400 : 10, 'x') + "\n");
            ++next[thread];
         }
         for (const int count : next) {
            EXPECT_EQ(count, kMessages);
         }
      });
   }
}

TEST(LogDeathTest, CallbackMayLogAndChangeItsLine) {
   InFreshProcess([] {
      const auto answer = [](int32_t level, char* line) {
         Collect(level, line);
         // Answers warnings only; answering its own info line as well would recurse without end.
         if (level == kLogWarning) {
            Log("seen\n");
         }
         *line = '\0';
      };
      Warning("early\n");
      Log("second\n");
      // Replay hands out "early" first. The "seen" logged from within the callback is delivered at
      // once, as this is the replaying thread, and so comes before "second", which still waits.
      Log_RegisterCustomOutput(0, answer, kLogInfo);
      // At level warning this output gets no "seen". It must still get "late" intact, although the
      // first output blanks its line, because that one works on a copy.
      ASSERT_TRUE(Log_RegisterOutput(Log_NewCustomOutput("other", Collect, kLogWarning)));
      Warning("late\n");
      EXPECT_EQ(TakeLines(), (std::vector<Line>{{115, "early\n"},
                                                {125, "seen\n"},
                                                {125, "second\n"},
                                                {115, "late\n"},
                                                {125, "seen\n"},
                                                {115, "late\n"}}));
   });
}

TEST(LogDeathTest, OutputsAreChecked) {
   InFreshProcess([] {
      EXPECT_EQ(Log_RegisterCustomOutput(0, nullptr, kLogInfo), nullptr);
      EXPECT_EQ(Log_RegisterCustomOutput(0, Collect, 99), nullptr);
      EXPECT_EQ(Log_RegisterCustomOutput(0, Collect, 151), nullptr);
      EXPECT_EQ(Log_NewCustomOutput("", Collect, kLogInfo), nullptr);
      // Level -1 is valid but lets no line through. The failed attempts above have not taken the
      // name "custom".
      EXPECT_NE(Log_RegisterCustomOutput(0, Collect, -1), nullptr);
      EXPECT_EQ(Log_RegisterCustomOutput(0, Collect, kLogInfo), nullptr) << "the name is taken";
      for (int i = 1; i <= 10; ++i) {
         LogOutput* const output =
               Log_NewCustomOutput(std::to_string(i).c_str(), Collect, kLogInfo);
         // "custom" holds one of the ten places, so nine more fit and the tenth is refused.
         EXPECT_EQ(Log_RegisterOutput(output), i < 10);
         // Frees only the refused output; for the others it does nothing.
         Log_DisposeOutput(output);
      }
      Log("nine\n");
      // Ten outputs are registered, but the one at level -1 gets nothing.
      EXPECT_EQ(TakeLines().size(), 9u);
   });
}

TEST(LogDeathTest, LoggingKeepsTheErrorOfAFailedCall) {
   InFreshProcess([] {
      // The callback wipes both errors, so the checks pass only if logging restores them after the
      // outputs have run.
      Log_RegisterCustomOutput(
            0,
            [](int32_t, char*) {
               Tarvex::Platform::SetLastError(0);
               errno = 0;
            },
            kLogInfo);
      Tarvex::Platform::SetLastError(5);
      errno = EACCES;
      Warning("failed\n");
      EXPECT_EQ(errno, EACCES);
      EXPECT_EQ(Tarvex::Platform::GetLastError(), 5);
   });
}

}  // namespace
