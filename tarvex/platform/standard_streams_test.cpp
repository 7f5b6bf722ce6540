/*
 * Checks SecureStandardStreams and what happens at load in real processes: this program, run again
 * with its streams closed, and shells that must still die of the signals that it survives.
 */
#include "tarvex/platform/standard_streams.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>

// The test runs itself without any stream. That one tells which number its first file gets.
TEST(StandardStreams, AProgramThatStartsWithoutThemKeepsItsFilesApart) {
   constexpr char kResult[] = "TARVEX_STANDARD_STREAMS_TEST";
   if (const char* const result = getenv(kResult)) {
      // Takes the lowest free number, so it would be 0 had nothing filled the closed streams at
      // load.
      const int first = open(result, O_WRONLY);
      std::ofstream(result) << first;
      _exit(0);
   }
   std::string result = "/tmp/standard_streams.XXXXXX";
   close(mkstemp(result.data()));
   const std::string command = std::string(kResult) + "=" + result + " /proc/" +
                               std::to_string(getpid()) +
                               "/exe --gtest_filter='StandardStreams.*' <&- >&- 2>&-";
   EXPECT_EQ(system(command.c_str()), 0);
   int first = -1;
   std::ifstream(result) >> first;
   EXPECT_GE(first, 3);
   unlink(result.c_str());
}

TEST(StandardStreams, OnlyThisProcessSurvivesAPipeWithoutAReader) {
   Tarvex::Platform::SecureStandardStreams();
   int ends[2];
   ASSERT_EQ(pipe(ends), 0);
   close(ends[0]);
   EXPECT_EQ(write(ends[1], "x", 1), -1);
   EXPECT_EQ(errno, EPIPE);
   close(ends[1]);
   // An ignored signal would be inherited through exec, and the shell would outlive its own kill.
   // The handler set here is not inherited.
   for (const int signal : {SIGPIPE, SIGXFSZ}) {
      const int status = system(("ulimit -c 0; kill -" + std::to_string(signal) + " $$").c_str());
      EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == signal) << status;
   }
}
