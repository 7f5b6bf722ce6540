/*
 * Checks how the process ends when a thread faults, both on threads set up for the pool and on
 * plain ones. Each case runs in the child process of a death test, where RunOnThread configures a
 * control, starts a thread and calls the faulty function on it. The child's exit status and error
 * output decide the result.
 */
#include "tarvex/system/thread_control.h"

#include <gtest/gtest.h>

#include <csignal>
#include <cstdlib>
#include <stdexcept>
#include <thread>

using namespace Tarvex;
using namespace Tarvex::System;

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace {

// Runs the function on a thread that is set up for the pool, or on a plain one.
void RunOnThread(bool ofPool, void (*function)()) {
   // Configured before the thread starts, since InitThread looks at the outcome. The null view
   // leaves the defaults, with fault translation on.
   const auto control = MakeRef<ThreadControlWin32>();
   control->Configure(nullptr);
   std::thread([&] {
      if (ofPool) {
         control->InitThread();
      }
      function();
   }).join();
   // Reached only when the function has returned, so exit code 0 means that nothing ended the
   // process.
   _Exit(0);
}

void WriteToNull() {
   *static_cast<volatile int*>(nullptr) = 1;
}

void DivideByZero() {
   // Volatile, so that the compiler can neither work out the division beforehand nor drop it.
   volatile int zero = 0;
   volatile int result = 10 / zero;
   static_cast<void>(result);
}

int Recurse(volatile int* caller) {
   volatile int frame[1000];
   frame[0] = *caller + 1;
   // Adding after the inner call keeps this from becoming a loop that needs no stack. The value
   // counts up from 1, so the stack runs out long before it could be 0.
   return frame[0] == 0 ? 0 : Recurse(frame) + frame[0];
}

void OverflowStack() {
   volatile int start = 0;
   Recurse(&start);
}

void ThrowOut() {
   throw std::runtime_error("lost");
}

void Trap() {
   __builtin_trap();
}

void ReachBreakpoint() {
   raise(SIGTRAP);
}

}  // namespace

TEST(ThreadControlDeathTest, TurnsFaultsOfPoolThreadsIntoPanics) {
   // This style starts the test program anew for each child instead of going on from a bare fork,
   // which matters because the cases start threads.
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   const struct {
      void (*function)();
      const char* report;
   } cases[] = {
         {WriteToNull,
          "Win32 exception: Access Violation \\(0xc0000005\\)\n"
          "   Write \\(1\\) at address 0000000000000000\n   rip: 0"},
         {DivideByZero, "Win32 exception: Divide by zero \\(0xc0000094\\)\n   rip: "},
         {Trap, "Win32 exception: Unknown exception \\(0xc000001d\\)\n"},
         {OverflowStack, "Win32 exception: Stack overflow \\(0xc00000fd\\)\n"},
         {ThrowOut, "TerminateHandler called: std::runtime_error\\(lost\\)"},
         {abort, "Win32 exception: Abort \\(0x40000015\\)\n   rip: "},
   };
   for (const auto& item : cases) {
      EXPECT_EXIT(RunOnThread(true, item.function), testing::ExitedWithCode(255), item.report);
   }
   // A breakpoint is no panic: the function returns and the child exits with 0.
   EXPECT_EXIT(RunOnThread(true, ReachBreakpoint), testing::ExitedWithCode(0), "");
   // The host may know what to do about a fault that has no name here.
   EXPECT_EXIT(
         {
            signal(SIGILL, [](int) { _Exit(7); });
            RunOnThread(true, Trap);
         },
         testing::ExitedWithCode(7), "");
}

TEST(ThreadControlDeathTest, LeavesOtherThreadsToTheHost) {
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   // Death by the signal itself, instead of exit code 255, shows that no panic stepped in.
   EXPECT_EXIT(RunOnThread(false, WriteToNull), testing::KilledBySignal(SIGSEGV), "");
   EXPECT_EXIT(RunOnThread(false, ThrowOut), testing::KilledBySignal(SIGABRT), "");
   // The host's handler is set before Configure installs its own, and must still get the fault.
   EXPECT_EXIT(
         {
            signal(SIGSEGV, [](int) { _Exit(7); });
            RunOnThread(false, WriteToNull);
         },
         testing::ExitedWithCode(7), "");
}

#endif
