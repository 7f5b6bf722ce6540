/*
 * Tests the lock through its two public functions on real directories, with threads and forked
 * processes as rivals. Where a rival has to be dead, remote or in another container, the fixture
 * writes its member file by hand, and the test then looks at who gets the lock and what remains in
 * the directory. Children report by exit status or shared memory, since a failed expectation in a
 * child would not reach the parent. Some tests need root, to act as several users.
 */
#include "tarvex/lib/file/file_lock.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "tarvex/lib/file/file_lock_member.h"
#include "tarvex/lib/message/message.h"
#include "tarvex/testing/without_root.h"

namespace {

// Gives each test a fresh folder. `_error` holds the outcome of the latest Lock or Unlock made
// through the fixture.
class FileLock : public testing::Test {
protected:
   FileLock() {
      mkdtemp(_folder.data());
      _file = _folder + "/f";
      // Only the folder is resolved, because canonical fails on a path that does not exist, and
      // nothing has made "f" yet.
      _directory = std::filesystem::canonical(_folder).string() + "/f.lck";
   }
   ~FileLock() override { std::filesystem::remove_all(_folder); }

   FileLockToken* Lock(const std::string& path, bool readOnly = false, uint32_t wait = 0) {
      return FileLock_Lock(path.c_str(), readOnly, wait, &_error, nullptr);
   }
   void Unlock(FileLockToken* token) { EXPECT_TRUE(FileLock_Unlock(token, &_error, nullptr)); }

   // Start and namespace stay 0 unless a test sets them, so on this machine the execution id alone
   // decides whether the member is alive. The checksum "1" stands for no real directory.
   static FileLockValues Member(const std::string& executionId) {
      FileLockValues values;
      values.machineId = FileLockGetMachineID();
      values.executionId = executionId;
      values.lamportNumber = 1;
      values.exclusive = true;
      values.locationChecksum = "1";
      return values;
   }

   // Leaves a member as another writer would.
   std::string PutMember(const std::string& name, const FileLockValues& values) {
      std::string text = FormatFileLockMember(values);
      // Pads with zero bytes to the size of a member; SplitFileLockMember stops at the first of
      // them.
      text.resize(kFileLockMemberSize);
      std::filesystem::create_directory(_directory);
      std::ofstream(_directory + "/" + name) << text;
      return _directory + "/" + name;
   }

   std::string _folder = testing::TempDir() + "file_lock.XXXXXX";
   std::string _file;
   std::string _directory;
   int _error = 0;
};

// Lies in memory that the parent and eight children map together, so it holds no pointers or
// strings.
struct Shared {
   std::atomic<int> holders;
   std::atomic<int> collisions;
   std::atomic<int> failures;
   std::atomic<int> turns[8];
   std::atomic<bool> stop;
};

// Locks and unlocks until told to stop; with `dies`, is killed by itself in its second turn.
[[noreturn]] void TakeTurns(Shared* shared, int self, const std::string& path, bool dies) {
   while (!shared->stop) {
      int error = 0;
      FileLockToken* token = FileLock_Lock(path.c_str(), false, 30000, &error, nullptr);
      if (!token) {
         ++shared->failures;
         continue;
      }
      // An old value other than 0 means that somebody else is inside at this moment.
      if (shared->holders.fetch_add(1) != 0) {
         ++shared->collisions;
      }
      // Stays inside for a while, so that a second holder would be noticed.
      usleep(200);
      --shared->holders;
      // The count of holders has already gone down, so this death is no collision. The lock itself
      // is left behind, and the others must clear it away.
      if (++shared->turns[self] == 2 && dies) {
         kill(getpid(), SIGKILL);
      }
      if (!FileLock_Unlock(token, &error, nullptr)) {
         ++shared->failures;
      }
   }
   // Ends the child here, before it can run on into the parent's test and remove the folder.
   _exit(0);
}

}  // namespace

