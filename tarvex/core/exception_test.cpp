/*
 * Checks that a clone made through the base class keeps its message, backtrace and class, that
 * system errors turn their code into text, and how the derived classes word their messages. The
 * last test tries which timer periods are accepted. The tests of the last error and of the timer
 * also change platform state.
 */
#include "tarvex/core/exception.h"

#include <gtest/gtest.h>

#include <memory>

#include "tarvex/platform/error.h"

using namespace Tarvex;

TEST(Exception, CopiesKeepTheirClassAndTheirStack) {
   const NumberRangeException original("too big");
   const Exception& base = original;
   std::unique_ptr<Exception> clone(base.Clone());
   EXPECT_STREQ(clone->what(), "too big");
   EXPECT_NE(clone->GetBacktrace(), nullptr);
   EXPECT_EQ(clone->GetBacktrace(), original.GetBacktrace());
   EXPECT_THROW(clone->Throw(), NumberRangeException);
   // Both handlers must catch what Throw raises, so NumberRangeException has to derive from
   // NumberFormatException.
   EXPECT_THROW(clone->Throw(), NumberFormatException);
}

TEST(Exception, SystemErrorsExplainThemselves) {
   const SystemException refused(10061);
   EXPECT_EQ(refused.ErrorId(), 10061);
   EXPECT_TRUE(
         std::string(refused.what())
               .ends_with(": The remote service is not running, OR is overloaded, OR a firewall is "
                          "rejecting connections."));
   EXPECT_STREQ(SystemException(123456789).what(), "Unknown error 123456789 (0x75bcd15)\n");
   EXPECT_STREQ(
         SystemException(10054, "Read failed").what(),
         (std::string("Read failed") + StringUtil::GetDetailedMessageFromAsioErrorCode(10054))
               .c_str());

   Platform::SetLastError(5);
   {
      // Error 2 is set inside the scope, yet 5 must be back after it, where a SystemException
      // without arguments picks up the last error.
      System::SystemErrorProtector protector;
      Platform::SetLastError(2);
   }
   EXPECT_EQ(SystemException().ErrorId(), 5);
}

TEST(Exception, MessagesOfTheFamily) {
   EXPECT_STREQ(FileIONotFoundException("/a/b").what(), "/a/b : Could not find file ");
   EXPECT_STREQ(TimeoutException("reading").what(), "Operation timed out: reading");
   EXPECT_STREQ(TimeoutException().what(), "Operation timed out");
   EXPECT_STREQ(CanceledException().what(), "Operation was canceled");
   try {
      ThrowTypeMismatchException(typeid(int), typeid(Exception));
   } catch (const Exception& exception) {
      EXPECT_STREQ(exception.what(), "Type Mismatch: expected: int, found: Tarvex::Exception");
   }
}

TEST(Exception, TimerPeriodsOutsideTheRangeAreRefused) {
   EXPECT_FALSE(System::SetTimerResolution(0));
   EXPECT_FALSE(System::SetTimerResolution(16));
   EXPECT_TRUE(System::SetTimerResolution(15));
   // Zero is still refused after 15 has been accepted.
   EXPECT_FALSE(System::SetTimerResolution(0));
}
