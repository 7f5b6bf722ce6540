/*
 * Checks opening, sharing, reading, writing and closing against real files, comparing the results
 * and often the last error behind them. Each fixture test works in a temporary folder of its own,
 * which goes away with the fixture. A test usually makes its file with Put, which closes it again,
 * and then opens it with the flags in question. Tests that need a second opener use further
 * descriptors, and those that lower a process limit restore it or do so in a child process.
 */
#include "tarvex/lib/file/file_io.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <atomic>
#include <filesystem>
#include <string>
#include <thread>

#include "tarvex/lib/file/file.h"
#include "tarvex/platform/error.h"
#include "tarvex/testing/without_root.h"

using Tarvex::Platform::GetLastError;

namespace {

// Put and Open share one descriptor, so a test must close it, or copy it elsewhere, before it uses
// either again.
class FileIO : public testing::Test {
protected:
   FileIO() {
      // mkdtemp replaces the six X in place, so _folder holds the real name from here on.
      mkdtemp(_folder.data());
      FileIO_Invalidate(&_file);
   }
   ~FileIO() override { std::filesystem::remove_all(_folder); }

   std::string Path(const std::string& name) { return _folder + "/" + name; }

   FileIOResult Open(const std::string& path, uint32_t flags, FileIOOpenAction action) {
      return FileIO_Open(&_file, path.c_str(), flags, action);
   }

   void Put(const std::string& name, const std::string& text) {
      // A failed ASSERT returns from Put only; the calling test goes on.
      ASSERT_EQ(Open(Path(name), FILEIO_FLAG_WRITE, FILEIO_ACTION_CREATE_OR_TRUNCATE), 0);
      EXPECT_EQ(FileIO_Write(&_file, text.data(), text.size(), nullptr), FILEIO_SUCCESS);
      EXPECT_EQ(FileIO_Close(&_file), FILEIO_SUCCESS);
   }

   std::string _folder = testing::TempDir() + "file_io.XXXXXX";
   FileIODescriptor _file;
};

}  // namespace

TEST_F(FileIO, EachFailureToOpenHasItsResult) {
   std::filesystem::create_directory(Path("folder"));
   Put("exists", "");
   struct Case {
      std::string path;
      FileIOOpenAction action;
      uint32_t flags;
      FileIOResult result;
      int32_t error;
   };
   // Longer than the 255 bytes that common Linux file systems allow for one name.
   const std::string longName(300, 'a');
   const Case cases[] = {
         {Path("missing"), FILEIO_ACTION_OPEN, 0, FILEIO_NOT_FOUND, 2},
         {Path("missing/f"), FILEIO_ACTION_CREATE_NEW, 0, FILEIO_NOT_FOUND, 3},
         {Path("missing/f"), FILEIO_ACTION_CREATE_NEW, FILEIO_FLAG_LOCK, FILEIO_NOT_FOUND, 3},
         {Path("exists"), FILEIO_ACTION_CREATE_NEW, 0, FILEIO_EXISTS, 80},
         {Path(longName), FILEIO_ACTION_OPEN_OR_CREATE, 0, FILEIO_NAME_TOO_LONG, 206},
         {Path(longName), FILEIO_ACTION_OPEN_OR_CREATE, FILEIO_FLAG_LOCK, FILEIO_NAME_TOO_LONG,
          206},
         {"C:\\" + longName, FILEIO_ACTION_OPEN, 0, FILEIO_NAME_TOO_LONG, 87},
         {Path("folder"), FILEIO_ACTION_OPEN, 0, FILEIO_NO_PERMISSION, 5},
         {Path("exists"), FILEIO_ACTION_OPEN, FILEIO_FLAG_LOCK_MANDATORY, FILEIO_LOCK_FAILED, 0},
   };
   for (const Case& c : cases) {
      SCOPED_TRACE(c.path);
      // Clears what the previous case left, so that a stale code cannot pass for this one's. The
      // mandatory lock case expects the 0 to remain.
      Tarvex::Platform::SetLastError(0);
      EXPECT_EQ(Open(c.path, FILEIO_FLAG_READ | FILEIO_FLAG_WRITE | c.flags, c.action), c.result);
      EXPECT_EQ(GetLastError(), c.error);
      EXPECT_FALSE(FileIO_IsValid(&_file));
      EXPECT_EQ(_file.fileName, nullptr);
   }
}

