#include "tarvex/lib/file/file.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <string>

#include "tarvex/lib/file/file_internal.h"
#include "tarvex/platform/error.h"

using Tarvex::Platform::GetLastError;

namespace {

class File : public testing::Test {
protected:
   File() { mkdtemp(_folder.data()); }
   ~File() override { std::filesystem::remove_all(_folder); }

   std::string Path(const std::string& name) { return _folder + "/" + name; }
   void Put(const std::string& name) { std::ofstream(Path(name)) << "text"; }

   std::string _folder = testing::TempDir() + "lib_file.XXXXXX";
};

}  // namespace

TEST_F(File, FailuresHaveTheirNumbers) {
   std::filesystem::create_directories(Path("full/folder"));
   Put("f");
   std::string longName = Path(std::string(300, 'a'));
   EXPECT_EQ(FileDeletionRetry(Path("missing").c_str(), false, 0), 2);
   EXPECT_EQ(FileDeletionRetry(nullptr, false, 0), 14);
   EXPECT_EQ(GetLastError(), 487);
   EXPECT_EQ(FileRemoveDirectoryRetry(Path("full").c_str(), 0), 41);
   EXPECT_EQ(FileCreateDirectoryRetry(Path("full").c_str(), 0777, 0), 17);
   EXPECT_EQ(FileCreateDirectoryRetry(longName.c_str(), 0777, 0), 38);
   EXPECT_EQ(FileCreateDirectoryRetry(("C:\\" + std::string(300, 'a')).c_str(), 0777, 0), 38);
   EXPECT_EQ(FileMapErrorToErrno("test", 1450), 5);
   EXPECT_EQ(GetLastError(), 1450);
}

TEST_F(File, ADirectoryIsNotEnsuredWhereAFileStands) {
   Put("f");
   EXPECT_FALSE(File_EnsureDirectoryEx(Path("f").c_str()));
   EXPECT_FALSE(File_EnsureDirectoryEx(Path("missing/folder").c_str()));
   EXPECT_TRUE(File_EnsureDirectoryEx(Path("folder").c_str()));
   EXPECT_TRUE(File_EnsureDirectoryEx(Path("folder").c_str()));
}

TEST_F(File, AttributesTellKindSizeAndTime) {
   Put("f");
   FileData data;
   ASSERT_EQ(FileAttributesRetry(Path("f").c_str(), 0, &data), 0);
   EXPECT_EQ(data.size, 4u);
   EXPECT_EQ(data.type, 0);
   EXPECT_EQ(data.mode, 0666u);
   EXPECT_NEAR(data.writeTime / 1e7 - 11644473600.0, time(nullptr), 5);
   ASSERT_EQ(FileAttributesRetry(_folder.c_str(), 0, &data), 0);
   EXPECT_EQ(data.type, 1);
   EXPECT_EQ(data.mode, 0777u);
}

TEST_F(File, ListingGivesEveryNameOnce) {
   EXPECT_EQ(FileListDirectoryRetry(_folder.c_str(), 0, nullptr), 0);
   std::set<std::string> expected;
   for (int i = 0; i < 3000; ++i) {
      expected.insert("file" + std::to_string(i));
      Put("file" + std::to_string(i));
   }
   char** names = nullptr;
   ASSERT_EQ(FileListDirectoryRetry(_folder.c_str(), 0, &names), 3000);
   EXPECT_EQ(std::set<std::string>(names, names + 3000), expected);
   Util_FreeStringList(names, -1);

   FileWalk* walk = File_WalkDirectoryStart(_folder.c_str(), 0);
   char* name = nullptr;
   while (File_WalkDirectoryNext(walk, &name)) {
      free(name);
   }
   EXPECT_EQ(GetLastError(), 18);
   File_WalkDirectoryEnd(walk);
   EXPECT_EQ(File_WalkDirectoryStart(Path("file1").c_str(), 0), nullptr);
   EXPECT_EQ(FileListDirectoryRetry(Path("missing").c_str(), 0, nullptr), -1);
}