// FILE_LOCK_SECONDS makes it longer.
TEST_F(FileLock, EightProcessesNeverHoldItTogether) {
   const char* seconds = getenv("FILE_LOCK_SECONDS");
   // MAP_SHARED lets the children's counts reach the parent; a private mapping would be copied on
   // the first write.
   void* memory =
         mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
   Shared* shared = new (memory) Shared{};
   std::ofstream(_file) << "data";
   std::filesystem::create_directory(_folder + "/d");
   std::filesystem::create_symlink(_file, _folder + "/d/link");
   std::filesystem::create_directory_symlink(_folder, _folder + "/d/folder");
   // Five spellings of one file, which must all lead to the same lock. Child 3 dies under the "C:"
   // spelling; children 0 and 5 share the plain one.
   const std::string spellings[] = {_file, _folder + "//d/../f", _folder + "/d/link", "C:" + _file,
                                    _folder + "/d/folder/f"};
   pid_t children[8];
   for (int i = 0; i < 8; ++i) {
      children[i] = fork();
      if (children[i] == 0) {
         TakeTurns(shared, i, spellings[i % std::size(spellings)], i == 3);
      }
   }
   std::this_thread::sleep_for(std::chrono::seconds(seconds ? atoi(seconds) : 2));
   shared->stop = true;
   // The counters are read after all children have ended, so none can change below.
   for (pid_t child : children) {
      int status = 0;
      waitpid(child, &status, 0);
   }
   EXPECT_EQ(shared->collisions, 0);
   EXPECT_EQ(shared->failures, 0);
   int total = 0;
   std::string all;
   for (const std::atomic<int>& turns : shared->turns) {
      // Holds for the killed child too: it counts its second turn before it dies.
      EXPECT_GT(turns, 0);
      total += turns;
      all += " " + std::to_string(turns);
   }
   RecordProperty("turns", all);
   printf("turns:%s, together %d\n", all.c_str(), total);
   // This last request also clears away anything that the killed child may still have left.
   Unlock(Lock(_file, false, 1000));
   EXPECT_FALSE(std::filesystem::exists(_directory));
   munmap(memory, sizeof(Shared));
}

