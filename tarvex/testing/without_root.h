#pragma once

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>

constexpr unsigned kNobody = 65534;

// Runs the checks in a child process that has given up root, if this one is root's.
template <typename Function>
void RunWithoutRoot(Function checks) {
   const pid_t child = fork();
   if (child == 0) {
      if (getuid() == 0 &&
          (syscall(SYS_setgroups, 0, nullptr) != 0 || setresgid(kNobody, kNobody, kNobody) != 0 ||
           setresuid(kNobody, kNobody, kNobody) != 0)) {
         _Exit(2);
      }
      checks();
      fflush(stdout);
      _Exit(testing::Test::HasFailure());
   }
   int status = -1;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
}
