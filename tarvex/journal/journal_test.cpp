/*
 * Checks the journals from outside, by the files they leave and the text that child processes
 * print. A file comes from Put, which writes given bytes, or from an earlier child; a child then
 * starts the factory, works on it and prints, and Expect compares the output. Say turns entries
 * into short texts such as "4+/a 4-/b ", from which many expected strings are built. Disk faults
 * come from replaced system calls that the globals control. These are set within a child, so they
 * do not carry over into the next one.
 */
#include "tarvex/journal/journal_factory.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstring>

#include "tarvex/journal/file_persistence_provider.h"
#include "tarvex/platform/unnamed_file.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/child_process.h"

using namespace Tarvex;
using namespace Tarvex::Service;

namespace {

// How many of the next calls fail, as on a broken disk.
int failingSyncs = 0;
int failingCuts = 0;
// Ends the process at its next fdatasync, leaving the files as they are at that moment.
bool diesAtSync = false;
// Where the part of each file begins that cannot be read; -1 for none.
off_t firstBadByte = -1;

// Uses up one planned failure and reports it as EIO; with none left it makes the real system call.
// So failingSyncs = 1 breaks the next sync and lets the one after it through.
int CallOrFail(int& failing, long number, int file, long length) {
   if (failing > 0) {
      --failing;
      errno = EIO;
      return -1;
   }
   return static_cast<int>(syscall(number, file, length));
}

}  // namespace

// They stand in for the C library's in this program.
extern "C" int fdatasync(int file) {
   if (diesAtSync) {
      _Exit(0);
   }
   return CallOrFail(failingSyncs, SYS_fdatasync, file, 0);
}
extern "C" int ftruncate(int file, off_t length) noexcept {
   return CallOrFail(failingCuts, SYS_ftruncate, file, length);
}
extern "C" ssize_t read(int file, void* buffer, size_t length) {
   if (firstBadByte >= 0) {
      // The file offset tells how many good bytes are left. With firstBadByte 175, a read of 4096
      // at offset 75 is shortened to 100 bytes, and the next one, at 175, fails.
      const off_t good = firstBadByte - lseek(file, 0, SEEK_CUR);
      if (good <= 0) {
         errno = EIO;
         return -1;
      }
      length = std::min(length, static_cast<size_t>(good));
   }
   return syscall(SYS_read, file, buffer, length);
}

namespace {

using Factory = BasicFileOpsJournalFactory;

// The bytes as they lie in memory, which are those of the file format on a little-endian machine.
template <typename T>
std::string Raw(T value) {
   return {reinterpret_cast<const char*>(&value), sizeof value};
}

// The length includes the NUL: "/a" becomes the number 3 and three bytes, seven in all.
std::string Counted(const std::string& text) {
   return Raw<uint32_t>(text.size() + 1) + text + '\0';
}

// The length in front does not count itself.
std::string Framed(const std::string& payload) {
   return Raw<uint32_t>(payload.size()) + payload;
}

// A whole file without entries: a mark of 23 bytes, a length of 4, then the header's payload. It
// is built without JrnlHeader, so that a change of the format shows. For "1.0" the payload has 24
// bytes and the file 51.
std::string Start(const std::string& id) {
   return "OSTREL.JOURNAL.VER.1.0." + Framed(Raw<uint32_t>(2) + Raw<uint32_t>(0xFAB5D00D) +
                                             Raw<uint32_t>(7) + Raw<uint32_t>(0) + Counted(id));
}

// Op code, 64-bit time, a flag that Say shows as "+", and the path. "/a" takes 4 bytes for the
// length and 4 + 8 + 1 + 7 for the rest, 24 in all.
std::string DirRecord(const std::string& path) {
   return Framed(Raw<int32_t>(4) + Raw<int64_t>(1700000000) + '\1' + Counted(path));
}

// What the entries say, each as its op code and its main value.
std::string Say(BasicFileOpsJournal& journal) {
   std::vector<Ref<BaseJrnlEntry>> entries;
   // The list is filled even when the result is false, so that what stands before the damage is
   // printed too.
   std::string text = journal.GetEntries(entries) ? "" : "damaged ";
   for (const Ref<BaseJrnlEntry>& entry : entries) {
      text += std::to_string(entry->GetOp());
      if (const auto* dir = dynamic_cast<JrnlDirEntry*>(entry.Get())) {
         text += (dir->IsCreate() ? "+" : "-") + dir->GetDirpath();
      } else if (const auto* file = dynamic_cast<JrnlFileEntry*>(entry.Get())) {
         text += (file->IsCreate() ? "+" : "-") + file->GetFilepath();
      } else if (auto* field = dynamic_cast<BaseJrnlFieldEntry*>(entry.Get())) {
         text += field->GetFieldname() + "=" + field->FormatValue();
      } else if (const auto* undo = dynamic_cast<JrnlUndoFormerEntry*>(entry.Get())) {
         text += "@" + std::to_string(undo->GetPos());
      } else if (const auto* end = dynamic_cast<JrnlEndEntry*>(entry.Get())) {
         text += end->GetStatus() ? "done" : "failed";
      }
      text += ' ';
   }
   return text;
}

// A process has one journal manager, so each test runs in processes of their own.
class JournalTest : public ChildProcessTest {
protected:
   std::string Folder() const { return _folder + "/journals"; }

