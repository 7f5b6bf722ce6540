#include "tarvex/lib/file/path.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>
#include <string>

#include "tarvex/lib/host/product_state.h"
#include "tarvex/platform/process.h"
#include "tarvex/platform/settings.h"

namespace {

std::string Take(char* text) {
   std::string result = text ? text : "(null)";
   free(text);
   return result;
}

}  // namespace

TEST(Path, BothFormsAreSplit) {
   struct Case {
      const char* path;
      const char* volume;
      const char* directory;
      const char* base;
      const char* folder;  // of File_GetPathName
      const char* name;
   };
   const Case cases[] = {
         {"/", "", "/", "", "/", ""},
         {"/a", "", "/", "a", "/", "a"},
         {"/a//b", "", "/a//", "b", "/a", "b"},
         {"/a/b/", "", "/a/b/", "", "/a/b", ""},
         {"/a/b\\c", "", "/a/", "b\\c", "/a", "b\\c"},
         {"f.txt", "", "", "f.txt", "", "f.txt"},
         {"a\\b\\", "", "a\\b\\", "", "a\\b", ""},
         {"X:\\f.txt", "X:", "\\", "f.txt", "X:", "f.txt"},
         {"X:\\a/f", "X:", "\\a/", "f", "X:\\a", "f"},
         {"\\\\server\\share\\dir\\f.txt", "\\\\server\\share", "\\dir\\", "f.txt",
          "\\\\server\\share\\dir", "f.txt"},
         {"\\\\server\\share", "\\\\server\\share", "", "", "\\\\server", "share"},
   };
   for (const Case& c : cases) {
      SCOPED_TRACE(c.path);
      char* volume;
      char* directory;
      char* base;
      char* folder;
      char* name;
      File_SplitName(c.path, &volume, &directory, &base);
      File_GetPathName(c.path, &folder, &name);
      EXPECT_EQ(Take(volume), c.volume);
      EXPECT_EQ(Take(directory), c.directory);
      EXPECT_EQ(Take(base), c.base);
      EXPECT_EQ(Take(folder), c.folder);
      EXPECT_EQ(Take(name), c.name);
   }
}

TEST(Path, ASiblingKeepsTheFormOfItsPath) {
   struct Case {
      const char* path;
      const char* name;
      const char* extension;
      const char* sibling;
   };
   const Case cases[] = {
         {"/srv/a.cfg", "b", "log", "/srv/b.log"},
         {"/a.cfg", nullptr, "lck", "/a.lck"},
         {"/srv/a.cfg", "/x/b", nullptr, "/x/b"},
         {"/srv.d/a", nullptr, "lck", "/srv.d/a.lck"},
         {"D:\\srv\\a.cfg", "b", "log", "D:\\srv\\b.log"},
         {"D:\\srv\\a.cfg", nullptr, "lck", "D:\\srv\\a.lck"},
         {"srv\\a.cfg", "b", nullptr, "srv\\b"},
         {"a.cfg", nullptr, "lck", "a.lck"},
         {"a.cfg", nullptr, nullptr, "(null)"},
   };
   for (const Case& c : cases) {
      EXPECT_EQ(Take(Util_ComposeSiblingFileName(c.path, c.name, c.extension)), c.sibling);
   }
}

TEST(Path, AbsoluteAndFull) {
   struct Case {
      const char* path;
      bool absolute;
      bool full;
   };
   const Case cases[] = {{"/x", true, true},    {"/", true, true},
                         {"D:\\x", true, true}, {"\\\\server\\share", true, true},
                         {"\\x", false, true},  {"D:", false, false},
                         {"x/y", false, false}, {nullptr, false, false}};
   for (const Case& c : cases) {
      SCOPED_TRACE(c.path ? c.path : "null");
      EXPECT_EQ(Util_IsAbsolutePath(c.path), c.absolute);
      EXPECT_EQ(File_IsFullPath(c.path), c.full);
   }
}

TEST(Path, ReferencesAreExpanded) {
   setenv("PATH_TEST", "/t", 1);
   unsetenv("PATH_TEST_NO");
   std::string longName(300, 'N');
   std::string process = std::to_string(Tarvex::Platform::GetProcessId());
   const std::pair<std::string, std::string> cases[] = {
         {"$PATH_TEST/x", "/t/x"},
         {"a$PATH_TEST$PATH_TEST-", "a/t/t-"},
         {"$PATH_TEST_NO/x", "$PATH_TEST_NO/x"},
         {"$pid", process},
         {"a$", "a$"},
         {"~/x", "~/x"},
         {"$" + longName, "$" + longName},
         {std::string(100, '$'), "(null)"},
         {std::string(99, '$'), std::string(99, '$')},
   };
   for (const auto& [text, expanded] : cases) {
      EXPECT_EQ(Take(Util_ExpandString(text.c_str())), expanded);
   }
}

TEST(Path, CanonicalPaths) {
   EXPECT_EQ(Take(Util_GetCanonicalPath("/a/../b//c/")), "/b/c");
   EXPECT_EQ(Take(Util_GetCanonicalPath("d:/a\\b")), "D:\\a\\b");
   EXPECT_EQ(Take(Util_GetCanonicalPath("\\\\server\\share\\..\\a")), "\\\\server\\share\\..\\a");
   EXPECT_EQ(Take(Util_GetCanonicalPath("x:y")), "(null)");
   EXPECT_EQ(Take(Util_GetCanonicalPath("")), "(null)");
}

TEST(Path, DirectoriesFollowTheSettings) {
   std::string folder = testing::TempDir() + "path.XXXXXX";
   mkdtemp(folder.data());
   std::string key = ProductState_GetRegistryPath();
   Tarvex::Platform::SetSettingsDirectory(folder + "/settings");
   EXPECT_EQ(Take(Util_GetInstallDir()), "");
   EXPECT_EQ(Take(Util_GetInstallFilePath("x")), "");

   Tarvex::Platform::WriteSetting(key, "InstallPath", "/opt/x");
   EXPECT_EQ(Take(Util_GetInstallFilePath("y")), "/opt/x/y");
   Tarvex::Platform::WriteSetting(key, "InstallPath", "D:\\Prog");
   EXPECT_EQ(Take(Util_GetInstallDir()), "D:\\Prog\\");

   Tarvex::Platform::WriteSetting(key, "AppDataPath", folder + "/data");
   std::string product = folder + "/data/Ostrel/" + ProductState_GetName();
   EXPECT_EQ(Take(Util_GetProductAppDataFilePath("f")), product + "/f");
   EXPECT_TRUE(std::filesystem::is_directory(product));

   // A file stands where the directory should be.
   Tarvex::Platform::WriteSetting(key, "AppDataPath", folder + "/data/Ostrel/file");
   fclose(fopen((folder + "/data/Ostrel/file").c_str(), "w"));
   EXPECT_EQ(Take(Util_GetCommonAppDataDir()), "(null)");
   Tarvex::Platform::SetSettingsDirectory("");
   std::filesystem::remove_all(folder);
}
