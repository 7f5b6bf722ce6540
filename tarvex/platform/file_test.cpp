#include "tarvex/platform/file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <barrier>
#include <filesystem>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "tarvex/platform/error.h"

using namespace Tarvex::Platform;

namespace {

struct TemporaryFolder {
   TemporaryFolder() { path = mkdtemp(path.data()); }
   ~TemporaryFolder() { std::filesystem::remove_all(path); }
   std::string operator/(const std::string& name) const { return path + "/" + name; }

   std::string path = testing::TempDir() + "file.XXXXXX";
};

void Put(const std::string& path, const std::string& text) {
   FileDescriptor file = OpenFile(path, kOpenWrite, OpenAction::kCreateOrTruncate);
   size_t done = 0;
   ASSERT_TRUE(WriteFile(file.Get(), text.data(), text.size(), done));
}

std::string Get(const std::string& path) {
   char buffer[64];
   size_t done = 0;
   FileDescriptor file = OpenFile(path, kOpenRead, OpenAction::kOpen);
   return ReadFile(file.Get(), buffer, sizeof buffer, done) ? std::string(buffer, done) : "?";
}

}  // namespace

TEST(File, OpenersAreHeldOffByWhatOthersDeny) {
   TemporaryFolder folder;
   struct Case {
      uint32_t first;
      uint32_t second;
      bool allowed;
   };
   const Case cases[] = {
         {kOpenWrite, kOpenWrite, true},
         {kOpenRead | kOpenDenyWrite, kOpenRead | kOpenDenyWrite, true},
         {kOpenRead | kOpenDenyWrite, kOpenWrite, false},
         {kOpenWrite, kOpenRead | kOpenDenyWrite, false},
         {kOpenWrite | kOpenDenyWrite, kOpenRead, true},
         {kOpenWrite | kOpenDenyRead, kOpenRead, false},
         {kOpenRead, kOpenWrite | kOpenDenyRead, false},
   };
   for (const Case& c : cases) {
      SCOPED_TRACE(testing::Message() << c.first << " then " << c.second);
      Put(folder / "f", "kept");
      FileDescriptor first = OpenFile(folder / "f", c.first | kOpenShared, OpenAction::kOpen);
      ASSERT_TRUE(first);
      SetLastError(0);
      auto action = c.allowed ? OpenAction::kOpen : OpenAction::kCreateOrTruncate;
      EXPECT_EQ(bool(OpenFile(folder / "f", c.second | kOpenShared, action)), c.allowed);
      EXPECT_EQ(GetLastError(), c.allowed ? 0 : 32);
      first.Close();
      EXPECT_EQ(Get(folder / "f"), "kept");
   }
}

// Some programs lock a file as a whole, far beyond its end. That is no denial, and hides none.
TEST(File, OtherProgramsLocksDenyNothing) {
   TemporaryFolder folder;
   Put(folder / "f", "");
   const FileDescriptor other = OpenFile(folder / "f", kOpenRead | kOpenWrite, OpenAction::kOpen);
   const auto lock = [&](short type) {
      struct flock whole {};
      whole.l_type = type;
      return fcntl(other.Get(), F_OFD_SETLK, &whole) == 0;
   };
   const auto open = [&](uint32_t flags) {
      return OpenFile(folder / "f", flags | kOpenShared, OpenAction::kOpen);
   };
   ASSERT_TRUE(lock(F_RDLCK));
   {
      const FileDescriptor reader = open(kOpenRead | kOpenDenyWrite);
      EXPECT_TRUE(reader);
      EXPECT_TRUE(open(kOpenRead | kOpenDenyWrite));
      EXPECT_FALSE(open(kOpenWrite));
      EXPECT_FALSE(open(kOpenRead | kOpenDenyRead));
   }
   EXPECT_TRUE(open(kOpenWrite));
   ASSERT_TRUE(lock(F_WRLCK));
   EXPECT_TRUE(open(kOpenRead | kOpenWrite));
   EXPECT_FALSE(open(kOpenRead | kOpenDenyWrite));
   EXPECT_EQ(GetLastError(), 32);

   ASSERT_TRUE(lock(F_UNLCK));
   const FileDescriptor own = OpenFile(folder / "f", kOpenRead | kOpenWrite, OpenAction::kOpen);
   EXPECT_TRUE(lock(F_WRLCK)) << "what the library opens for itself keeps others out";
}

TEST(File, ReplacingKeepsTheOldFileOnFailure) {
   TemporaryFolder folder;
   Put(folder / "old", "old");
   EXPECT_FALSE(ReplaceFile(folder / "old", folder / "missing"));
   EXPECT_EQ(GetLastError(), 2);
   EXPECT_EQ(Get(folder / "old"), "old");

   Put(folder / "new", "new");
   ASSERT_TRUE(CreateDirectory(folder / "full"));
   Put(folder / "full/file", "");
   EXPECT_FALSE(ReplaceFile(folder / "full", folder / "new"));
   EXPECT_EQ(Get(folder / "new"), "new");

   EXPECT_TRUE(ReplaceFile(folder / "old", folder / "new"));
   EXPECT_EQ(Get(folder / "old"), "new");
   EXPECT_FALSE(CheckAccess(folder / "new", kAccessExists));
}

