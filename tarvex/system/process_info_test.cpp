#include "tarvex/system/process_info.h"

#include <chrono>
#include <filesystem>

#include "tarvex/core/exception.h"
#include "tarvex/testing/folder.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class ProcessInfo : public FolderTest {
protected:
   ~ProcessInfo() override { SetCurrentWorkingDirectory(_before); }

   const std::string _before = GetCurrentWorkingDirectory();
};

}  // namespace

TEST_F(ProcessInfo, TheWorkingDirectoryMoves) {
   SetCurrentWorkingDirectory(_folder);
   EXPECT_TRUE(std::filesystem::equivalent(GetCurrentWorkingDirectory(), _folder));
   SetCurrentWorkingDirectory("C:\\");
   EXPECT_EQ(GetCurrentWorkingDirectory(), "/");
   for (const auto& [path, code] : {std::pair(Path("missing"), 2), {Path("missing/a"), 3}}) {
      try {
         SetCurrentWorkingDirectory(path);
         ADD_FAILURE();
      } catch (const SystemException& error) {
         EXPECT_EQ(error.ErrorId(), code);
      }
   }
   SetCurrentWorkingDirectory(_folder);
   std::filesystem::remove(_folder);
   EXPECT_THROW(GetCurrentWorkingDirectory(), SystemException);
}

TEST_F(ProcessInfo, SleepsWholeMilliseconds) {
   const auto start = std::chrono::steady_clock::now();
   UncheckedSleep(-5'000'000);
   UncheckedSleep(2'500);
   EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(2));
}