TEST_F(FileIO, TellsWhenDescriptorsHaveRunOut) {
   Put("f", "");
   // Sanitizers need a descriptor to check an object of a type that they meet for the first time.
   ASSERT_EQ(Open(Path("f"), FILEIO_FLAG_READ | FILEIO_FLAG_LOCK, FILEIO_ACTION_OPEN),
             FILEIO_SUCCESS);
   FileIO_Close(&_file);
   rlimit usual;
   getrlimit(RLIMIT_NOFILE, &usual);
   for (uint32_t flags : {0, int{FILEIO_FLAG_LOCK}}) {
      // Lowers only the soft limit. With the hard limit kept, the process may raise it again
      // without privileges.
      const rlimit none{0, usual.rlim_max};
      setrlimit(RLIMIT_NOFILE, &none);
      const FileIOResult result = Open(Path("f"), FILEIO_FLAG_READ | flags, FILEIO_ACTION_OPEN);
      // Result and error are kept until the limit is back, because reporting a failure may itself
      // need a descriptor.
      const int32_t error = GetLastError();
      setrlimit(RLIMIT_NOFILE, &usual);
      EXPECT_EQ(result, FILEIO_ERROR);
      EXPECT_EQ(error, 4) << flags;
   }
   // The lock directory is the file's name with .lck added. The failed locking open must have
   // taken it away again.
   EXPECT_FALSE(File_Exists(Path("f.lck").c_str()));
}

TEST_F(FileIO, AMissingPermissionIsFinal) {
   Put("private", "");
   chmod(Path("private").c_str(), 0);
   // mkdtemp makes the folder with mode 0700. Without this, another user would be stopped at the
   // folder and not at the file.
   chmod(_folder.c_str(), 0755);
   RunWithoutRoot([&] {
      const time_t start = time(nullptr);
      EXPECT_EQ(
            Open(Path("private"), FILEIO_FLAG_READ | FILEIO_FLAG_DENY_WRITE, FILEIO_ACTION_OPEN),
            FILEIO_NO_PERMISSION);
      EXPECT_EQ(GetLastError(), 5);
      // The deny flag allows about 2 s of retries, which only a sharing conflict should use up.
      // time() counts whole seconds, so a full 2 s wait would show as at least 2.
      EXPECT_LT(time(nullptr) - start, 2);
   });
}

TEST_F(FileIO, AFullDiskIsNoSpace) {
   ASSERT_EQ(Open("/dev/full", FILEIO_FLAG_WRITE, FILEIO_ACTION_OPEN), FILEIO_SUCCESS);
   // Starts at a value other than 0, so that the 0 below proves that a failed write sets it.
   size_t done = 9;
   EXPECT_EQ(FileIO_Write(&_file, "text", 4, &done), FILEIO_NO_SPACE);
   EXPECT_EQ(done, 0u);
   EXPECT_EQ(GetLastError(), 112);
   FileIO_Close(&_file);
}

TEST_F(FileIO, AFileThatMayGrowNoMoreIsTooLarge) {
   // The size limit holds for the whole process, so it is set in a child and the other tests never
   // see it.
   const pid_t child = fork();
   if (child == 0) {
      const rlimit limit{1000, RLIM_INFINITY};
      setrlimit(RLIMIT_FSIZE, &limit);
      size_t done = 0;
      const std::string text(3000, 'x');
      const bool isTold =
            Open(Path("f"), FILEIO_FLAG_WRITE, FILEIO_ACTION_CREATE_NEW) == FILEIO_SUCCESS &&
            FileIO_Write(&_file, text.data(), text.size(), &done) == FILEIO_FILE_TOO_LARGE;
      // Of 3000 bytes the first 1000 fit, and done must say so despite the failure. _exit keeps
      // the child from running the parent's exit handlers and remaining tests.
      _exit(isTold && done == 1000 ? 0 : 1);
   }
   int status = -1;
   waitpid(child, &status, 0);
   // Also fails if a signal ended the child, such as the SIGXFSZ that exceeding the limit raises
   // by default.
   EXPECT_EQ(status, 0);
}

TEST_F(FileIO, ReadingPastTheEndGivesWhatThereIs) {
   Put("f", std::string(60, 'x'));
   ASSERT_EQ(Open(Path("f"), FILEIO_FLAG_READ | FILEIO_FLAG_WRITE, FILEIO_ACTION_OPEN), 0);
   char buffer[100];
   size_t done = 0;
   // 40 back from the end of 60 bytes is 20, so the read of 100 gets the remaining 40 and stops at
   // 60.
   EXPECT_EQ(FileIO_Seek(&_file, -40, 2), 20);
   EXPECT_EQ(FileIO_Read(&_file, buffer, 100, &done), FILEIO_EOF);
   EXPECT_EQ(done, 40u);
   EXPECT_TRUE(FileIO_Truncate(&_file, 10));
   // The position stays at 60 although the file now ends at 10.
   EXPECT_EQ(FileIO_Seek(&_file, 0, 1), 60);
   EXPECT_EQ(FileIO_GetSize(&_file), 10);
   EXPECT_EQ(FileIO_Close(&_file), FILEIO_SUCCESS);
}

