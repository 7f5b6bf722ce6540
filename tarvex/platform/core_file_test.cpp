#include "tarvex/platform/core_file.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "tarvex/platform/thread.h"

using namespace Tarvex;

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(CoreFile, HaltedThreadsDoNothingUntilTheyAreReleased) {
   std::atomic<int64_t> work{0};
   std::atomic<bool> isOver{false};
   std::thread worker([&] {
      while (!isOver) {
         ++work;
      }
   });
   while (work == 0) {
   }
   Platform::StopOtherThreads();
   const int64_t done = work;
   Platform::Sleep(std::chrono::milliseconds(50));
   const int64_t doneLater = work;
   Platform::ReleaseOtherThreads();
   EXPECT_EQ(done, doneLater);
   while (work == done) {
   }
   isOver = true;
   worker.join();
}

#endif
