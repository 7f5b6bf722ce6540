/*
 * Checks the error numbers for files and sockets, and that each thread has its own last error.
 */
#include "tarvex/platform/error.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <thread>

using namespace Tarvex::Platform;

TEST(Error, NumbersDependOnWhetherASocketFailed) {
   EXPECT_EQ(ErrorFromErrno({EINVAL}), 87);
   EXPECT_EQ(ErrorFromSocketErrno({EINVAL}), 10022);
   EXPECT_EQ(ErrorFromErrno({EPIPE}), 109);
   EXPECT_EQ(ErrorFromSocketErrno({EPIPE}), 10054);
   // ELOOP has no case, so its text comes by way of 20000 + errno.
   EXPECT_NE(ErrorText(ErrorFromErrno({ELOOP})), "");
}

TEST(Error, LastErrorBelongsToOneThread) {
   SetLastError(5);
   std::thread([] { SetLastError(2); }).join();
   EXPECT_EQ(GetLastError(), 5);
}
