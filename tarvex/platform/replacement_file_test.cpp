#include "tarvex/platform/replacement_file.h"

#include <filesystem>

#include "tarvex/platform/error.h"
#include "tarvex/testing/child_process.h"

using namespace Tarvex::Platform;

namespace {

class ReplacementFileTest : public ChildProcessTest {
protected:
   static bool Write(ReplacementFile& file, const std::string& text) {
      size_t done = 0;
      return WriteFile(file.Get(), text.data(), text.size(), done);
   }

   const std::string _target = _folder + "/target";
};

TEST_F(ReplacementFileTest, KilledWritersLeaveOneRemnantThatTheNextRemoves) {
   for (int i = 0; i < 3; ++i) {
      EXPECT_EQ(0, Run([&] {
                   ReplacementFile file;
                   _Exit(file.Open(_target, 0600, true) && Write(file, "a secret") ? 0 : 1);
                }));
   }
   EXPECT_EQ(List("."), (std::vector<std::string>{"output", "target.tmp"}));
   ReplacementFile file;
   ASSERT_TRUE(file.Open(_target, 0600, true));
   ASSERT_TRUE(Write(file, "new"));
   ASSERT_TRUE(file.Commit());
   EXPECT_EQ(List("."), (std::vector<std::string>{"output", "target"}));
   EXPECT_EQ(Read("target"), "new");
}

TEST_F(ReplacementFileTest, NobodyReadsTheNewContentsByAFileLaidOutForThem) {
   std::filesystem::create_symlink("elsewhere", _target + ".tmp");
   ASSERT_TRUE(ReplacementFile().Open(_target, 0600, true));
   EXPECT_TRUE(List(".").empty());
   const FileDescriptor strangers =
         OpenFile(_target + ".tmp", kOpenRead | kOpenWrite, OpenAction::kCreateNew, 0666);
   ReplacementFile file;
   ASSERT_TRUE(file.Open(_target, 0600, true));
   ASSERT_TRUE(Write(file, "a secret"));
   FileStatus status;
   ASSERT_TRUE(GetFileStatus(strangers.Get(), status));
   EXPECT_EQ(status.size, 0u);
   ASSERT_TRUE(file.Commit());
   ASSERT_TRUE(GetFileStatus(_target, status));
   EXPECT_EQ(status.mode & 0777, 0600u);
}

TEST_F(ReplacementFileTest, WritersTakeTurns) {
   ReplacementFile first, second;
   ASSERT_TRUE(first.Open(_target, 0600, false));
   EXPECT_FALSE(second.Open(_target, 0600, false));
   EXPECT_EQ(GetLastError(), kErrorLockViolation);
   first.Abandon();
   EXPECT_TRUE(List(".").empty());
   EXPECT_TRUE(second.Open(_target, 0600, false));
}

}  // namespace