TEST_F(FileLock, ThreadsOfOneProcessExcludeEachOther) {
   std::atomic<int> holders = 0;
   std::atomic<int> faults = 0;
   std::vector<std::thread> threads;
   for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
         for (int turn = 0; turn < 2; ++turn) {
            int error = 0;
            FileLockToken* token = FileLock_Lock(_file.c_str(), false, 30000, &error, nullptr);
            // Counts a fault when the lock fails or when another thread is already inside.
            faults += !token || holders.fetch_add(1) != 0;
            --holders;
            faults += token && !FileLock_Unlock(token, &error, nullptr);
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   EXPECT_EQ(faults, 0);
}

TEST_F(FileLock, ThoseWhoDoNotWaitNeverMeet) {
   std::atomic<int> holders = 0;
   std::atomic<int> turns = 0;
   std::atomic<int> faults = 0;
   std::vector<std::thread> threads;
   for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
         const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(300);
         while (std::chrono::steady_clock::now() < end) {
            int error = 0;
            FileLockToken* token = FileLock_Lock(_file.c_str(), false, 0, &error, nullptr);
            // Being refused because the lock is taken gives 0 and is no fault; an error number
            // adds to the faults.
            faults += error;
            if (token) {
               faults += holders.fetch_add(1) != 0;
               ++turns;
               --holders;
               faults += !FileLock_Unlock(token, &error, nullptr);
            }
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   EXPECT_EQ(faults, 0);
   // Without this, a lock that refused everybody would pass.
   EXPECT_GT(turns, 0);
   // Neither the lock directory nor its ".new" form may remain.
   EXPECT_TRUE(std::filesystem::is_empty(_folder));
}

TEST_F(FileLock, ARequestThatWasTakenForDeadStartsAgain) {
   // Somebody's file here keeps it to the full protocol.
   std::filesystem::create_directory(_directory + ".new");
   std::ofstream(_directory + ".new/notes.txt") << "mine";
   std::atomic<bool> stop = false;
   // Plays a process that takes requests for dead: it removes their 'D' entries and then the
   // directory. rmdir fails on a directory that is not empty, so published members survive, and a
   // request that loses its entry or directory has to begin anew.
   std::thread cleaner([&] {
      while (!stop) {
         std::error_code gone;
         for (const auto& entry : std::filesystem::directory_iterator(_directory, gone)) {
            if (entry.path().filename().string()[0] == 'D') {
               rmdir(entry.path().c_str());
            }
         }
         rmdir(_directory.c_str());
         usleep(100);
      }
   });
   int turns = 0;
   // The first failure ends the loop, so `turns` reaches 50 only if all requests got through.
   for (FileLockToken* token; turns < 50 && (token = Lock(_file, false, 500)); ++turns) {
      Unlock(token);
   }
   stop = true;
   cleaner.join();
   EXPECT_EQ(turns, 50);
   EXPECT_FALSE(std::filesystem::exists(_directory));
}

TEST_F(FileLock, ReadersShareAndKeepWritersOut) {
   FileLockToken* first = Lock(_file, true);
   FileLockToken* second = Lock(_file, true);
   ASSERT_TRUE(first && second);
   MsgList* messages = nullptr;
   EXPECT_EQ(FileLock_Lock(_file.c_str(), false, 0, &_error, &messages), nullptr);
   // 0 tells a lock that is taken from a real error; the reason is in the messages, which the
   // caller frees.
   EXPECT_EQ(_error, 0);
   ASSERT_NE(messages, nullptr);
   EXPECT_STREQ(messages->id, "msg.fileLock.win32");
   MsgList_Free(messages);
   Unlock(first);
   Unlock(second);
   EXPECT_FALSE(std::filesystem::exists(_directory));
}

TEST_F(FileLock, AFailingWaiterLeavesNothingBehind) {
   FileLockToken* held = Lock(_file);
   ASSERT_TRUE(held);
   auto count = [&] { return std::distance(std::filesystem::directory_iterator(_directory), {}); };
   EXPECT_EQ(Lock(_file, false, 100), nullptr);
   // The holder's member is left; the waiter has taken its own away.
   EXPECT_EQ(count(), 1);

   // A member that cannot be read, as a directory of that name, fails the wait for another reason.
   std::filesystem::create_directory(_directory + "/M70000.lck");
   EXPECT_EQ(Lock(_file, false, 100), nullptr);
   EXPECT_NE(_error, 0);
   // The holder's member and the directory made above.
   EXPECT_EQ(count(), 2);
   std::filesystem::remove(_directory + "/M70000.lck");
   Unlock(held);
}

// The member comes from another machine, so its process cannot be checked here and the request
// must wait for it.
TEST_F(FileLock, AWaiterIsNotFooledWhenAMembersNameIsUsedAgain) {
   FileLockValues values = Member("1-1(remote)");
   values.machineId = "uuid=another";
   std::string member = PutMember("M00001.lck", values);
   std::thread later([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(120));
      // The number 99 puts the new member behind the waiter, though the file name is the same. The
      // rename swaps it in at once, so no half-written member is seen. The name never goes away,
      // so a waiter that watched for that alone would run out of time.
      values.lamportNumber = 99;
      std::filesystem::rename(PutMember("next", values), member);
   });
   FileLockToken* token = Lock(_file, false, 5000);
   later.join();
   ASSERT_TRUE(token);
   Unlock(token);
}

TEST_F(FileLock, OnlyDeadMembersAreClearedAway) {
   std::filesystem::create_directory(_directory);
   // None of these has the form of a member name, 'M', five digits and ".lck", so they must stay.
   for (const char* name : {"notes.txt", "Mabcde.lck", "M12345.txt", "X12345.lck"}) {
      std::ofstream(_directory + "/" + name) << "mine";
   }
   // The number is beyond the largest process id of Linux, so no such process exists.
   FileLockValues values = Member("1999999999-5(gone)");
   std::string ended = PutMember("M00001.lck", values);
   // Process 1 exists but did not start at this time, so the number counts as used again by
   // another process.
   values.executionId = "1-" + std::to_string(FileLockGetIdentity().processStart + 1) + "(reused)";
   std::string reused = PutMember("M00002.lck", values);
   // Far from 512 bytes, thus damaged and not a living member.
   std::ofstream(_directory + "/M00003.lck") << "short";
   Unlock(Lock(_file));
   EXPECT_FALSE(std::filesystem::exists(ended));
   EXPECT_FALSE(std::filesystem::exists(reused));
   // The four foreign files are left, so the short member is gone as well.
   EXPECT_EQ(std::distance(std::filesystem::directory_iterator(_directory), {}), 4);

   // The same execution id that was dead above now belongs to another machine, where it cannot be
   // checked, so the member stays and keeps us out.
   values.machineId = "uuid=another";
   std::string remote = PutMember("M00004.lck", values);
   EXPECT_EQ(Lock(_file), nullptr);
   EXPECT_TRUE(std::filesystem::exists(remote));
}

TEST_F(FileLock, WhereIdsSayNothingAMemberLivesAsLongAsItsFileIsLocked) {
   const FileLockIdentity& own = FileLockGetIdentity();
   // Flips the lowest bit of the upper half, which IsFileLockMemberAlive compares as the boot.
   const uint64_t otherBoot = own.processStart ^ uint64_t { 1 } << 32;
   const struct {
      const char* place;
      uint64_t processStart;
      uint64_t processNamespace;
   } cases[] = {{"another container", own.processStart, 1},
                {"a clone of this machine", otherBoot, own.processNamespace},
                {"a container of a clone", otherBoot, 1}};
   for (const auto& each : cases) {
      SCOPED_TRACE(each.place);
      // No process has this id, so a check by id would drop the member; the lock on its file must
      // keep it.
      FileLockValues values = Member("1999999999-5(server)");
      values.processStart = each.processStart;
      values.processNamespace = each.processNamespace;
      // A flock belongs to the opened file, so it stands against another open of the same file
      // even within this process.
      int holder = open(PutMember("M00001.lck", values).c_str(), O_RDONLY);
      ASSERT_EQ(flock(holder, LOCK_SH), 0);
      EXPECT_EQ(Lock(_file), nullptr);
      // Closing drops the flock, and with it the only sign that the writer lives.
      close(holder);
      FileLockToken* token = Lock(_file);
      ASSERT_TRUE(token);
      Unlock(token);
   }
}

TEST_F(FileLock, AProcessThatHadNoDescriptorLeftKnowsItselfLater) {
   // The child has a new process id, so an identity that the parent already made does not count
   // for it.
   const pid_t child = fork();
   if (child == 0) {
      rlimit usual;
      getrlimit(RLIMIT_NOFILE, &usual);
      // With a soft limit of 0 nothing can be opened, and the start cannot be read. The hard limit
      // stays, so the soft one can be raised again.
      const rlimit none{0, usual.rlim_max};
      setrlimit(RLIMIT_NOFILE, &none);
      const bool isUnknown = FileLockGetIdentity().processStart == 0;
      setrlimit(RLIMIT_NOFILE, &usual);
      _exit(isUnknown && FileLockGetIdentity().processStart != 0 ? 0 : 1);
   }
   int status = -1;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
}

TEST_F(FileLock, AFolderThatIsMovedOrCopiedTakesNoLockAlong) {
   const std::string first = _folder + "/first";
   const std::string second = _folder + "/second";
   std::filesystem::create_directory(first);
   FileLockToken* held = Lock(first + "/f");
   ASSERT_TRUE(held);
   // The copy has the member's text but is a new file, which nobody has locked. The moved member
   // is still the file that the holder keeps locked.
   std::filesystem::copy(first, second, std::filesystem::copy_options::recursive);
   std::filesystem::rename(first, _folder + "/moved");
   // Other processes know only that the writer lives.
   const auto canLock = [&](const std::string& path) {
      const pid_t child = fork();
      if (child == 0) {
         FileLockToken* token = Lock(path);
         _exit(token && FileLock_Unlock(token, &_error, nullptr) ? 0 : 1);
      }
      int status = -1;
      waitpid(child, &status, 0);
      return status == 0;
   };
   EXPECT_TRUE(canLock(second + "/f"));
   EXPECT_FALSE(canLock(_folder + "/moved/f")) << "still held";
   // Although it returns false, this frees the token and ends the lock on the member file, so the
   // moved folder is free in the next line.
   EXPECT_FALSE(FileLock_Unlock(held, &_error, nullptr)) << "its member is not where it was";
   EXPECT_TRUE(canLock(_folder + "/moved/f"));
}

TEST_F(FileLock, AFileOrLinkInPlaceOfTheLockDirectoryIsBusy) {
   std::ofstream(_directory) << "old";
   EXPECT_EQ(Lock(_file), nullptr);
   EXPECT_EQ(_error, 16);
   std::filesystem::remove(_directory);
   // The link leads nowhere, so a test that follows links would find nothing, yet the name is
   // taken and mkdir fails on it.
   std::filesystem::create_directory_symlink("nowhere", _directory);
   EXPECT_EQ(Lock(_file), nullptr);
   EXPECT_EQ(_error, 16);
}

TEST_F(FileLock, WhatAPreparingRequestLeftIsClearedAway) {
   std::string member = PutMember("M00001.lck", Member("1999999999-5(gone)"));
   // Looks as if the request had died before its directory got the final name.
   std::filesystem::rename(_directory, _directory + ".new");
   FileLockToken* token = Lock(_file);
   ASSERT_TRUE(token);
   Unlock(token);
   EXPECT_TRUE(std::filesystem::is_empty(_folder));
}

TEST_F(FileLock, AnEntryThatStaysForEightSecondsIsClearedAway) {
   // The request died when it had published its member, on another machine.
   FileLockValues values = Member("1-1(remote)");
   values.machineId = "uuid=another";
   PutMember("M00001.lck", values);
   // An entry beside the member makes others wait for its request to finish. As the writer is on
   // another machine, time alone can show that it is dead.
   std::filesystem::create_directory(_directory + "/D00001.lck");
   const auto start = std::chrono::steady_clock::now();
   FileLockToken* token = Lock(_file, false, 1000);
   ASSERT_TRUE(token);
   // Watching the entry takes its eight seconds even though the wait given is one second.
   EXPECT_GT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
   Unlock(token);
   EXPECT_FALSE(std::filesystem::exists(_directory));
}

// Only the owner of a file can remove it there.
TEST_F(FileLock, WhatTheDeadLeaveInASharedFolderKeepsNobodyOut) {
   if (geteuid() != 0) {
      GTEST_SKIP() << "only root can be two users";
   }
   // Three kinds of leftovers: a dead member, a damaged one and an entry.
   PutMember("M00001.lck", Member("1999999999-5(gone)"));
   std::ofstream(_directory + "/M00002.lck") << "damaged";
   std::filesystem::create_directory(_directory + "/D00003.lck");
   chmod(_folder.c_str(), 01777);
   // With the sticky bit, a user who owns neither the file nor the directory cannot remove it, so
   // the leftovers stay and have to be passed over.
   chmod(_directory.c_str(), 01777);
   RunWithoutRoot([&] {
      Unlock(Lock(_file, false, 1000));  // watches the entry until it is dead
      const auto start = std::chrono::steady_clock::now();
      FileLockToken* token = Lock(_file);
      ASSERT_TRUE(token);
      // The entry is still there, but it must not be watched for eight seconds again.
      EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
      // Passing over the dead must not pass over the living holder.
      EXPECT_EQ(Lock(_file), nullptr);
      Unlock(token);
   });
}

TEST_F(FileLock, ADamagedNumberDoesNotLetTwoIn) {
   FileLockValues values = Member("1-1(remote)");
   values.machineId = "uuid=another";
   // The largest number: one more would wrap to 0 and put the new request ahead of this member.
   // The lock has to refuse instead.
   values.lamportNumber = 0xFFFFFFFF;
   PutMember("M00001.lck", values);
   EXPECT_EQ(Lock(_file), nullptr);
   EXPECT_EQ(_error, 16);
}

TEST_F(FileLock, RootsLocksAreLocksForTheFoldersOwnerToo) {
   if (geteuid() == 0) {
      EXPECT_EQ(chown(_folder.c_str(), kNobody, kNobody), 0);
   }
   const pid_t child = fork();
   if (child == 0) {
      // Would make new files private to root if the lock left the mode to the umask.
      umask(0077);
      // Leaves root's member behind, which the owner of the folder must be able to judge and clear
      // away.
      _exit(Lock(_file) ? 0 : 1);  // dies with the lock
   }
   int status = -1;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
   RunWithoutRoot([&] {
      FileLockToken* token = Lock(_file);
      ASSERT_TRUE(token);
      Unlock(token);
   });
   FileLockToken* held = Lock(_file);
   ASSERT_TRUE(held);
   // Even a reader must see that root holds the lock, for which it has to read root's member.
   RunWithoutRoot([&] { EXPECT_EQ(Lock(_file, true), nullptr); });
   Unlock(held);
}

TEST_F(FileLock, AGroupSharesTheLocksOfItsFolder) {
   constexpr gid_t kGroup = 60100;
   if (geteuid() != 0) {
      GTEST_SKIP() << "only root can be two users";
   }
   ASSERT_EQ(chown(_folder.c_str(), 0, kGroup), 0);
   // The group may write, and what is made in the folder takes over its group instead of the
   // maker's own.
   ASSERT_EQ(chmod(_folder.c_str(), 02775), 0);
   // Their own groups differ, and they keep everything to themselves.
   const auto start = [&](uid_t user, const std::function<int()>& function) {
      const pid_t child = fork();
      if (child == 0) {
         const gid_t group = kGroup;
         umask(0077);
         // The user id goes last: without root the groups could no longer be changed.
         const bool isUser = syscall(SYS_setgroups, 1, &group) == 0 &&
                             setresgid(user, user, user) == 0 && setresuid(user, user, user) == 0;
         // 9 tells a failed change of user from the results of the functions, 0 and 1.
         _exit(isUser ? function() : 9);
      }
      return child;
   };
   // Gives the exit status, or the signal that ended the child as a negative number.
   const auto end = [](pid_t child) {
      int status = 0;
      waitpid(child, &status, 0);
      return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
   };
   int ready[2];
   ASSERT_EQ(pipe(ready), 0);
   const pid_t holder = start(60101, [&] {
      const bool isHeld = Lock(_file) && write(ready[1], "x", 1) == 1;
      // Keeps the lock until the signal comes; pause does not return before one.
      return isHeld ? pause() : 1;
   });
   char byte;
   // With the parent's writing end closed, read returns 0 if the holder dies early, instead of
   // waiting for ever.
   close(ready[1]);
   ASSERT_EQ(read(ready[0], &byte, 1), 1);
   close(ready[0]);
   // 0 says that the lock is another's.
   EXPECT_EQ(end(start(60102, [&] { return Lock(_file, true) || Lock(_file) ? 1 : _error; })), 0);
   kill(holder, SIGKILL);
   // The holder was killed and had not ended earlier by itself, so it held the lock during the
   // check above.
   EXPECT_EQ(end(holder), -SIGKILL);
   // Another user of the group must be able to get past what the dead holder left.
   EXPECT_EQ(end(start(60102, [&] { return Lock(_file) ? 0 : 1; })), 0);
}

TEST_F(FileLock, ReadersNeedNoRightToWrite) {
   chmod(_folder.c_str(), 0555);
   // Root is not bound by the mode of the folder, so the test has to give up that right.
   RunWithoutRoot([&] {
      FileLockToken* reader = Lock(_file, true);
      ASSERT_TRUE(reader);
      EXPECT_EQ(Lock(_file), nullptr);
      // Here the writer fails for want of the right to write, and not because a reader holds the
      // lock, which would give 0.
      EXPECT_EQ(_error, 13);
      Unlock(reader);
   });
   // Gives the right to write back, so that the fixture can remove the folder.
   chmod(_folder.c_str(), 0755);
}
