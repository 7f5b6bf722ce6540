/*
 * Puts savers into a folder where remnants of ended processes, links, a pipe, directories and
 * other users' files already lie under the temporary name, and checks what ends up in the target's
 * place. Each ReplacementFile is opened through a helper whose time is over at once, so a busy
 * name shows as a failure and not as a wait. Cases that hang on file permissions run without root,
 * and those that need a second owner run only as root.
 */
#include "tarvex/platform/replacement_file.h"

#include <sys/resource.h>
#include <sys/stat.h>

#include <filesystem>

#include "tarvex/platform/error.h"
#include "tarvex/testing/child_process.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex::Platform;

namespace {

class ReplacementFileTest : public ChildProcessTest {
protected:
   // The bodies given to RunWithoutRoot may run as a user who did not make the folder, yet must
   // create, rename and remove files in it.
   ReplacementFileTest() { std::filesystem::permissions(_folder, std::filesystem::perms::all); }

   // With no time to wait, the first pass of ReplacementFile::Open is its last too: it never
   // sleeps, and ClearName gets isLast as true.
   static bool Open(ReplacementFile& file, const std::string& target) {
      return file.Open(target, 0600, Deadline(std::chrono::seconds(0)));
   }
   static bool Write(ReplacementFile& file, const std::string& text) {
      size_t done = 0;
      return WriteFile(file.Get(), text.data(), text.size(), done);
   }
   // Must match what ReplacementFile::Open builds: user 1000 gets "target.1000.tmp". The user is
   // asked for on each call, so the name is also right after a change of user.
   std::string NewName() const { return "target." + std::to_string(geteuid()) + ".tmp"; }
   std::string NewPath() const { return _folder + "/" + NewName(); }

   const std::string _target = _folder + "/target";
};

TEST_F(ReplacementFileTest, KilledWritersLeaveOneRemnantThatTheNextRemoves) {
   RunWithoutRoot([this] {
      // A remnant with 0400 cannot be opened for writing, one with 0200 not for reading; ClearName
      // needs both of its attempts to lock them.
      for (const uint32_t mode : {0600, 0400, 0200}) {
         EXPECT_EQ(0, Run([&] {
                      ReplacementFile file;
                      const bool isWritten = Open(file, _target) && Write(file, "a secret");
                      // _Exit runs no destructors, so Abandon does not remove the file. It stays
                      // behind as after a kill, while its lock ends with the process.
                      _Exit(isWritten && fchmod(file.Get(), mode) == 0 ? 0 : 1);
                   }));
      }
      EXPECT_EQ(List("."), (std::vector<std::string>{"output", NewName()}));
      ReplacementFile file;
      ASSERT_TRUE(Open(file, _target));
      ASSERT_TRUE(Write(file, "new"));
      ASSERT_TRUE(file.Commit());
      EXPECT_EQ(List("."), (std::vector<std::string>{"output", "target"}));
      EXPECT_EQ(Read("target"), "new");
   });
}

TEST_F(ReplacementFileTest, WhatOthersLayUnderTheNameIsNeitherUsedNorInTheWay) {
   const std::string other = _folder + "/other";
   std::ofstream(other) << "dear";
   const std::function<int(const char*)> strange[] = {
         [&](const char* path) { return symlink("other", path); },
         [&](const char* path) { return symlink("missing", path); },
         [&](const char* path) { return link(other.c_str(), path); },
         [&](const char* path) { return mkfifo(path, 0666); },
         [&](const char* path) { return mkdir(path, 0777); },
         [&](const char* path) { return mknod(path, S_IFREG | 0666, 0); },
   };
   for (const auto& lay : strange) {
      SCOPED_TRACE(&lay - strange);
      ASSERT_EQ(lay(NewPath().c_str()), 0);
      // Where the thing can be opened, this stands for somebody who still reads it while the saver
      // works.
      const FileDescriptor held = OpenFile(NewPath(), kOpenRead | kOpenRegular, OpenAction::kOpen);
      ReplacementFile file;
      ASSERT_TRUE(Open(file, _target));
      ASSERT_TRUE(Write(file, "a secret"));
      FileStatus status;
      // "a secret" has 8 bytes. That size behind the old descriptor would mean that the text went
      // into the file that lay there, and not into a new one.
      EXPECT_TRUE(!held || (GetFileStatus(held.Get(), status) && status.size != 8));
      ASSERT_TRUE(file.Commit());
      EXPECT_EQ(Read("target"), "a secret");
      EXPECT_EQ(std::filesystem::status(_target).permissions(), std::filesystem::perms(0600));
      EXPECT_EQ(Read("other"), "dear");
      EXPECT_EQ(List("."), (std::vector<std::string>{"other", "target"}));
   }
   // A directory with contents cannot be removed in one step, so Remove renames it, with a random
   // number behind the name.
   ASSERT_TRUE(std::filesystem::create_directories(NewPath() + "/full"));
   ReplacementFile beside;
   EXPECT_TRUE(Open(beside, _target) && beside.Commit());
   EXPECT_EQ(List(".").size(), 3U);  // it has moved aside
   for (const std::string& name : List(".")) {
      if (name.starts_with(NewName())) {
         std::filesystem::remove_all(_folder + "/" + name);
      }
   }
   if (geteuid() == 0) {
      // Another user's, who keeps it locked.
      ASSERT_EQ(mknod(NewPath().c_str(), S_IFREG | 0666, 0), 0);
      // Now the lock below is a stranger's, and since the helper's only pass is the last one,
      // ClearName removes the file in spite of it.
      ASSERT_EQ(chown(NewPath().c_str(), kNobody, kNobody), 0);
      const FileDescriptor held = OpenFile(NewPath(), kOpenRead, OpenAction::kOpen);
      ASSERT_TRUE(LockOpenFile(held.Get(), true));
      ReplacementFile file;
      EXPECT_TRUE(Open(file, _target) && file.Commit());
      // Another user's, which cannot even be opened.
      const std::string theirs = _target + '.' + std::to_string(kNobody) + ".tmp";
      // Mode 0 shuts out all but root, so ClearName must go by the owner it reads from the path.
      ASSERT_EQ(mknod(theirs.c_str(), S_IFREG, 0), 0);
      RunWithoutRoot([this] {
         ReplacementFile file;
         EXPECT_TRUE(Open(file, _target) && file.Commit());
      });
      EXPECT_EQ(List("."), (std::vector<std::string>{"other", "target"}));
   }
}

TEST_F(ReplacementFileTest, WritersOfOneUserTakeTurns) {
   ReplacementFile first, second;
   ASSERT_TRUE(Open(first, _target));
   // The lock belongs to the open file and not to the process, so it holds between two savers in
   // one process too.
   EXPECT_FALSE(Open(second, _target));
   EXPECT_EQ(GetLastError(), kErrorLockViolation);
   first.Abandon();
   EXPECT_TRUE(List(".").empty());
   EXPECT_TRUE(Open(second, _target));
   // Without a descriptor nobody can see whether it is a remnant.
   EXPECT_EQ(kErrorTooManyOpenFiles, Run([&] {
                // The limit counts for the child alone. Create then fails for want of a
                // descriptor, which Open does not take for a busy name: it gives up at once and
                // leaves the second saver's file alone.
                const rlimit none{0, 0};
                setrlimit(RLIMIT_NOFILE, &none);
                _Exit(Open(first, _target) ? 0 : GetLastError());
             }));
   EXPECT_TRUE(second.Commit());
}

}  // namespace