TEST_F(FileIO, ADenyingOpenerWaitsAndThenGivesUp) {
   Put("f", "");
   FileIODescriptor writer;
   ASSERT_EQ(FileIO_Open(&writer, Path("f").c_str(), FILEIO_FLAG_WRITE, FILEIO_ACTION_OPEN), 0);
   // The writer denies nothing itself. The conflict is that it already has the access which the
   // new opener wants to deny.
   EXPECT_EQ(FileIO_OpenRetry(&_file, Path("f").c_str(), FILEIO_FLAG_READ | FILEIO_FLAG_DENY_WRITE,
                              FILEIO_ACTION_OPEN, 50),
             FILEIO_CANCELLED);
   EXPECT_EQ(GetLastError(), 32);
   FileIO_Close(&writer);
   EXPECT_EQ(Open(Path("f"), FILEIO_FLAG_READ | FILEIO_FLAG_DENY_WRITE, FILEIO_ACTION_OPEN), 0);
   FileIO_Close(&_file);
}

TEST_F(FileIO, ARefusedDenierKeepsNobodyOut) {
   Put("f", "");
   ASSERT_EQ(Open(Path("f"), FILEIO_FLAG_READ, FILEIO_ACTION_OPEN), FILEIO_SUCCESS);
   std::atomic<bool> stop = false;
   std::thread denier([&] {
      FileIODescriptor file;
      // _file is open for reading all along, so each attempt to deny reading must fail, at once
      // because the retry time is 0.
      while (!stop) {
         EXPECT_EQ(
               FileIO_OpenRetry(&file, Path("f").c_str(), FILEIO_FLAG_READ | FILEIO_FLAG_DENY_READ,
                                FILEIO_ACTION_OPEN, 0),
               FILEIO_CANCELLED);
      }
   });
   // Counted rather than asserted in the loop: leaving the test early would destroy a thread that
   // is still joinable, which ends the program.
   int refused = 0;
   for (int i = 0; i < 2000; ++i) {
      FileIODescriptor reader;
      // Without deny or lock flags there is one try only, so even a brief denial by the refused
      // opener would be counted.
      refused += FileIO_Open(&reader, Path("f").c_str(), FILEIO_FLAG_READ, FILEIO_ACTION_OPEN) != 0;
      FileIO_Close(&reader);
   }
   stop = true;
   denier.join();
   EXPECT_EQ(refused, 0);
   FileIO_Close(&_file);
}

TEST_F(FileIO, NobodyEmptiesAFileThatMayNotBeWritten) {
   Put("f", "text");
   ASSERT_EQ(Open(Path("f"), FILEIO_FLAG_READ | FILEIO_FLAG_DENY_WRITE, FILEIO_ACTION_OPEN), 0);
   // Truncating counts as writing even when only read access is asked for. The refusal must come
   // before the file is emptied, hence the size of 4 below.
   for (uint32_t flags : {FILEIO_FLAG_READ, FILEIO_FLAG_WRITE}) {
      FileIODescriptor other;
      EXPECT_EQ(FileIO_Open(&other, Path("f").c_str(), flags, FILEIO_ACTION_OPEN_TRUNCATE),
                FILEIO_CANCELLED);
   }
   EXPECT_EQ(FileIO_GetSize(&_file), 4);
   FileIO_Close(&_file);
}

TEST_F(FileIO, DeletingOnCloseSparesANewFileOfThatName) {
   uint32_t flags = FILEIO_FLAG_WRITE | FILEIO_FLAG_DELETE_ON_CLOSE;
   ASSERT_EQ(Open(Path("f"), flags, FILEIO_ACTION_CREATE_NEW), FILEIO_SUCCESS);
   FileIO_Close(&_file);
   EXPECT_FALSE(File_Exists(Path("f").c_str()));

   ASSERT_EQ(Open(Path("f"), flags, FILEIO_ACTION_CREATE_NEW), FILEIO_SUCCESS);
   // The copy takes over the handle and the name, as Put is about to reuse _file. Only the copy is
   // closed afterwards.
   FileIODescriptor first = _file;
   std::filesystem::rename(Path("f"), Path("moved"));
   Put("f", "new");
   // The name f now belongs to another file than the one opened, so closing must leave it alone.
   FileIO_Close(&first);
   EXPECT_TRUE(File_Exists(Path("f").c_str()));

   // The target is relative to the link's own folder, so it means the f that Put has just made.
   std::filesystem::create_symlink("f", Path("link"));
   ASSERT_EQ(Open(Path("link"), flags, FILEIO_ACTION_OPEN), FILEIO_SUCCESS);
   FileIO_Close(&_file);
   EXPECT_FALSE(File_Exists(Path("f").c_str())) << "opened by a link to it";
}

TEST(FileIOMessages, LoseTheirId) {
   EXPECT_STREQ(FileIO_MsgErrorText(FILEIO_EXISTS), "The file already exists");
   // A number that no result has still gets a text.
   EXPECT_STREQ(FileIO_MsgErrorText(static_cast<FileIOResult>(99)), "Unknown error");
}
