/*
 * Checks the path functions with tables of inputs and expected results: first those that work on
 * text alone, then AbsolutePath on real folders and links, and last the way through the drive
 * table to native paths. The tables also hold the borderline cases, such as native names with a
 * backslash and relative paths that would turn into drives.
 */
#include "tarvex/platform/path.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <algorithm>
#include <filesystem>
#include <string>

#include "tarvex/platform/error.h"

using namespace Tarvex::Platform;

TEST(Path, BothFormsAreTakenApartAndNormalised) {
   struct Case {
      const char* path;
      const char* parent;
      const char* name;
      const char* normal;
   };
   // ParentPath only cuts the text and keeps each "..", whereas NormalisePath folds them: in
   // "/a//./b/../../../c" the first two take back "b" and "a", the third finds only the root, and
   // "/c" remains.
   const Case cases[] = {
         {"/", "/", "", "/"},
         {"/a", "/", "a", "/a"},
         {"/a/b/", "/a", "b", "/a/b"},
         {"/a//./b/../../../c", "/a//./b/../../..", "c", "/c"},
         {"/a/b\\c", "/a", "b\\c", "/a/b\\c"},
         {"a", "", "a", "a"},
         {"a/..", "a", "..", "."},
         {"../a", "..", "a", "../a"},
         {"./\\a\\b", ".", "\\a\\b", "./\\a\\b"},
         {"a/../C:/b", "a/../C:", "b", "./C:/b"},
         {"C:", "C:", "", "C:"},
         {"C:\\", "C:\\", "", "C:\\"},
         {"C:/a\\b", "C:/a", "b", "C:\\a\\b"},
         {"C:\\..\\a", "C:\\..", "a", "C:\\a"},
         {"a\\b", "a", "b", "a\\b"},
         {"\\\\server\\share", "\\\\server\\share", "", "\\\\server\\share"},
         {"\\\\server\\share\\a", "\\\\server\\share\\", "a", "\\\\server\\share\\a"},
         {"\\\\?\\C:\\a", "\\\\?\\C:\\", "a", "\\\\?\\C:\\a"},
   };
   for (const Case& c : cases) {
      SCOPED_TRACE(c.path);
      EXPECT_EQ(ParentPath(c.path), c.parent);
      EXPECT_EQ(PathName(c.path), c.name);
      EXPECT_EQ(NormalisePath(c.path), c.normal);
   }
}

TEST(Path, AnAbsolutePathNamesTheSameFile) {
   namespace fs = std::filesystem;
   // Links resolve to real paths, so the folder's own name must be free of links for the
   // comparisons to hold.
   std::string folder = fs::canonical(testing::TempDir()) / "path.XXXXXX";
   // Replaces the six X in place, after which `folder` names the new folder.
   mkdtemp(folder.data());
   fs::create_directories(folder + "/releases/42/www");
   fs::create_directory(folder + "/app");
   // The target counts from the link's own folder, so "current/.." is "releases" and not "app".
   fs::create_directory_symlink("../releases/42", folder + "/app/current");
   // A link to nothing has no real path, so ".." after it falls back to the text.
   fs::create_directory_symlink("nothing", folder + "/app/gone");
   const struct {
      const char* path;
      const char* absolute;
   } cases[] = {
         {"/app/current/../old", "/releases/old"},
         {"/app/x/../current/../../app//./a", "/app/a"},
         {"/app/current/www/..", "/app/current"},  // follows the link when that is switched
         {"/app/gone/../a", "/app/a"},
         {"/missing/../a..b/..", ""},
   };
   for (const auto& c : cases) {
      EXPECT_EQ(AbsolutePath(folder + c.path), folder + c.absolute);
   }
   std::string drive = "C:" + folder + "\\releases\\old";
   // Even the part taken from the link's target must come out with backslashes.
   std::replace(drive.begin(), drive.end(), '/', '\\');
   EXPECT_EQ(AbsolutePath("C:" + folder + "\\app\\current\\..\\old"), drive);
   fs::remove_all(folder);
}

TEST(Path, JoiningKeepsTheForm) {
   EXPECT_EQ(JoinPath("/", "/a"), "/a");
   EXPECT_EQ(JoinPath("/a/", "b"), "/a/b");
   EXPECT_EQ(JoinPath("a", "b"), "a/b");
   EXPECT_EQ(JoinPath("C:", "a"), "C:\\a");
   EXPECT_EQ(JoinPath("C:\\a", "b"), "C:\\a\\b");
   EXPECT_EQ(JoinPath("", "b"), "b");
}

TEST(Path, DrivesBecomeNativeThroughTheTable) {
   MapDrive('Q', "/mnt/q");
   struct Case {
      std::string path;
      const char* native;
      int error;
   };
   const Case cases[] = {
         {"/a/b\\c", "/a/b\\c", 0},
         {"C:\\a\\b", "/a/b", 0},
         {"c:/", "/", 0},
         {"C:", "/", 0},
         {"q:\\a", "/mnt/q/a", 0},
         {"\\\\?\\C:\\a", "/a", 0},
         {"a\\b", "a/b", 0},
         {"D:\\a", "", 3},
         {"\\\\server\\share\\a", "", 53},
         {"\\\\?\\UNC\\server\\share\\a", "", 53},
         {"C:\\" + std::string(257, 'a'), "", 206},
         {std::string("/a\0b", 4), "", 87},
   };
   for (const Case& c : cases) {
      SCOPED_TRACE(c.path);
      std::string native;
      // Success does not reset the last error, so a value from the case before would remain.
      SetLastError(0);
      EXPECT_EQ(ToNativePath(c.path, native), c.error == 0);
      EXPECT_EQ(native, c.native);
      EXPECT_EQ(GetLastError(), c.error);
   }
   // The table belongs to the whole process; an empty directory removes the drive again.
   MapDrive('Q', "");
   std::string native;
   EXPECT_FALSE(ToNativePath("Q:\\a", native));
}
