/*
 * Exercises a numbered series of log files on the real file system, from the first file through
 * rotation, compression and expansion. The fixture gives a test a fresh folder under /tmp; rollers
 * and writers work in it, and the names and texts left there are compared with what was written.
 * Faults are real ones: a file size limit of zero, removed or exchanged folders, a small tmpfs,
 * killed processes. Code that panics or exits runs in a child, whose files the parent then reads.
 * The stress tests number the lines of each writer, so that reading the files in order shows a
 * line lost, doubled or cut.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <algorithm>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <thread>

#include "tarvex/core/system_factory.h"
#include "tarvex/core/thread_pool.h"
#include "tarvex/crash/exit.h"
#include "tarvex/lib/file/file_io.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/logging/file_compression.h"
#include "tarvex/logging/file_roller_impl.h"
#include "tarvex/logging/log_output.h"
#include "tarvex/logging/rollover_log_writer_impl.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::System;
namespace fs = std::filesystem;

namespace {

// No file of the process can grow while it lives.
class FullDisk {
public:
   // The limit makes write() fail with an error, but the kernel also sends SIGXFSZ, which would
   // end the process if it were not ignored. The signal stays ignored after the scope.
   FullDisk() {
      signal(SIGXFSZ, SIG_IGN);
      getrlimit(RLIMIT_FSIZE, &_usual);
      // The hard limit keeps its value: a process without privileges could not raise it again, and
      // the destructor would fail to restore the usual one.
      const rlimit none{0, _usual.rlim_max};
      setrlimit(RLIMIT_FSIZE, &none);
   }
   // The limit belongs to the whole process, so other threads can write again from here on too.
   ~FullDisk() { setrlimit(RLIMIT_FSIZE, &_usual); }

private:
   rlimit _usual;
};

// Tests see their files through _folder, which a test may move to a subfolder, while cleaning up
// goes by _base.
class LogFilesTest : public testing::Test {
protected:
   LogFilesTest() {
      // An array and not a pointer to the literal, because mkdtemp writes the name it has chosen
      // over the X's.
      char name[] = "/tmp/tarvex-logs-XXXXXX";
      _folder = _base = mkdtemp(name);
   }
   ~LogFilesTest() override {
      // Takes off the tmpfs that MountSmallDisk may have put here, as a mount point cannot be
      // removed. MNT_DETACH works even while files on it are open. Where nothing is mounted the
      // call fails, which does not matter.
      umount2(_base.c_str(), MNT_DETACH);
      fs::remove_all(_base);
   }

   void Make(const std::string& name, const std::string& text = "") {
      std::ofstream(_folder / name) << text;
   }
   // A file that is missing reads as empty text, so that tests can poll for one that is still to
   // come.
   std::string Read(const std::string& name) const {
      std::stringstream text;
      text << std::ifstream(_folder / name).rdbuf();
      return text.str();
   }
   // Names links and folders as well as files, in the order of text: app-10.log stands before
   // app-2.log.
   std::set<std::string> Names() const {
      std::set<std::string> names;
      for (const auto& entry : fs::directory_iterator(_folder)) {
         names.insert(entry.path().filename());
      }
      return names;
   }
   // The empty mode stands for 0640, and the level -1 for 9.
   Ref<FileRollerImpl> Roller(int32_t maxFileNum, uint32_t flags, const std::string& name = "app") {
      return Ref<FileRollerImpl>(
            new FileRollerImpl(_folder, name, "-", ".log", "", maxFileNum, -1, flags));
   }
   // Text without the header line and the end mark.
   std::string Text(const std::string& name) const {
      std::string text = Read(name);
      // Without a line end, npos + 1 wraps to 0 and nothing is erased.
      text.erase(0, text.find('\n') + 1);
      if (text.ends_with("Writer rotated...")) {
         // The end mark has 17 characters.
         text.resize(text.size() - 17);
      }
      return text;
   }

   // The files of the series by their numbers. False when a number has two.
   bool FindFiles(std::map<int, std::string>& files) const {
      files.clear();
      for (const std::string& name : Names()) {
         // Beside them are the link, and one that was being made when the folder went.
         if (!name.starts_with("app.log") &&
             !files.emplace(std::stoi(name.substr(4)), name).second) {
            // app-7.log and app-7.log.gz may both be there while compression is at work. stoi
            // stops at the first character that is no digit, so both give 7 and the second
            // insertion fails.
            return false;
         }
      }
      return true;
   }

   // Each writer has logged "line NUMBER of WRITER ends" with numbers from 0.
   void ExpectEachLineOnce(int writers, int lines) {
      // Ordered by number, not by name, since the lines are followed from file to file. The list
      // is taken before "plain" is made in the same folder, whose name stoi would refuse with an
      // exception.
      std::map<int, std::string> files;
      ASSERT_TRUE(FindFiles(files)) << testing::PrintToString(Names());
      // Makes sure that the run has rotated at all; with a single file the count below would prove
      // little.
      EXPECT_GT(files.size(), 5u);
      std::vector<int> next(writers);
      for (const auto& [number, name] : files) {
         if (name.ends_with(".gz")) {
            // Either way the file leaves its place in the series for "plain", which the next one
            // replaces.
            DecompressFile(_folder / name, _folder / "plain");
         } else {
            fs::rename(_folder / name, _folder / "plain");
         }
         std::stringstream text(Read("plain"));
         for (std::string line; std::getline(text, line);) {
            int i, writer, end = 0;
            if (const size_t begin = line.find("] line "); begin != std::string::npos) {
               sscanf(line.c_str() + begin, "] line %d of %d ends\r%n", &i, &writer, &end);
               ASSERT_EQ(begin + end, line.size()) << name << ": " << line;
               // The numbers of one writer must rise by one through all the files: a gap is a lost
               // line, a repeat a doubled one, and a step back means lines out of order.
               ASSERT_EQ(i, next[writer]++) << name << ": " << line;
            }
         }
      }
      // Catches what the loop cannot, lines missing at the very end of a writer's run.
      EXPECT_EQ(next, std::vector<int>(writers, lines));
   }

   // Where the helpers look. Rollers copy the path when they are made, so it has to be moved
   // before that.
   fs::path _folder;

private:
   // Stays as mkdtemp made it, so that the destructor removes everything, whatever became of
   // _folder.
   fs::path _base;
};

}  // namespace

// Of these, 1, 2 and 10 are members. A leading zero, the number 0, one too large for int32_t, a
// foreign prefix and a foreign extension are not, nor is a folder, whatever its name. The
// constructor thus finds 10, the roll finds 11 as well, and the new file gets 12.
TEST_F(LogFilesTest, GoesOnBehindTheHighestNumberOfTheSeries) {
   for (const char* name : {"app-1.log", "app-2.log.gz", "app-10.log", "app-03.log", "app-0.log",
                            "app-99999999999.log", "other-77.log", "app-20.txt"}) {
      Make(name);
   }
   fs::create_directory(_folder / "app-40.log");
   const Ref<FileRollerImpl> roller = Roller(-1, FileRollerImpl::kKeepPlainName);
   Make("app-11.log.gz");  // by another process, meanwhile
   Ref<Writer> writer;
   // The mask takes bits away from the mode of a new file. 0022 leaves 0640 as it is, whereas a
   // stricter one in the user's shell, such as 0077, would make it 0600 and fail the test.
   const mode_t usersMask = umask(0022);
   roller->RollWriter(writer);
   umask(usersMask);
   writer->Write("x", 1);
   EXPECT_EQ(Read("app-12.log"), "x");
   // The link holds a bare file name, so it still leads to the file when the whole folder is
   // moved.
   EXPECT_EQ(fs::read_symlink(_folder / "app.log"), "app-12.log");
   EXPECT_EQ(fs::status(_folder / "app-12.log").permissions(), fs::perms(0640));
}

// The second roller makes 6, 7 and 8. With two files to keep, its first roll sets the oldest kept
// number to 5 and deletes 1 to 4, plain and compressed. The last roll sets it to 7 and deletes 6,
// whose writer was released when 7 replaced it. File 5 is below the bound too, but its lock is
// still held, so it stays.
TEST_F(LogFilesTest, KeepsTheNewestAndWhatAnotherProcessWrites) {
   for (int i = 1; i <= 4; ++i) {
      Make("app-" + std::to_string(i) + ".log");
      Make("app-" + std::to_string(i) + ".log.gz");
   }
   Ref<Writer> others, writer;
   Roller(-1, 0)->RollWriter(others);  // takes 5 and holds it
   const Ref<FileRollerImpl> roller = Roller(2, 0);
   for (int i = 0; i < 3; ++i) {
      roller->RollWriter(writer);
   }
   EXPECT_EQ(Names(), (std::set<std::string>{"app-5.log", "app-7.log", "app-8.log"}));
}

// Four files are kept by counting those that exist: 20261225, 20261224, 3 and 2, so just 1 goes.
// Counting down from the highest number instead would put the bound at 20261222 and delete 2 and 3
// as well.
TEST_F(LogFilesTest, ACopyNamedByADateCostsNoOtherFile) {
   for (const char* name : {"app-1.log", "app-2.log", "app-3.log.gz", "app-20261224.log"}) {
      Make(name);
   }
   Ref<Writer> writer;
   Roller(4, 0)->RollWriter(writer);
   EXPECT_EQ(Names(), (std::set<std::string>{"app-2.log", "app-3.log.gz", "app-20261224.log",
                                             "app-20261225.log"}));
}

TEST_F(LogFilesTest, RefusesWhatCannotBeASeries) {
   EXPECT_THROW(Roller(0, 0), InvalidArgumentException);
   EXPECT_THROW(Roller(-1, 0, "a(b"), InvalidArgumentException);
   // A dot is not among the refused characters, and a maximum of 1 is the lowest the roller takes.
   EXPECT_NO_THROW(Roller(1, 0, "a.b"));
   const std::string folder = _folder;
   // The constructor insists on an existing folder, although a later roll would make one that has
   // gone.
   EXPECT_THROW(FileRollerImpl(folder + "/none", "a", "-", ".log", "", 3, -1, 0),
                InvalidArgumentException);
   // 9 is no octal digit.
   EXPECT_THROW(FileRollerImpl(folder, "a", "-", ".log", "9", 3, -1, 0), InvalidArgumentException);
   SystemFactory* factory = GetSystemFactorySafe();
   Ref<Writer> writer;
   EXPECT_THROW(factory->CreateRolloverLogWriter(folder, "a", 0, 3, true, writer),
                InvalidArgumentException);
   // The factory is stricter than the roller, which has accepted a single file above.
   EXPECT_THROW(factory->CreateRolloverLogWriter(folder, "a", 100, 1, true, writer),
                InvalidArgumentException);
}

// The record is open when it is handed out, and closing it is up to the caller. An empty folder
// starts the series at 1.
TEST_F(LogFilesTest, HandsOutAFileRecord) {
   FileIODescriptor file;
   Roller(3, 0)->RollFileIO(&file);
   EXPECT_EQ(FileIO_Write(&file, "core", 4, nullptr), FILEIO_SUCCESS);
   FileIO_Close(&file);
   EXPECT_EQ(Read("app-1.log"), "core");
}

// The limit is 100 bytes of text; the header line does not count, or the file of 100 d's below
// would be too long. A write that does not fit beside what the file holds starts a new file, as
// the second 60 do behind the first.
TEST_F(LogFilesTest, NeverPartsATextThatFits) {
   Ref<Writer> writer(new RolloverLogWriterImpl(100, Roller(-1, 0).Get()));
   const std::string sixty(60, 'a');
   writer->Write(sixty.data(), 60);
   writer->Write(sixty.data(), 60);
   const std::string lines = std::string(70, 'b') + "\n" + std::string(70, 'c') + "\n";
   // 142 bytes are too many for one file, so they are parted behind the first line end.
   writer->Write(lines.data(), static_cast<int32_t>(lines.size()));
   // Records of several threads, one of two lines.
   const std::string first = std::string(20, 'e') + "\r\n";
   const std::string second = std::string(40, 'f') + "\r\n--> " + std::string(40, 'g') + "\r\n";
   // Together 22 + 88 = 110 bytes. Parting them at the last line end that fits would give 22 + 42
   // and tear the second record in two. The line that begins with "-->" belongs to the one before
   // it, so the cut comes between the records.
   writer->Write((first + second).data(), static_cast<int32_t>(first.size() + second.size()));
   const std::string endless(250, 'd');
   // With no line end to part at, the text is cut at the limit: 100, 100 and 50.
   writer->Write(endless.data(), 250);
   writer->Close();
   const std::string expected[] = {sixty,
                                   sixty,
                                   std::string(70, 'b') + "\n",
                                   std::string(70, 'c') + "\n",
                                   first,
                                   second,
                                   std::string(100, 'd'),
                                   std::string(100, 'd'),
                                   std::string(50, 'd')};
   for (int i = 0; i < 9; ++i) {
      EXPECT_EQ(Text("app-" + std::to_string(i + 1) + ".log"), expected[i]) << i;
   }
   EXPECT_TRUE(Read("app-1.log").ends_with("Writer rotated..."));
   EXPECT_NE(Read("app-9.log").find("time the service was last started"), std::string::npos);
}

TEST_F(LogFilesTest, WritesOnInTheOldFileWhenARollFails) {
   // Passes rolls on to a real roller until told to fail, so that the failure comes at a chosen
   // write.
   class Failing : public ObjectImpl, public virtual FileRoller {
   public:
      explicit Failing(Ref<FileRollerImpl> roller) : _roller(std::move(roller)) {}
      bool fail = false;
      void RollWriter(Ref<Writer>& out) override {
         if (fail) {
            throw IOException("no folder");
         }
         _roller->RollWriter(out);
      }
      void RollFileIO(FileIODescriptor*) override {}

   private:
      const Ref<FileRollerImpl> _roller;
   };
   Ref<Failing> roller(new Failing(Roller(-1, 0)));
   Ref<Writer> writer(new RolloverLogWriterImpl(10, roller.Get()));
   roller->fail = true;
   writer->Write("one 6789\n", 9);
   // 9 + 9 bytes exceed the limit of 10, so this write asks for a roll. The exception reports the
   // failed roll, not a lost line: the text is in the old file all the same, behind a note of the
   // failure.
   EXPECT_THROW(writer->Write("two 6789\n", 9), IOException);
   EXPECT_NO_THROW(writer->Write("three 89\n", 9));  // the next try comes later
   EXPECT_EQ(Text("app-1.log"),
             "one 6789\nFailed to roll: Tarvex::IOException(no folder)\r\ntwo 6789\nthree 89\n");
   roller->fail = false;
   // Long enough for the next try to be due, so the following write rolls.
   std::this_thread::sleep_for(std::chrono::milliseconds(150));
   writer->Write("four 789\n", 9);
   EXPECT_EQ(Text("app-2.log"), "four 789\n");
}

TEST_F(LogFilesTest, ALogThatIsTakenAwayGoesOnWhereItIsFound) {
   const fs::path folder = _folder / "logs";
   fs::create_directory(folder);
   const Ref<FileRoller> roller(new FileRollerImpl(folder, "app", "-", ".log", "", -1, -1, 0));
   // The limit is far above what is written here, so a new file can come only from the loss of the
   // old one.
   const Ref<Writer> log(new RolloverLogWriterImpl(1'000'000, roller.Get()));
   log->Write("first\n", 6);
   // The folder goes with its file, then the file is renamed, then it is deleted. After the rename
   // the open file still exists, just under a name that is not the log's.
   const std::function<void()> cases[] = {
         [&] { fs::remove_all(folder); },
         [&] { fs::rename(folder / "app-2.log", _folder / "old.log"); },
         [&] { fs::remove(folder / "app-3.log"); },
   };
   // Even with the folder made anew and empty the numbers go on, as the roller remembers the last
   // one it gave out.
   int number = 1;
   for (const auto& takeAway : cases) {
      takeAway();
      const std::string next = "logs/app-" + std::to_string(++number) + ".log";
      ASSERT_TRUE(WaitUntil([&] {
         log->Write("again\n", 6);
         return Read(next).find("again") != std::string::npos;
      })) << next;
   }

   // While there can be no file, lines wait for one.
   fs::remove_all(folder);
   // A plain file in the folder's place keeps a roll from making the folder again.
   Make("logs");
   ASSERT_TRUE(WaitUntil([&] {
      try {
         log->Write("lost\n", 5);
         return false;
      } catch (const Exception&) {
         return true;
      }
   }));
   fs::remove(folder);
   // The new file must begin with the line whose write threw: it was kept and goes ahead of later
   // ones. The number is 5, since rolls that fail use none up.
   ASSERT_TRUE(WaitUntil([&] {
      log->Write("found\n", 6);
      return Text("logs/app-5.log").starts_with("lost");
   }));
}

TEST_F(LogFilesTest, APanicDoesNotWaitForTheNextFile) {
   // The helper thread ends without giving back the roller's lock, so a roll would wait forever.
   // In a panic the second line therefore goes to the old file, although that passes the limit of
   // 10. The writer is never deleted and _exit runs no destructors, so nothing else can have
   // brought the lines to the file.
   EXPECT_EXIT(
         {
            const Ref<FileRollerImpl> roller = Roller(-1, 0);
            RolloverLogWriterImpl& writer = *new RolloverLogWriterImpl(10, roller.Get());
            std::thread([&] { roller->Lock(); }).join();  // stopped while it was rolling
            MXUser_SetInPanic();
            writer.Write("one 6789\n", 9);
            writer.Write("two 6789\n", 9);
            _exit(0);
         },
         testing::ExitedWithCode(0), "");
   EXPECT_EQ(Text("app-1.log"), "one 6789\ntwo 6789\n");
}

TEST_F(LogFilesTest, ALogThatBeginsOnAFullDiskLosesNothing) {
   const Ref<FileRollerImpl> roller = Roller(-1, 0);
   Ref<Writer> log;
   {
      // Under the limit of zero a file can still be created, but takes not a single byte, so even
      // its header is refused.
      const FullDisk disk;
      log = new RolloverLogWriterImpl(1000, roller.Get());
      EXPECT_THROW(log->Write("one\n", 4), SystemException);
   }
   log->Write("two\n", 4);
   // The header that could not be written at first is made up for, and stands before both lines.
   EXPECT_NE(Read("app-1.log").find(" Section for "), std::string::npos);
   EXPECT_EQ(Text("app-1.log"), "one\ntwo\n");
}

TEST_F(LogFilesTest, APanicIsFoundWithTheLinesBeforeItWhateverBecameOfTheFile) {
   const fs::path folder = _folder / "logs";
   fs::create_directory(folder);
   EXPECT_EXIT(
         {
            const Ref<FileRoller> roller(
                  new FileRollerImpl(folder, "app", "-", ".log", "", -1, -1, 0));
            RolloverLogWriterImpl& writer = *new RolloverLogWriterImpl(1000, roller.Get());
            for (const char* line : {"one\n", "two\n"}) {
               // Ends with each pass, so there is room again when the folder is removed and the
               // panic begins.
               const FullDisk disk;
               EXPECT_THROW(writer.Write(line, 4), SystemException);
            }
            fs::remove_all(folder);
            MXUser_SetInPanic();
            writer.Write("panic\n", 6);
            writer.Write("dump\n", 5);
            _exit(0);
         },
         testing::ExitedWithCode(0), "");
   // Read and not Text, as the file made in a panic has no header line: it holds the two refused
   // lines and then the panic's own. It is app-1.log once more, in a folder that was made again
   // for it.
   EXPECT_EQ(Read("logs/app-1.log"), "one\ntwo\npanic\ndump\n");
}

TEST_F(LogFilesTest, AnOrderlyEndWritesWhatTheDiskHadNoRoomFor) {
   // QuickExit ends the process, hence the child. The line is refused while the disk is full, and
   // nothing is logged afterwards, so that the exit alone can bring it to the file.
   EXPECT_EXIT(
         {
            Ref<Writer> file;
            GetSystemFactorySafe()->CreateRolloverLogWriter(_folder, "app", 1000, 2, false, file);
            Service::GetDefaultLoggerSafe()->GetLogOutput()->AddLogWriter(
                  "file", CreateLogWriter(file.Get(), Service::Logger::kTrivia).Get());
            {
               const FullDisk disk;
               Service::LogDefault(Service::Logger::kInfo, "refused");
            }
            QuickExit(0);
         },
         testing::ExitedWithCode(0), "");
   EXPECT_TRUE(Text("app-1.log").ends_with("] refused\r\n")) << Read("app-1.log");
}

TEST_F(LogFilesTest, AnImpersonatingThreadRollsAsTheProcess) {
   if (geteuid() != 0) {
      GTEST_SKIP() << "needs root";
   }
   // A thread of its own takes on the other identity, so that the test's main thread stays root
   // and can read and clean up the folder.
   std::thread([&] {
      Platform::Identity user;
      ASSERT_TRUE(Platform::FindAccount("daemon", user) && Platform::Impersonate(user));
      // mkdtemp makes the folder with mode 0700, so the account cannot even enter it. A roll made
      // under its identity would fail.
      EXPECT_NE(eaccess(_folder.c_str(), X_OK), 0);
      Ref<Writer> writer;
      GetSystemFactorySafe()->CreateRolloverLogWriter(_folder, "app", 10, 3, true, writer);
      // Nine bytes against a limit of 10 give every line its own file, 1 to 5, of which the newest
      // three stay.
      for (int i = 0; i < 5; ++i) {
         writer->Write("line 678\n", 9);
      }
      EXPECT_TRUE(Platform::IsImpersonating());
      EXPECT_EQ(Platform::GetThreadIdentity().user, user.user);
   }).join();
   EXPECT_EQ(Names(), (std::set<std::string>{"app-3.log.gz", "app-4.log", "app-5.log", "app.log"}));
   for (const std::string& name : Names()) {
      struct stat status {};
      // lstat looks at the link itself; stat would follow app.log and tell the owner of app-5.log.
      EXPECT_EQ(lstat((_folder / name).c_str(), &status), 0);
      EXPECT_EQ(status.st_uid, 0u) << name;
   }
}

TEST_F(LogFilesTest, CompressesAndExpands) {
   const std::string text = std::string(200'000, 'x') + "end";
   const std::string plain = _folder / "a", packed = _folder / "a.gz";
   Make("a", text);
   // A refused level leaves the source in place and no destination behind.
   EXPECT_TRUE(CompressFile(plain, packed, 10).starts_with("Invalid compression level 10"));
   EXPECT_EQ(Names(), std::set<std::string>{"a"});
   EXPECT_TRUE(CompressFile(plain, packed, -1).starts_with(kCompressed));
   EXPECT_EQ(Names(), std::set<std::string>{"a.gz"});
   EXPECT_TRUE(DecompressFile(packed, plain).starts_with("decompression of "));
   EXPECT_EQ(Read("a"), text);
   // Both bad inputs fail in different places, the empty one on reading and the other in zlib.
   // Neither leaves the destination "e", and both sources remain.
   Make("empty.gz");
   EXPECT_TRUE(
         DecompressFile(_folder / "empty.gz", _folder / "e").starts_with("Failed to read from"));
   Make("bad.gz", "this is no compressed file");
   EXPECT_TRUE(DecompressFile(_folder / "bad.gz", _folder / "e").starts_with("Failed in zlib"));
   EXPECT_TRUE(CompressFile(_folder / "none", packed, -1).starts_with("Couldn't open source file"));
   EXPECT_EQ(Names(), (std::set<std::string>{"a", "bad.gz", "empty.gz"}));
}

TEST_F(LogFilesTest, AProcessThatEndsWhileItCompressesLeavesNoHalfFile) {
   // Large enough that compression is still running when the kill comes after 50 milliseconds.
   Make("big", std::string(200'000'000, 'x'));
   const pid_t child = fork();
   if (child == 0) {
      CompressFile(_folder / "big", _folder / "big.gz", 9);
      _exit(0);
   }
   std::this_thread::sleep_for(std::chrono::milliseconds(50));
   // SIGKILL lets the child do no cleaning up of its own, so an unfinished big.gz must not depend
   // on that to disappear.
   kill(child, SIGKILL);
   waitpid(child, nullptr, 0);
   EXPECT_EQ(Names(), std::set<std::string>{"big"});
}

// Each compresses what all have written.
TEST_F(LogFilesTest, ProcessesMayShareASeries) {
   constexpr int kProcesses = 6, kLines = 2'000;
   for (int process = 0; process < kProcesses; ++process) {
      if (fork() == 0) {
         Ref<Writer> file;
         // Every file is kept, since the lines can be counted only when none has been deleted.
         GetSystemFactorySafe()->CreateRolloverLogWriter(_folder, "app", 5'000, -1, true, file);
         const Ref<Service::Logger> logger = Service::CreateLogger(file.Get(), "file", "Lines");
         for (int i = 0; i < kLines; ++i) {
            Service::LogTo(logger.Get(), Service::Logger::kInfo, "line %1 of %2 ends", i, process);
         }
         // Leaves without running the fixture's destructor, which would delete the folder under
         // the other processes.
         _exit(0);
      }
   }
   // wait answers -1 when no child is left.
   while (wait(nullptr) > 0) {
   }
   ExpectEachLineOnce(kProcesses, kLines);
}

// A sanitizer's own allocator may leave its lock taken in the child.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// The parent's threads log all the time, so that forks find the locks taken.
TEST_F(LogFilesTest, AForkedChildLogsWhateverItsParentDoes) {
   const Ref<FileRoller> roller = Roller(-1, FileRollerImpl::kKeepPlainName);
   const Ref<Writer> file(new RolloverLogWriterImpl(20'000, roller.Get()));
   const Ref<Service::Logger> logger = Service::CreateLogger(file.Get(), "file", "Lines");
   std::vector<std::jthread> threads;
   for (int i = 0; i < 4; ++i) {
      // A jthread passes its stop token to a function that takes one; clearing the vector below
      // asks each thread to stop and joins it.
      threads.emplace_back([&](const std::stop_token& stop) {
         while (!stop.stop_requested()) {
            Service::LogTo(logger.Get(), Service::Logger::kInfo, "%1", std::string(100, 'p'));
         }
      });
   }
   for (int i = 0; i < 50; ++i) {
      const pid_t child = fork();
      if (child == 0) {
         // A child stuck on a lock is ended by SIGALRM after 20 seconds. WIFEXITED is then false
         // and the test fails instead of hanging.
         alarm(20);
         for (int line = 0; line < 300; ++line) {
            Service::LogTo(logger.Get(), Service::Logger::kInfo, "%1", std::string(100, 'c'));
         }
         // Skips destructors: the copied jthreads would try to join threads that do not exist in
         // the child. The unusual code 7 tells this end from others.
         _exit(7);
      }
      int status = 0;
      waitpid(child, &status, 0);
      ASSERT_TRUE(WIFEXITED(status)) << "child " << i << " did not end by itself";
      EXPECT_EQ(WEXITSTATUS(status), 7);
   }
   threads.clear();
   std::string all;
   for (const std::string& name : Names()) {
      // app.log leads to the current file, whose lines would otherwise be counted twice.
      all += fs::is_symlink(_folder / name) ? "" : Read(name);
   }
   size_t lines = 0;
   // The bracket stands just before the text, so a child's line matches once, however many c's
   // follow; the parent's lines of p's never match.
   for (size_t at = 0; (at = all.find("] ccc", at)) != all.npos; ++at) {
      ++lines;
   }
   EXPECT_EQ(lines, 50u * 300);
}

#endif

namespace {

// Gives the process a small disk of its own at the folder, where it may.
bool MountSmallDisk(const fs::path& folder) {
   // A mount namespace belongs to the calling thread and those it starts later, so this must come
   // before the threads that use the folder. Mounts are made private before the tmpfs is added, or
   // it could show up outside. Without the privilege the first step fails and nothing is changed.
   return unshare(CLONE_NEWNS) == 0 &&
          mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
          mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=24m") == 0;
}

// Until the scope ends the folder is now missing (or read-only, for others than root), now on a
// full disk.
class Saboteur {
public:
   Saboteur(const fs::path& folder, bool hasOwnDisk)
         : _folder(folder), _thread([this, hasOwnDisk](const std::stop_token& stop) {
              for (int i = 0; !stop.stop_requested(); ++i) {
                 // With a disk of its own, odd passes fill it and even ones hide the folder.
                 // Without one the folder is hidden every time, as filling would hit the machine's
                 // own disk.
                 hasOwnDisk&& i % 2 ? FillDisk() : HideFolder();
                 Sleep(10);
              }
           }) {}

private:
   static void Sleep(int milliseconds) {
      std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
   }
   void FillDisk() const {
      const fs::path ballast = _folder.parent_path() / "ballast";
      // 24 << 20 bytes are the whole size of the tmpfs, so the write runs out of room and leaves
      // none for the logs. Its failure is expected and ignored.
      std::ofstream(ballast) << std::string(24 << 20, 'x');
      Sleep(3);
      fs::remove(ballast);
   }
   void HideFolder() const {
      if (geteuid() == 0) {
         // A file takes its place, or a roll would make the folder anew.
         const fs::path aside = _folder.string() + ".aside";
         // Opening the stream is what creates the file; nothing is written to it.
         std::ofstream(aside) << "";
         const auto exchange = [&] {
            // Swaps the two names in one step, so there is no moment at which the path is free and
            // a roll could make a folder there. The second call swaps them back.
            renameat2(AT_FDCWD, aside.c_str(), AT_FDCWD, _folder.c_str(), RENAME_EXCHANGE);
         };
         exchange();
         Sleep(3);
         exchange();
      } else {
         // Files can be neither made nor removed in the folder, though one that is already open
         // can still be written. Root is not bound by these bits, hence the other branch.
         fs::permissions(_folder, fs::perms(0500));
         Sleep(3);
         fs::permissions(_folder, fs::perms(0700));
      }
   }

   // Declared before the thread, which uses it from its start; being destroyed in reverse order,
   // the thread is joined before the path goes.
   const fs::path _folder;
   std::jthread _thread;
};

}  // namespace

// A hundred thousand lines from eight threads, through rotation and compression, while rolls and
// writes fail now and then: every line is in the files once, whole.
TEST_F(LogFilesTest, LosesNoLineHoweverRollsGo) {
   constexpr int kThreads = 8, kLines = 12'500;
   const bool hasOwnDisk = MountSmallDisk(_folder);
   JoinPool();  // which compresses
   // One level down, so that the ballast and the exchanged file lie beside the logs' folder, on
   // the same disk but out of the series. The disk has to be mounted first, or it would cover the
   // new folder.
   _folder /= "logs";
   fs::create_directory(_folder);
   Ref<Writer> file;
   GetSystemFactorySafe()->CreateRolloverLogWriter(_folder, "app", 200'000, -1, true, file);
   const Ref<Service::Logger> logger = Service::CreateLogger(file.Get(), "file", "Lines");
   {
      // Made before the threads and so destroyed after them: the folder is disturbed until the
      // last line is logged, and is back in its place when the scope ends.
      const Saboteur saboteur(_folder, hasOwnDisk);
      std::vector<std::jthread> threads;
      for (int thread = 0; thread < kThreads; ++thread) {
         threads.emplace_back([&, thread] {
            JoinPool();
            for (int i = 0; i < kLines; ++i) {
               Service::LogTo(logger.Get(), Service::Logger::kInfo, "line %1 of %2 ends", i,
                              thread);
               // 125 pauses of 10 milliseconds stretch each thread's run over more than a second,
               // so that rolls and writes meet many of the disturbances.
               if (i % 100 == 0) {
                  std::this_thread::sleep_for(std::chrono::milliseconds(10));
               }
            }
         });
      }
   }
   logger->Close();

   // A file that could not be compressed is tried again after as long as it has taken so far.
   const auto isTidy = [&] {
      std::map<int, std::string> files;
      // Just the current file may still be plain. While a number has both forms FindFiles answers
      // false, and the wait goes on.
      return FindFiles(files) && std::count_if(files.begin(), files.end(), [](const auto& file) {
                                    return file.second.ends_with(".log");
                                 }) == 1;
   };
   EXPECT_TRUE(WaitUntil(isTidy));
   ExpectEachLineOnce(kThreads, kLines);
}
