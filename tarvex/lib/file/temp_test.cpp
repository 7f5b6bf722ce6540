/*
 * Tests the private directories and temporary files on the real file system. The fixture makes a
 * new folder for each test and points TMPDIR at it, so that the results land there. The tests then
 * remove, replace or open up what was made, partly from other processes or as another user, and
 * check names, modes and errors.
 */
#include "tarvex/lib/file/temp.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <string>

#include "tarvex/lib/file/file_internal.h"
#include "tarvex/lib/file/safe_directory.h"
#include "tarvex/testing/without_root.h"

namespace {

class Temp : public testing::Test {
protected:
   Temp() {
      // Writes the final name over the six X's in place, so it must come before the text is put
      // into TMPDIR.
      mkdtemp(_folder.data());
      setenv("TMPDIR", _folder.c_str(), 1);
   }
   ~Temp() override {
      unsetenv("TMPDIR");
      std::filesystem::remove_all(_folder);
   }

   std::string _folder = testing::TempDir() + "temp.XXXXXX";
};

// Frees the text and turns null into a visible "(null)", so that a failed call shows up as a
// mismatch.
std::string Take(char* text) {
   std::string result = text ? text : "(null)";
   free(text);
   return result;
}

mode_t ModeOf(const std::string& path) {
   struct stat status {};
   // Looks at the path itself and does not follow a link. If it fails, the zeroed status gives
   // mode 0.
   lstat(path.c_str(), &status);
   return status.st_mode & 0777;
}

}  // namespace

TEST_F(Temp, PrivateDirectoriesAreRefusedWhenOthersCouldReachIn) {
   std::string safe = _folder + "/safe";
   ASSERT_TRUE(W32Util_MakeSafeDirectory((safe + "/").c_str()));
   EXPECT_EQ(ModeOf(safe), 0700u);
   EXPECT_FALSE(W32Util_MakeSafeDirectory(safe.c_str()));
   EXPECT_TRUE(W32Util_IsDirectorySafe((safe + "/").c_str()));

   symlink(safe.c_str(), (_folder + "/link").c_str());
   // With a slash at the end the system would follow the link, so the slash must be cut off before
   // the test.
   EXPECT_FALSE(W32Util_IsDirectorySafe((_folder + "/link/").c_str()));
   // Write permission for the group alone or for others alone is enough for a refusal.
   for (mode_t mode : {0720, 0702, 0777}) {
      chmod(safe.c_str(), mode);
      EXPECT_FALSE(W32Util_IsDirectorySafe(safe.c_str())) << std::oct << mode;
   }
   chmod(safe.c_str(), 0700);
   // Only root can give the directory away, so other users skip this part.
   if (geteuid() == 0 && chown(safe.c_str(), 65534, 65534) == 0) {
      EXPECT_FALSE(W32Util_IsDirectorySafe(safe.c_str()));
   }
}

TEST_F(Temp, TheDirectoryIsTestedEachTime) {
   std::string first = Take(File_GetSafeTmpDir(false));
   EXPECT_TRUE(first.starts_with(_folder + "/ostrel-")) << first;
   EXPECT_EQ(ModeOf(first), 0700u);
   std::filesystem::remove(first);
   EXPECT_EQ(Take(File_GetSafeTmpDir(false)), first);
   EXPECT_EQ(ModeOf(first), 0700u);

   // Someone else was there first.
   std::filesystem::remove(first);
   // The link takes the fixed name, so the next directory must get a dash and a number behind it.
   symlink("/", first.c_str());
   std::string second = Take(File_GetSafeTmpDir(false));
   EXPECT_TRUE(second.starts_with(first + "-")) << second;
   EXPECT_TRUE(W32Util_IsDirectorySafe(second.c_str()));
}

// Each child waits at the pipe until its last writing end is closed, so that all four ask for the
// directory at nearly the same time.
TEST_F(Temp, ProcessesThatStartTogetherShareTheDirectory) {
   for (int round = 0; round < 50; ++round) {
      const std::string parent = _folder + "/" + std::to_string(round);
      std::filesystem::create_directory(parent);
      setenv("TMPDIR", parent.c_str(), 1);
      int gate[2];
      ASSERT_EQ(pipe(gate), 0);
      for (int i = 0; i < 4; ++i) {
         if (fork() == 0) {
            char end;
            // A child that kept its copy of the writing end open would hold back itself and the
            // others.
            close(gate[1]);
            _exit(read(gate[0], &end, 1) == 0 && File_GetSafeTmpDir(false) ? 0 : 1);
         }
      }
      close(gate[0]);
      close(gate[1]);
      for (int status; wait(&status) > 0;) {
         EXPECT_EQ(status, 0);
      }
      // Those that lost the race must take the winner's directory and not make a second one.
      EXPECT_EQ(std::distance(std::filesystem::directory_iterator(parent), {}), 1);
   }
}

TEST_F(Temp, AUserWithoutDataFoldersGetsOneWhereTheUsualIsMissing) {
   setenv("TMPDIR", (_folder + "/gone").c_str(), 1);
   const char* before = getenv("XDG_DATA_HOME");
   // Copied because setenv may make the pointer from getenv invalid.
   const std::string own = before ? before : "";
   setenv("XDG_DATA_HOME", (_folder + "/home/data").c_str(), 1);
   EXPECT_EQ(Take(FileGetTmpDir(false)), _folder + "/home/data/Temp");
   own.empty() ? unsetenv("XDG_DATA_HOME") : setenv("XDG_DATA_HOME", own.c_str(), 1);
}

TEST_F(Temp, AnotherUsersThreadGetsADirectoryThatItCanUse) {
   chmod(_folder.c_str(), 0777);
   // Leaves this user's directory remembered, which the other user's thread must then not be
   // given.
   Take(File_GetSafeTmpDir(false));
   RunWithoutRoot([&] {
      const std::string own = Take(File_GetSafeTmpDir(false));
      EXPECT_EQ(access(own.c_str(), W_OK), 0) << own;
   });
}

TEST_F(Temp, FilesAreForTheCallerAlone) {
   char* path = nullptr;
   int file = File_MakeSafeTempFile((_folder + "/tag").c_str(), &path);
   std::string first = Take(path);
   ASSERT_GE(file, 0);
   close(file);
   EXPECT_TRUE(first.starts_with(_folder + "/tag")) << first;
   EXPECT_EQ(ModeOf(first), 0600u);
   // Files get odd numbers, and the last digit shows that for the whole number.
   EXPECT_EQ((first.back() - '0') % 2, 1);

   EXPECT_EQ(File_MakeSafeTempFile((_folder + "/missing/tag").c_str(), &path), -1);
   EXPECT_EQ(path, nullptr);
   EXPECT_EQ(errno, ENOENT);
}