   void Put(const std::string& id, const std::string& content) const {
      // Needed because Init, which makes the directory, runs only in the children.
      std::filesystem::create_directories(Folder());
      // The temporary stream closes at the end of the statement, so the content is in the file
      // before a child starts.
      std::ofstream(Folder() + "/" + id, std::ios::binary) << content;
   }

   // Runs the function after a start, and expects that it prints this.
   void Expect(const std::string& printed, const std::function<void()>& function) {
      // A test may call this several times, and must not compare what an earlier child has
      // printed.
      std::filesystem::remove(_folder + "/output");
      EXPECT_EQ(0, Run([&] {
                   Factory::Init(Folder());
                   function();
                   // _Exit does not flush the C streams, so without this the output could be lost.
                   fflush(stdout);
                   _Exit(0);
                }));
      EXPECT_EQ(printed, Output());
   }
};

TEST_F(JournalTest, RecordsAreFoundByTheNextProcess) {
   Expect("0 1 2 3 4 5 6 ", [] {
      const auto journal = Factory::Create(7, "ab");
      // A braced list is evaluated from left to right, so the entries get the numbers 0 to 5 in
      // this order. The undo below gets 6 although Finish comes in between: the end record takes
      // no number.
      const EntryInsertionResult results[] = {
            journal->CreateRegularFile("/srv/a"), journal->DeleteDiskFile("/srv/b"),
            journal->CreateDirectory("/srv/c"),   journal->AddIntFieldEntry("n", 4294967295),
            journal->AddLongFieldEntry("l", -5),  journal->AddStringFieldEntry("s", ""),
      };
      journal->Finish(false);
      for (const EntryInsertionResult& result : results) {
         printf("%u ", result.GetNumber());
      }
      printf("%u ", journal->UndoEntry(results[1]).GetNumber());
   });
   // Numbers go on where the earlier process left them, so that no mark can mean two entries.
   Expect("ab\n5+/srv/a 5-/srv/b 4+/srv/c 6n=-1 8l=-5 7s= 2failed 3@1 7\n", [] {
      // This process knows nothing but the file. 4294967295 comes back as -1, the same 32 bits
      // read with a sign, and the new entry gets 7, one more than the undo of the earlier process.
      std::vector<Ref<BasicFileOpsJournal>> journals;
      Factory::List(journals);
      const auto header = journals.at(0)->GetHeader();
      printf("%s\n%s", header->GetCallerData().c_str(), Say(*journals[0]).c_str());
      printf("%u\n", journals[0]->CreateDirectory("/srv/d").GetNumber());
   });
}

// Compares the format in both directions: a file made by hand must open, and one made by Create,
// with caller id 7 and no data, must have the very bytes that Start gives for its name.
TEST_F(JournalTest, TheFileOfANewJournalIsAsEverywhere) {
   Put("9.0", Start("9.0"));
   Expect("9.0 7\n", [] {
      const auto journal = Factory::Get("9.0");
      printf("%s %u\n", journal->GetJournalId().c_str(), journal->GetHeader()->GetCallerId());
      Factory::Create(7, nullptr, 0);
   });
   for (const std::string& id : List("journals")) {
      EXPECT_EQ(Start(id), Read("journals/" + id));
   }
}

TEST_F(JournalTest, ATornRecordIsNoneAndSwallowsNoLaterOne) {
   const std::string whole = Start("1.0") + DirRecord("/a");
   const std::string next = DirRecord("/data/long");
   // The record has 32 bytes and is torn after 1 to 31 of them; the first three cuts split even
   // its length.
   for (size_t cut = 1; cut < next.size(); ++cut) {
      Put("1.0", whole + next.substr(0, cut));
      // Here the file has grown, but nothing of the record's content has arrived.
      Put("2.0", Start("2.0") + std::string(cut, '\0'));
      Expect("4+/a \n4+/a 4-/b 1\n4+/c \n", [] {
         const auto journal = Factory::Get("1.0");
         printf("%s\n", Say(*journal).c_str());
         // The torn piece has to go before this is written. Its length of 28 would otherwise claim
         // the beginning of the new record as its own rest. The number is 1, because a torn record
         // does not count.
         const uint32_t number = journal->DeleteDirectory("/b").GetNumber();
         printf("%s%u\n", Say(*journal).c_str(), number);
         const auto blank = Factory::Get("2.0");
         blank->CreateDirectory("/c");
         printf("%s\n", Say(*blank).c_str());
      });
   }
}

// The disk takes blocks of 512 bytes: when the power goes, those that it had not taken are zeros.
TEST_F(JournalTest, APowerCutCostsOnlyTheLastRecord) {
   const std::string whole = Start("1.0") + DirRecord("/a");
   std::string last = whole + DirRecord("/" + std::string(3000, 'x'));
   // The file has 3098 bytes, so the cuts go from 3072 down to 512. The long record keeps its
   // length in front and its full size each time; what shows that it is incomplete are the zeros
   // within its path.
   for (size_t cut = last.size() / 512 * 512; cut > whole.size(); cut -= 512) {
      std::fill(last.begin() + cut, last.end(), '\0');
      Put("1.0", last);
      Expect("4+/a 4-/b 1\n", [] {
         const auto journal = Factory::Get("1.0");
         const uint32_t number = journal->DeleteDirectory("/b").GetNumber();
         printf("%s%u\n", Say(*journal).c_str(), number);
      });
      EXPECT_TRUE(Read("journals/1.0").starts_with(whole));
   }
   // What ends in zeros by itself stays, wherever the blocks end.
   const std::string zero =
         Framed(Raw<int32_t>(8) + Raw<int64_t>(1700000000) + Counted("n") + Raw<int64_t>(0));
   // An entry with the value 0 ends in eight zeros of its own. With 1032 bytes the last block
   // holds exactly these, and with 1033 also the NUL of the name before them. None of this may be
   // taken for a lost block.
   for (size_t end = 1024; end <= 1036; ++end) {
      // An empty path gives the size of the record without its text. For an end of 1024, 75 + 22 +
      // 30 = 127 bytes are filled, and 897 letters bring the file to the size wanted.
      const size_t filled = whole.size() + DirRecord("").size() + zero.size();
      Put("1.0", whole + DirRecord(std::string(end - filled, 'x')) + zero);
      Expect("8n=0 ", [] {
         const std::string said = Say(*Factory::Get("1.0"));
         printf("%s", said.substr(said.find('8')).c_str());
      });
   }
}

TEST_F(JournalTest, TwoProcessesCannotOverwriteEachOther) {
   constexpr int kRecords = 100;
   Put("1.0", Start("1.0"));
   Expect("1 200", [] {
      // The fork comes before Get, so that each process opens the file by itself, as two programs
      // would.
      const pid_t other = fork();
      const auto journal = Factory::Get("1.0");
      for (int i = 0; i < kRecords; ++i) {
         journal->CreateDirectory("/a");
      }
      if (other == 0) {
         // The child leaves here, and the parent waits for it before it reads, so it must find all
         // 2 * 100 records.
         _Exit(0);
      }
      waitpid(other, nullptr, 0);
      std::vector<Ref<BaseJrnlEntry>> entries;
      const bool isWhole = journal->GetEntries(entries);
      printf("%d %zu", isWhole, entries.size());
   });
}

TEST_F(JournalTest, AProcessThatDiesWhileItMakesOneLeavesNone) {
   if (!Platform::CreateUnnamedFile(_folder, 0600)) {
      GTEST_SKIP() << "this file system has no files without a name";
   }
   EXPECT_EQ(0, Run([&] {
                Factory::Init(Folder());
                // Set after Init, so that the process ends within Create, at the first sync of the
                // new file. Until then the file must not have a name in the directory, or the next
                // start would find half a journal.
                diesAtSync = true;
                Factory::Create(1, "");
             }));
   EXPECT_TRUE(List("journals").empty());
}

TEST_F(JournalTest, DamageIsToldAndNeverNamesAnotherFile) {
   // A record with a 32-bit time: an end record then has a payload of 9 bytes instead of 13. The
   // last two cases show that such records may stand before those with 64-bit times, but not
   // behind them.
   const auto old = [](int32_t op, const std::string& rest) {
      return Framed(Raw(op) + Raw<int32_t>(1700000000) + rest);
   };
   // A record that is whole by its length but makes no sense is damage, and the entries before it
   // are still given. A path with a NUL inside belongs here: read as a C string it would name
   // /srv/data, which is another file. The length 0x80000000, however, leads past the end of the
   // file, so that record counts as torn and is passed over without a complaint.
   const struct {
      std::string records;
      const char* said;
   } cases[] = {
         {DirRecord("/a") + Framed(Raw<int32_t>(9) + Raw<int64_t>(1)), "damaged 4+/a "},
         {DirRecord("/a") + DirRecord(std::string("/srv/data\0old", 13)), "damaged 4+/a "},
         {DirRecord("/a") + DirRecord(""), "damaged 4+/a "},
         {DirRecord("/a") + Framed(Raw<int32_t>(4) + "abc"), "damaged 4+/a "},
         {DirRecord("/a") + Framed(Raw<int32_t>(4) + Raw<int64_t>(1) + '\1' + Raw<uint32_t>(99) +
                                   std::string("/b\0", 3)),
          "damaged 4+/a "},
         {DirRecord("/a") + Framed(Raw<int32_t>(2) + Raw<int64_t>(1) + "\1x"), "damaged 4+/a "},
         {Framed("abc"), "damaged "},
         {DirRecord("/a") + Raw<uint32_t>(0x80000000) + "x", "4+/a "},
         {DirRecord("/a") + old(2, "\1"), "damaged 4+/a "},
         // A journal with 32-bit times that was continued with today's.
         {old(4, '\1' + Counted("/old")) + old(2, "\1") + DirRecord("/new"),
          "4+/old 2done 4+/new "},
   };
   for (const auto& item : cases) {
      Put("1.0", Start("1.0") + item.records);
      Expect(item.said, [] { printf("%s", Say(*Factory::Get("1.0")).c_str()); });
   }
}

TEST_F(JournalTest, NothingIsWrittenBehindDamage) {
   // Zeros are a torn end only when nothing follows them; the "x" behind these makes them damage.
   const std::string zeros(size_t{1} << 16, '\0');
   for (const std::string& damage : {Framed(Raw<int32_t>(9) + Raw<int64_t>(1)), zeros + "x"}) {
      const std::string content = Start("1.0") + DirRecord("/a") + damage;
      Put("1.0", content);
      Expect("refused refused refused damaged 4+/a ", [] {
         const auto journal = Factory::Get("1.0");
         // Entries, undo marks and the end are all refused, since a later reader stops at the
         // damage and would not see them. Reading goes on working.
         const std::function<void()> calls[] = {[&] { journal->CreateDirectory("/b"); },
                                                [&] { journal->UndoEntry({}); },
                                                [&] { journal->Finish(true); }};
         for (const auto& call : calls) {
            try {
               call();
            } catch (const JrnlException&) {
               printf("refused ");
            }
         }
         printf("%s", Say(*journal).c_str());
      });
      // A failed EXPECT_TRUE does not print the two strings, one of which has more than 64 KiB.
      EXPECT_TRUE(content == Read("journals/1.0"));
   }
}

TEST_F(JournalTest, AnEndThatCannotBeReadIsNotLookedForWithoutEnd) {
   const std::string whole = Start("1.0") + DirRecord("/a");
   Put("1.0", whole + std::string(1000, '\0'));  // torn
   Expect("refused written", [&] {
      // The provider is used directly, so that the refused write and the good one go through the
      // same object.
      const auto file = MakeRef<JrnlFilePersistenceProvider>(Folder() + "/1.0", nullptr);
      // Behind the 75 good bytes stand 1000 zeros, of which only the first 100 can be read.
      // Whether something follows them is unknown, so the write must be refused and nothing cut
      // off.
      firstBadByte = static_cast<off_t>(whole.size()) + 100;
      try {
         file->WriteRecord(DirRecord("/b"));
      } catch (const JrnlException&) {
         printf("refused ");
      }
      // Now the zeros can be read up to the end of the file. They are taken off, and the record
      // lands at byte 75.
      firstBadByte = -1;
      file->WriteRecord(DirRecord("/b"));
      printf("written");
   });
   EXPECT_TRUE(whole + DirRecord("/b") == Read("journals/1.0"));
}

TEST_F(JournalTest, AFailedWriteLeavesOnlyWholeRecords) {
   Expect("0\nFailed to write to FILE\n4+/a 4+/b 1\n", [&] {
      const auto journal = Factory::Create(1, "");
      printf("%u\n", journal->CreateDirectory("/a").GetNumber());
      // A write beyond the file size limit would end the process with this signal; when it is
      // ignored, the write fails with EFBIG instead.
      signal(SIGXFSZ, SIG_IGN);
      const std::string path = Folder() + "/" + journal->GetJournalId();
      const rlim_t size = std::filesystem::file_size(path);
      // The record needs 61 bytes, so its beginning fits and the rest does not. Only the soft
      // limit is lowered, because a process without privileges could not raise the hard one again.
      const rlimit full{size + 20, RLIM_INFINITY};
      setrlimit(RLIMIT_FSIZE, &full);
      try {
         journal->CreateDirectory("/this/path/is/too/long/for/what/is/left");
      } catch (const JrnlException& exception) {
         std::string text = exception.what();
         // The path changes with each run, so it is replaced, and whatever the message says after
         // it is cut off. The replacement is done before the new size is worked out, as C++17 lays
         // down for chained calls.
         text.replace(text.find(path), path.size(), "FILE").resize(text.find("FILE") + 4);
         printf("%s\n", text.c_str());
      }
      // What had been written of the record must be gone again.
      EXPECT_EQ(size, std::filesystem::file_size(path));
      const rlimit room{RLIM_INFINITY, RLIM_INFINITY};
      setrlimit(RLIMIT_FSIZE, &room);
      // Gets 1, since a record that failed has used up no number.
      const uint32_t number = journal->CreateDirectory("/b").GetNumber();
      printf("%s%u\n", Say(*journal).c_str(), number);
   });
}

TEST_F(JournalTest, WhatTheDiskDoesNotTakeIsNotWritten) {
   Expect("0 refused 4+/a refused refused 1 4+/a 4+/d ", [] {
      const auto journal = Factory::Create(1, "");
      const auto record = [&](const std::string& path) {
         try {
            printf("%u ", journal->CreateDirectory(path).GetNumber());
         } catch (const JrnlException&) {
            printf("refused ");
         }
      };
      record("/a");
      // The record may be in the file, but the disk has not confirmed it. As the caller gets an
      // exception, the entry must not show up later, so it has to be taken off.
      failingSyncs = 1;
      record("/b");
      printf("%s", Say(*journal).c_str());
      // Nothing follows a piece that cannot be taken off.
      failingSyncs = 1;
      // One cut fails after the sync of "/b", the other when "/c" first tries to remove that
      // piece. So "/c" is refused though no sync fails any more. For "/d" the cut succeeds, and it
      // gets the number 1.
      failingCuts = 2;
      record("/b");
      record("/c");
      record("/d");
      printf("%s", Say(*journal).c_str());
   });
}

TEST_F(JournalTest, WhatCannotBeMadeLeavesNothing) {
   Expect("refused refused refused refused ", [] {
      const auto isRefused = [](const std::function<void()>& function) {
         try {
            function();
            return "done ";
         } catch (const JrnlException&) {
            return "refused ";
         }
      };
      signal(SIGXFSZ, SIG_IGN);
      std::string results;
      // Not even the beginning of the file fits, or not all of the first record.
      for (const rlim_t size : {10, 40}) {
         // 10 bytes end within the mark of 23, and 40 within the header's record, as the whole
         // file would have more than 50.
         const rlimit full{size, RLIM_INFINITY};
         setrlimit(RLIMIT_FSIZE, &full);
         results += isRefused([] { Factory::Create(1, ""); });
      }
      const rlimit room{RLIM_INFINITY, RLIM_INFINITY};
      setrlimit(RLIMIT_FSIZE, &room);
      auto journal = Factory::Create(1, "");
      for (const std::string& path : {std::string(), std::string("/srv/data\0old", 13)}) {
         results += isRefused([&] { journal->DeleteDirectory(path); });
      }
      // Say adds nothing to the output, because the two refused paths have left no entry.
      printf("%s%s", results.c_str(), Say(*journal).c_str());
      // With this journal gone, the directory is empty only if the two failed calls of Create have
      // left no file either.
      Factory::Delete(journal);
   });
   EXPECT_TRUE(List("journals").empty());
}

TEST_F(JournalTest, ListFindsAllJournalsAndNothingElse) {
   constexpr int kCount = 200;
   for (int i = 0; i < kCount; ++i) {
      Put("5." + std::to_string(i), Start("5." + std::to_string(i)));
   }
   Put("notes", "text");
   // The header says 5.0, so under this name the file is no journal.
   Put("renamed", Start("5.0"));
   // Another kind of file, another version, and two lengths that lead out of the header.
   const std::pair<size_t, char> damages[] = {{0, 'X'}, {27, '\3'}, {39, 'X'}, {43, 'X'}};
   // After 23 bytes of mark and 4 of length, the version stands at 27, the data's size at 39 and
   // the id's length at 43. An 'X' in one of the last two gives 88, while the whole payload has 25
   // bytes.
   for (const auto& [place, byte] : damages) {
      const std::string id = "8." + std::to_string(place);
      std::string content = Start(id);
      content[place] = byte;
      Put(id, content);
   }
   std::filesystem::create_directory(Folder() + "/folder");
   ASSERT_EQ(0, mkfifo((Folder() + "/pipe").c_str(), 0600));
   Expect("200 0 no journal\n", [&] {
      // With at most 64 files open, 200 journals can be held at once only if not each of them
      // keeps its file open.
      const rlimit few{64, 64};
      setrlimit(RLIMIT_NOFILE, &few);
      std::vector<std::string> ids;
      Factory::List(ids);
      printf("%zu", ids.size());
      Factory::DeleteAll();
      ids.clear();
      Factory::List(ids);
      printf(" %zu", ids.size());
      try {
         // Goes past the check of file types in List. Opening a pipe for reading can wait for a
         // writer without end, so this has to be refused without waiting.
         Factory::Get("pipe");
      } catch (const JrnlException&) {
         printf(" no journal\n");
      }
   });
   EXPECT_EQ((std::vector<std::string>{"8.0", "8.27", "8.39", "8.43", "folder", "notes", "pipe",
                                       "renamed"}),
             List("journals"));
}

TEST_F(JournalTest, IdsStayInTheDirectory) {
   // Fit for the id that leads there.
   Put("../1.0", Start("../1.0"));
   Expect("", [] {
      for (const char* id : {"", ".", "..", "../1.0", "/etc/passwd", "..\\1.0"}) {
         try {
            // The id is checked in Get, before a file is opened. The exception is what should
            // come, so the child prints only when a call succeeds.
            Factory::Delete(id);
            printf("%s was deleted\n", id);
         } catch (const JrnlException&) {
         }
      }
   });
   EXPECT_TRUE(std::filesystem::exists(_folder + "/1.0"));
}

TEST_F(JournalTest, OneObjectServesAFileUntilItIsDeleted) {
   Expect("same\nJournal delete requested, multiple owners detected\ndeleted damaged \n", [&] {
      const CapturedLog log;
      auto first = Factory::Create(1, "");
      const auto second = Factory::Get(first->GetJournalId());
      printf("%s\n", first == second ? "same" : "two");
      // Three hold the journal now: first, second and the registry. That is one more than usual,
      // hence the warning.
      Factory::Delete(first);
      Factory::Delete(first);  // which is empty now
      for (const std::string& line : log.Lines()) {
         const size_t at = line.find("Journal delete");
         if (at != line.npos) {
            // The 50 characters end before the id and the number of holders.
            printf("%s\n", line.substr(at, 50).c_str());
         }
      }
      try {
         // The object outlives its file: it must refuse to write, and reads as damaged without
         // entries. As the last line is printed only in the handler, a write that succeeded would
         // fail the test.
         second->CreateDirectory("/a");
      } catch (const JrnlException&) {
         printf("%s%s\n", first ? "" : "deleted ", Say(*second).c_str());
      }
   });
   EXPECT_TRUE(List("journals").empty());
}

TEST_F(JournalTest, NeedsAStartAndTakesTheNextNumberWhereOneIsTaken) {
   // This child does not call Init. The status 3 shows that Create has thrown and the handler was
   // reached.
   EXPECT_EQ(3, Run([] {
                try {
                   Factory::Create(1, "");
                } catch (const JrnlException&) {
                   _Exit(3);
                }
             }));
   Expect("again\n", [&] {
      try {
         Factory::Init(Folder());
      } catch (const AlreadyInitializedException&) {
         printf("again\n");
      }
      // An earlier process of this second, or of the next ones, has left its first journals.
      for (int64_t second = 0; second < 30; ++second) {
         for (const char* number : {".0", ".1"}) {
            const std::string id = std::to_string(time(nullptr) + second) + number;
            // The content is no journal, but for Create it is enough that the name is taken.
            std::ofstream(Folder() + "/" + id) << "taken";
         }
      }
      // The counter starts at 0 in this process and rises with each try: .0 and .1 are taken, .2
      // is free. The names of 30 seconds are blocked, since the clock may move on between the loop
      // and this call.
      EXPECT_TRUE(Factory::Create(1, "")->GetJournalId().ends_with(".2"));
   });
}

}  // namespace