TEST(File, RenamingWithoutReplacingKeepsTheTarget) {
   TemporaryFolder folder;
   Put(folder / "a", "a");
   Put(folder / "b", "b");
   EXPECT_FALSE(RenameFile(folder / "a", folder / "b", false));
   EXPECT_EQ(GetLastError(), 183);
   EXPECT_EQ(Get(folder / "b"), "b");
   EXPECT_FALSE(RenameFile(folder / "a", folder / "missing/a", true));
   EXPECT_EQ(GetLastError(), 3);
   EXPECT_TRUE(RenameFile(folder / "a", folder / "c", false));
}

TEST(File, ANewFileIsNeverMadeThroughALink) {
   TemporaryFolder folder;
   ASSERT_TRUE(CreateLink(folder / "elsewhere", folder / "link"));
   EXPECT_FALSE(OpenFile(folder / "link", kOpenWrite, OpenAction::kCreateNew));
   EXPECT_EQ(GetLastError(), 80);
   EXPECT_FALSE(CheckAccess(folder / "elsewhere", kAccessExists));
}

TEST(File, EverySpellingOfAFileResolvesToOne) {
   TemporaryFolder folder;
   ASSERT_TRUE(CreateDirectory(folder / "d"));
   ASSERT_TRUE(CreateLink("d/new", folder / "link"));
   ASSERT_TRUE(CreateLink(folder / "link", folder / "d/other"));
   ASSERT_TRUE(CreateLink("loop", folder / "loop"));
   std::string real, other;
   ASSERT_TRUE(GetRealPath(folder.path, real));
   real += "/d/new";
   for (const char* spelling : {"d/new", "d/../d//new", "link", "d/other"}) {
      EXPECT_TRUE(ResolveFile(folder / spelling, other)) << spelling;
      EXPECT_EQ(other, real) << spelling;
   }
   EXPECT_FALSE(ResolveFile(folder / "missing/new", other));
   EXPECT_EQ(GetLastError(), 3);
   EXPECT_FALSE(ResolveFile(folder / "loop", other));
}

TEST(File, APipeThatIsNotReadyIsWaitedFor) {
   int ends[2];
   ASSERT_EQ(pipe2(ends, O_NONBLOCK), 0);
   const FileDescriptor in(ends[1]);
   const FileDescriptor out(ends[0]);
   const std::string sent(1 << 20, 'x');
   std::thread writer([&] {
      size_t done = 0;
      EXPECT_TRUE(WriteFile(in.Get(), sent.data(), sent.size(), done));
   });
   std::string received(sent.size(), '\0');
   size_t done = 0;
   EXPECT_TRUE(ReadFile(out.Get(), received.data(), received.size(), done));
   writer.join();
   EXPECT_EQ(received, sent);
}

TEST(File, ATreeOfAnyDepthIsRemovedWithFewDescriptors) {
   TemporaryFolder folder;
   FileDescriptor inner(open(folder.path.c_str(), O_RDONLY | O_DIRECTORY));
   for (int depth = 0; depth < 300; ++depth) {
      ASSERT_EQ(mkdirat(inner.Get(), "0", 0700), 0);
      ASSERT_EQ(symlinkat("/", inner.Get(), "link"), 0);
      inner = FileDescriptor(openat(inner.Get(), "0", O_RDONLY | O_DIRECTORY));
   }
   rlimit before;
   getrlimit(RLIMIT_NOFILE, &before);
   const rlimit few{100, before.rlim_max};
   setrlimit(RLIMIT_NOFILE, &few);
   EXPECT_TRUE(RemoveTree(folder / "0"));
   setrlimit(RLIMIT_NOFILE, &before);
   EXPECT_FALSE(CheckAccess(folder / "0", kAccessExists));
}

TEST(File, FoldersAreMadeAndRemovedByManyAtOnce) {
   TemporaryFolder folder;
   constexpr int kThreads = 4;
   std::barrier together(kThreads);
   std::atomic<int> failures = 0;
   std::vector<std::thread> threads;
   for (int i = 0; i < kThreads; ++i) {
      threads.emplace_back([&, i] {
         for (int round = 0; round < 200; ++round) {
            together.arrive_and_wait();
            failures += !CreateDirectories(folder / "a/b/c/d");
            CreateDirectory(folder / ("a/b/" + std::to_string(i)));
            together.arrive_and_wait();
            failures += !RemoveTree(folder / "a");
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   EXPECT_EQ(failures, 0);
   EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

TEST(File, OnlyARegularFileIsOpenedWhereOthersMayHaveLeftSomething) {
   TemporaryFolder folder;
   Put(folder / "file", "text");
   ASSERT_TRUE(CreateLink(folder / "file", folder / "link"));
   ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);
   EXPECT_TRUE(OpenFile(folder / "file", kOpenRead | kOpenRegular, OpenAction::kOpen));
   EXPECT_FALSE(OpenFile(folder / "link", kOpenRead | kOpenRegular, OpenAction::kOpen));
   EXPECT_FALSE(OpenFile(folder / "pipe", kOpenRead | kOpenRegular, OpenAction::kOpen));
}
