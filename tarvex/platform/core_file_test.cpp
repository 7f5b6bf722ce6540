/*
 * Checks on real files which members of a numbered series survive when a new one is made, and with
 * a busy thread that it stands still between StopOtherThreads and ReleaseOtherThreads. Sanitized
 * builds leave out the second test, since nothing is halted there.
 */
#include "tarvex/platform/core_file.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <thread>

#include "tarvex/platform/file.h"
#include "tarvex/platform/thread.h"

using namespace Tarvex;

TEST(CoreFile, TheNewestOfASeriesStay) {
   namespace fs = std::filesystem;
   std::string folder = testing::TempDir() + "core_file.XXXXXX";
   mkdtemp(folder.data());
   for (const char* name : {"app-1.core", "app-2.core.gz", "app-3.core", "app-20261224.core"}) {
      std::ofstream(folder + "/" + name) << name;
   }
   // Four with the new one: the highest number, 20261224, makes it 20261225, and of the older ones
   // 20261224, 3 and 2 stay while 1 goes.
   const Platform::FileDescriptor made(
         Platform::CreateNumberedFile(folder.c_str(), "app-", ".core", 4));
   EXPECT_TRUE(made);
   std::set<std::string> names;
   for (const auto& entry : fs::directory_iterator(folder)) {
      names.insert(entry.path().filename());
   }
   EXPECT_EQ(names, (std::set<std::string>{"app-2.core.gz", "app-3.core", "app-20261224.core",
                                           "app-20261225.core"}));
   fs::remove_all(folder);
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

TEST(CoreFile, HaltedThreadsDoNothingUntilTheyAreReleased) {
   std::atomic<int64_t> work{0};
   std::atomic<bool> isOver{false};
   std::thread worker([&] {
      while (!isOver) {
         ++work;
      }
   });
   // A worker that had not begun to count would seem halted in any case.
   while (work == 0) {
   }
   Platform::StopOtherThreads();
   const int64_t done = work;
   Platform::Sleep(std::chrono::milliseconds(50));
   const int64_t doneLater = work;
   // Before the check, as reporting a failure may take locks that a halted thread holds.
   Platform::ReleaseOtherThreads();
   EXPECT_EQ(done, doneLater);
   // Ends only once the worker counts again, which proves the release.
   while (work == done) {
   }
   isOver = true;
   worker.join();
}

#endif
