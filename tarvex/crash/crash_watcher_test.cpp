/*
 * Small shell scripts play the watcher, to show which arguments arrive and how an early and a late
 * end are logged.
 */
#include "tarvex/crash/crash_watcher.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex::System;

TEST(CrashWatcher, GetsItsArgumentsWholeAndIsReportedWhenItEnds) {
   std::string folder = "/tmp/crash watcher.XXXXXX";
   // mkdtemp fills in the X's in place. The space in the name would split an argument that is not
   // passed whole.
   folder = mkdtemp(folder.data());
   const std::string watcher = folder + "/watcher";
   // printf repeats its format for each argument, so a "|" marks where each one ends. The second
   // argument must arrive intact for the file to be found.
   std::ofstream(watcher) << "#!/bin/sh\nprintf '%s|' \"$@\" > \"$2/arguments\"\nexit 3\n";
   std::filesystem::permissions(watcher, std::filesystem::perms::owner_all);

   const CapturedLog log;
   EXPECT_FALSE(StartCrashWatcher(watcher, folder, "log; \xFF \"$HOME\""));
   ASSERT_TRUE(WaitUntil([&] { return !log.Lines().empty(); }));
   EXPECT_FALSE(StartCrashWatcher(folder + "/none", folder, folder));

   std::string arguments;
   std::getline(std::ifstream(folder + "/arguments"), arguments);
   // The unchanged quotes and $HOME show that no shell has expanded the arguments.
   EXPECT_EQ(arguments, std::to_string(getpid()) + "|" + folder + "|log; ? \"$HOME\"|");
   const std::vector<std::string> lines = log.Lines();
   ASSERT_EQ(lines.size(), 2u);
   EXPECT_EQ(lines[0], "warning Default: crashhandler.cpp: watcher exited with exit code 3");
   EXPECT_EQ(lines[1].find("warning Default: crashhandler.cpp: watcher " + folder + "/none did"),
             0u);

   // Later, too.
   std::ofstream(watcher) << "#!/bin/sh\nsleep 0.2\nexit 4\n";
   // This script outlasts the 100 ms wait, so the background thread has to report it.
   EXPECT_FALSE(StartCrashWatcher(watcher, folder, folder));
   ASSERT_TRUE(WaitUntil([&] { return log.Lines().size() >= 3; }));
   EXPECT_EQ(log.Lines().back(),
             "warning Default: crashhandler.cpp: watcher exited with exit code 4");
   std::filesystem::remove_all(folder);
}
