/*
 * Watches the process's resident pages to see that BurstMemory gives free memory back after a
 * burst, but not after a little work.
 */
#include "tarvex/pool/burst_memory.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

#include "tarvex/testing/resident_pages.h"

namespace Tarvex::System {
namespace {

TEST(BurstMemoryTest, GoesBackWhenTheBurstIsOver) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
   GTEST_SKIP() << "The sanitizers keep free memory themselves";
#endif
   constexpr int64_t kPages = 16384;  // of 4 KB
   std::vector<std::unique_ptr<char[]>> blocks;
   // 32768 blocks of 2048 bytes fill 64 MB, which is kPages pages.
   for (int64_t i = 0; i < 2 * kPages; ++i) {
      blocks.push_back(std::make_unique<char[]>(2048));
   }
   const int64_t before = GetResidentPages();
   blocks.erase(blocks.begin(), blocks.end() - 1);  // the last one keeps the heap from shrinking
   boost::asio::io_context service;
   BurstMemory memory(service, std::chrono::milliseconds(1));
   const auto work = [&](int32_t reports) {
      for (int32_t i = 0; i < reports; ++i) {
         memory.Report();
      }
      // A service that has run out of work is stopped, and would not run again without this.
      service.restart();
      service.run();  // until the timer has seen that nothing comes any more
   };

   work(1);
   EXPECT_GT(GetResidentPages(), before - kPages / 2) << "given back without a burst";
   // The first look sees 100 reports, a burst; the next sees none and starts the thread that gives
   // memory back, hence the polling below.
   work(100);
   for (int i = 0; i < 1000 && GetResidentPages() > before - kPages / 2; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
   }
   EXPECT_LT(GetResidentPages(), before - kPages / 2);
}

}  // namespace
}  // namespace Tarvex::System
