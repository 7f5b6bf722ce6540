/*
 * Tests stack traces through the text an exception carries, the formatting of a chosen range of
 * frames and the comparison of captured stacks. Two helpers are kept out of line so that they have
 * frames of their own in a trace. Formatted traces are taken apart into lines, where a begin and
 * an end marker surround the frames.
 */
#include "tarvex/system/backtrace_impl.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <boost/regex.hpp>
#include <sstream>
#include <thread>
#include <vector>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

std::vector<std::string> Lines(const std::string& text) {
   std::vector<std::string> lines;
   std::istringstream stream(text);
   for (std::string line; std::getline(stream, line);) {
      lines.push_back(line);
   }
   return lines;
}

__attribute__((noinline)) Stacktrace CaptureInside(int32_t limit) {
   Stacktrace stack;
   const int32_t count = stack.Capture(limit);
   EXPECT_EQ(count, stack.GetNumStackFrames());
   return stack;
}

__attribute__((noinline)) void ThrowFromHere() {
   throw NotFoundException();
}

}  // namespace

TEST(Backtrace, NamesTheFunctionsThatLedToAnException) {
   std::string text;
   // The thread writes the text and is joined before anyone reads it, so the two need no lock.
   std::thread([&] {
      try {
         ThrowFromHere();
      } catch (const Exception& exception) {
         text = exception.Where();
      }
   }).join();
   const auto lines = Lines(text);
   ASSERT_GT(lines.size(), 3u);
   EXPECT_TRUE(lines.front().starts_with("[backtrace begin] product: ")) << text;
   EXPECT_EQ(lines.back(), "[backtrace end]");
   // Ties the test to a binary named system_test whose symbols give file and line.
   const boost::regex frame(
         R"(backtrace\[\d\d\] system_test\[0x[0-9A-F]{8,}\]: .*ThrowFromHere.* \(.*backtrace_impl_test\.cpp:\d+\))");
   EXPECT_TRUE(std::any_of(lines.begin(), lines.end(), [&](const std::string& line) {
      return boost::regex_match(line, frame);
   })) << text;
}

TEST(Backtrace, FormatsTheFramesThatAreAskedFor) {
   const Ref<BacktraceImpl> trace(new BacktraceImpl(true));
   const int32_t all = trace->GetStacktrace().GetNumStackFrames();
   ASSERT_GT(all, 4);
   std::string text;
   const auto frames = [&](int32_t first, int32_t count) {
      // The two markers are not frames.
      return Lines(trace->Format(text, 0, first, count, 0)).size() - 2;
   };
   EXPECT_EQ(frames(0, 100), static_cast<size_t>(all));
   EXPECT_EQ(frames(-1, 2), 2u);
   EXPECT_EQ(frames(all + 1, 5), 0u);
   // The count is cut to what is left after the start, and start plus count must not overflow on
   // the way.
   EXPECT_EQ(frames(3, INT32_MAX), static_cast<size_t>(all - 3));
   EXPECT_TRUE(boost::regex_match(Lines(text)[1],
                                  boost::regex(R"(backtrace\[03\] [^ ]+\[0x[0-9A-F]{8,}\])")))
         << text;
   trace->Format(text, 0, 0, all, 1);
   EXPECT_TRUE(text.starts_with("[context]") && text.ends_with("[/context]")) << text;
}

TEST(Stacktrace, OrdersCapturedStacks) {
   // The innermost two frames are the same wherever the call comes from.
   const Stacktrace first = CaptureInside(2), second = CaptureInside(2);
   EXPECT_EQ(first, second);
   EXPECT_EQ(first.GetHash(), second.GetHash());
   EXPECT_EQ(first.GetStackFrame(2), nullptr);
   EXPECT_EQ(first.GetStackFrame(-1), nullptr);

   // A negative limit does not mean an empty stack.
   const Stacktrace longer = CaptureInside(-5);
   EXPECT_GT(longer.GetNumStackFrames(), 2);
   // Of two different stacks exactly one comes before the other.
   EXPECT_NE(first < longer, longer < first);
}
