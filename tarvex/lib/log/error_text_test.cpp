/*
 * Checks the error texts, the parsing of switches, the sleep and the thread names. The error tests
 * compare addresses as well as contents, because a text leads back to its code by address alone.
 */
#include "tarvex/lib/log/error_text.h"
#include "tarvex/lib/lock/thread_util.h"
#include "tarvex/lib/string/yes_no.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <thread>

#include "tarvex/platform/error.h"
#include "tarvex/platform/thread.h"

namespace {

TEST(ErrorText, TextsStayAndLeadBackToTheirError) {
   Tarvex::Platform::SetLastError(5);
   const char* notFound = Err_CodeToString(2);
   EXPECT_EQ(notFound, Err_CodeToString(2));
   EXPECT_STREQ("The file was not found", notFound);
   // Holds only if the calls above left the last error at 5.
   EXPECT_EQ(Err_CodeToString(5), Err_LastErrorString());
   EXPECT_EQ(5, Tarvex::Platform::GetLastError());

   EXPECT_EQ(2, Err_String2Errno(notFound));
   // The same characters at another address are not recognised.
   EXPECT_EQ(-1, Err_String2Errno(std::string(notFound).c_str()));
   EXPECT_STREQ("Unknown error -1 (0xffffffff)", Err_CodeToString(-1));

   // Room for eight characters and the terminator.
   char small[9];
   EXPECT_STREQ("The file", Err_Errno2String(2, small, sizeof small));
}

TEST(Util, ReadsSwitches) {
   const struct {
      const char* text;
      int value;  // as a tri-state
      bool failed;
   } cases[] = {
         {"YES", 1, false},   {"", 1, false},     {"on", 1, false}, {"1", 1, false},
         {"False", 0, false}, {"n", 0, false},    {"0", 0, false},  {"Auto", -1, false},
         {"maybe", 0, true},  {nullptr, 0, true}, {"2", 0, true},   {"yes ", 0, true},
   };
   for (const auto& c : cases) {
      const std::string name = c.text == nullptr ? "null" : c.text;
      // Starts as the opposite of what is expected, so that a parser that leaves it unset fails
      // the test.
      bool failed = !c.failed;
      EXPECT_EQ(c.value, Util_ParseTriState(c.text, &failed)) << name;
      EXPECT_EQ(c.failed, failed) << name;
      EXPECT_EQ(c.value == 1, Util_ParseBool(c.text, &failed)) << name;
      // A bool has no third state, so "Auto", valid as a tri-state, counts as a failure here.
      EXPECT_EQ(c.failed || c.value == -1, failed) << name;
   }
}

TEST(Util, SleepsTheWholeTime) {
   const auto start = std::chrono::steady_clock::now();
   Util_SleepMicroseconds(1500);
   // No upper limit is checked, as a sleep may last longer than asked.
   EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::microseconds(1500));
}

TEST(Util, NamesEachThreadByItsId) {
   const std::string here = Util_GetThreadName();
   EXPECT_EQ("host-" + std::to_string(Tarvex::Platform::ThreadId()), here);
   std::thread([&] { EXPECT_NE(here, Util_GetThreadName()); }).join();
}

}  // namespace
