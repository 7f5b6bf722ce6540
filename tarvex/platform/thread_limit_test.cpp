#include "tarvex/platform/thread_limit.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "tarvex/testing/folder.h"

using namespace Tarvex::Platform;

namespace {

class ThreadLimit : public FolderTest {
protected:
   void Write(const std::string& path, const std::string& text) {
      const std::filesystem::path file = _folder + "/" + path;
      std::filesystem::create_directories(file.parent_path());
      std::ofstream(file) << text;
   }
   int64_t Get() { return GetGroupThreadLimit(_folder + "/"); }
};

}  // namespace

TEST_F(ThreadLimit, IsTheLowestOfTheGroupsAboveTheProcess) {
   EXPECT_EQ(Get(), INT64_MAX);
   Write("proc/self/cgroup", "0::/system.slice/shop.service\n");
   EXPECT_EQ(Get(), INT64_MAX);
   Write("sys/fs/cgroup/system.slice/shop.service/pids.max", "max\n");
   EXPECT_EQ(Get(), INT64_MAX);
   Write("sys/fs/cgroup/system.slice/pids.max", "700\n");
   EXPECT_EQ(Get(), 700);
   Write("sys/fs/cgroup/system.slice/shop.service/pids.max", "60\n");
   EXPECT_EQ(Get(), 60);
}

// Older systems have a hierarchy for each controller. A container is shown its own group as the
// root, beside the path that it has outside.
TEST_F(ThreadLimit, IsFoundInAContainerOfAnOlderSystem) {
   Write("proc/self/cgroup", "\n9:cpu,cpuacct:/box/1\n8:pids:/box/1\n0::/\n");
   Write("sys/fs/cgroup/cpu/box/1/pids.max", "5\n");
   Write("sys/fs/cgroup/pids/pids.max", "90\n");
   EXPECT_EQ(Get(), 90);
}
