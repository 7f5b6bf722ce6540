/*
 * Exercises the MXUser locks, condition variables, barriers, semaphores and singletons from
 * several threads, then checks how they react to misuse. RunThreads and OnOtherThread join their
 * threads before they return, so bodies may capture locals by reference and the test may read
 * plain results afterwards. TestMutex runs one script over a table of functions, which holds
 * exclusive and recursive locks to the same expectations. The death tests run in child processes
 * and are judged by exit code and, for the table of misuses, by the dump on stderr.
 */
#include "tarvex/lib/lock/mx_user.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdio>
#include <functional>
#include <set>
#include <thread>
#include <vector>

#include "tarvex/lib/lock/guard.h"
#include "tarvex/lib/lock/lock_header.h"
#include "tarvex/lib/log/log.h"
#include "tarvex/testing/wait_until.h"

using namespace std::chrono_literals;

namespace {

// Returns only when all threads have ended, because the vector's jthreads join as they are
// destroyed. Each thread gets its own index from 0 to count - 1, which some bodies use to pick a
// role or a result slot.
void RunThreads(int count, const std::function<void(int)>& body) {
   std::vector<std::jthread> threads;
   for (int i = 0; i < count; ++i) {
      threads.emplace_back(body, i);
   }
}

// The join comes before the read of result, so the plain variable needs no lock. The result type
// must be default constructible, which rules out a body that returns void.
template <class Body>
auto OnOtherThread(Body body) {
   decltype(body()) result;
   std::thread([&] { result = body(); }).join();
   return result;
}

// Takes no lock while it walks the list, so the number means something only while no other thread
// creates or destroys locks. An empty list gives 0.
int LiveLocks() {
   int count = 0;
   const MXUserHeader* const head = MXUserListHead();
   for (const MXUserHeader* lock = head; lock != nullptr;) {
      ++count;
      // The list is a ring: the last lock leads back to the head, and a lone lock leads to itself
      // and counts as 1.
      lock = lock->next != head ? lock->next : nullptr;
   }
   return count;
}

// The functions of one kind of mutual exclusion.
template <class Lock>
struct Mutex {
   Lock* (*create)(const char*, uint32_t);
   void (*acquire)(Lock*);
   bool (*tryAcquire)(Lock*);
   void (*release)(Lock*);
   bool (*isHolding)(const Lock*);
   void (*destroy)(Lock*);
};
constexpr Mutex<MXUserExclLock> kExcl{MXUser_CreateExclLock,
                                      MXUser_AcquireExclLock,
                                      MXUser_TryAcquireExclLock,
                                      MXUser_ReleaseExclLock,
                                      MXUser_IsCurThreadHoldingExclLock,
                                      MXUser_DestroyExclLock};
constexpr Mutex<MXUserRecLock> kRec{MXUser_CreateRecLock,
                                    MXUser_AcquireRecLock,
                                    MXUser_TryAcquireRecLock,
                                    MXUser_ReleaseRecLock,
                                    MXUser_IsCurThreadHoldingRecLock,
                                    MXUser_DestroyRecLock};

// Both kinds let the owner in again, so the script expects two acquisitions to need two releases
// before another thread can enter.
template <class Lock>
void TestMutex(const Mutex<Lock>& kind) {
   Lock* const lock = kind.create("mutex", 1);
   const auto isFreeForOthers = [&] {
      // The other thread must release what it got, since a release belongs to the thread that
      // holds the lock. The comma turns that release into true; when the try fails, && skips it.
      return OnOtherThread([&] { return kind.tryAcquire(lock) && (kind.release(lock), true); });
   };
   EXPECT_FALSE(kind.isHolding(lock));
   kind.acquire(lock);
   EXPECT_TRUE(kind.tryAcquire(lock));
   // Two levels go down to one here, so the owner still holds the lock and others stay out until
   // the second release.
   kind.release(lock);
   EXPECT_TRUE(kind.isHolding(lock));
   EXPECT_FALSE(OnOtherThread([&] { return kind.isHolding(lock); }));
   EXPECT_FALSE(isFreeForOthers());
   kind.release(lock);
   EXPECT_TRUE(isFreeForOthers());

   // A plain int on purpose: if two threads were ever inside together, updates could get lost and
   // the total would fall short of 8 * 5000 = 40000.
   int counter = 0;
   RunThreads(8, [&](int) {
      for (int i = 0; i < 5000; ++i) {
         kind.acquire(lock);
         // The nested pair makes the inner release leave a level in place; a lock that opened
         // there would still pass the count, but would fail at the outer release.
         kind.acquire(lock);
         ++counter;
         kind.release(lock);
         kind.release(lock);
      }
   });
   EXPECT_EQ(counter, 40000);
   kind.destroy(lock);
   // Destroying null must do nothing.
   kind.destroy(nullptr);
}

TEST(MXUser, ExclusiveLockExcludesOthersAndLetsItsOwnerIn) {
   TestMutex(kExcl);
}
TEST(MXUser, RecursiveLockExcludesOthersAndLetsItsOwnerIn) {
   TestMutex(kRec);
}

TEST(MXUser, ReadersShareAndWritersExclude) {
   MXUserRWLock* const lock = MXUser_CreateRWLock("rw", 1);
   {
      // Readers that all wait for each other inside can only end when they share the lock.
      MXUserBarrier* const barrier = MXUser_CreateBarrier("readers", 1, 4);
      RunThreads(4, [&](int) {
         const MXUserReadGuard guard(lock);
         MXUser_EnterBarrier(barrier);
         EXPECT_TRUE(MXUser_IsCurThreadHoldingRWLock(lock, kMXUserHeldForRead));
         EXPECT_TRUE(MXUser_IsCurThreadHoldingRWLock(lock, kMXUserHeld));
         EXPECT_FALSE(MXUser_IsCurThreadHoldingRWLock(lock, kMXUserHeldForWrite));
      });
      MXUser_DestroyBarrier(barrier);
   }
   // Writers raise both numbers under one write hold. A reader let in halfway would see first one
   // ahead of second.
   int first = 0;
   int second = 0;
   RunThreads(8, [&](int index) {
      for (int i = 0; i < 2000; ++i) {
         // Threads 0 and 1 write, the other six read, so the total is 2 * 2000 = 4000.
         if (index < 2) {
            const MXUserWriteGuard guard(lock);
            ++first;
            ++second;
         } else {
            const MXUserReadGuard guard(lock);
            EXPECT_EQ(first, second);
         }
      }
   });
   EXPECT_EQ(second, 4000);
   EXPECT_FALSE(MXUser_IsCurThreadHoldingRWLock(lock, kMXUserHeld));
   MXUser_DestroyRWLock(lock);
}

TEST(MXUser, WriterGetsItsTurnAmongReaders) {
   MXUserRWLock* const lock = MXUser_CreateRWLock("rw", 1);
   std::atomic<bool> written{false};
   RunThreads(5, [&](int index) {
      if (index == 0) {
         // Gives the four readers time to start overlapping before the writer asks for the lock.
         std::this_thread::sleep_for(10ms);
         const MXUserWriteGuard guard(lock);
         written = true;
         return;
      }
      // Holds overlap: at no time is the lock free of readers.
      const auto deadline = std::chrono::steady_clock::now() + 20s;
      // The deadline turns a starved writer into a failed expectation: the readers stop after 20
      // seconds, the writer gets in, and the test still ends.
      while (!written && std::chrono::steady_clock::now() < deadline) {
         const MXUserReadGuard guard(lock);
         // Readers hold for 1, 2, 3 or 4 ms, which keeps their releases out of step.
         std::this_thread::sleep_for(std::chrono::milliseconds(index));
      }
      EXPECT_TRUE(written);
   });
   MXUser_DestroyRWLock(lock);
}

// The waiter holds the lock three levels deep. If the wait gave up only one of them, this thread
// could not get in to set ready, and the test would not pass.
TEST(MXUser, WaitGivesUpEveryLevelAndRestoresIt) {
   MXUserRecLock* const lock = MXUser_CreateRecLock("nested", 1);
   MXUserCondVar* const condVar = MXUser_CreateCondVarRecLock(lock);
   bool waiting = false;
   bool ready = false;
   std::thread waiter([&] {
      const MXUserRecGuard first(lock);
      const MXUserRecGuard second(lock);
      const MXUserRecGuard third(lock);
      waiting = true;
      // Checks ready again after each wake, since a condition variable may wake without a signal.
      while (!ready) {
         MXUser_WaitCondVarRecLock(lock, condVar);
      }
      // Three restored levels less two leave one, so the lock must still be held. The two
      // acquisitions after the check bring back the levels that the three guards will release.
      MXUser_ReleaseRecLock(lock);
      MXUser_ReleaseRecLock(lock);
      EXPECT_TRUE(MXUser_IsCurThreadHoldingRecLock(lock));
      MXUser_AcquireRecLock(lock);
      MXUser_AcquireRecLock(lock);
   });
   // The waiter sets waiting under the lock and next gives the lock up inside its wait. Seeing
   // true here, with the lock held, therefore means that the waiter is already waiting and the
   // signal below cannot come too early.
   EXPECT_TRUE(WaitUntil([&] {
      const MXUserRecGuard guard(lock);
      return waiting;
   }));
   {
      const MXUserRecGuard guard(lock);
      ready = true;
   }
   MXUser_SignalCondVar(condVar);
   waiter.join();
   MXUser_DestroyCondVar(condVar);
   MXUser_DestroyRecLock(lock);
}

TEST(MXUser, TimedWaitEndsWithTheLockHeld) {
   MXUserExclLock* const lock = MXUser_CreateExclLock("timed", 1);
   MXUserCondVar* const condVar = MXUser_CreateCondVarExclLock(lock);
   MXUser_AcquireExclLock(lock);
   // Nobody signals this condition, so the waits have to end by themselves. A timeout of 0 must
   // return as well, not count as no limit.
   MXUser_TimedWaitCondVarExclLock(lock, condVar, 0);
   MXUser_TimedWaitCondVarExclLock(lock, condVar, 10);
   EXPECT_TRUE(MXUser_IsCurThreadHoldingExclLock(lock));
   MXUser_ReleaseExclLock(lock);
   MXUser_DestroyCondVar(condVar);
   MXUser_DestroyExclLock(lock);
}

TEST(MXUser, BarrierReleasesItsThreadsTogetherAgainAndAgain) {
   constexpr int kRounds = 500;
   MXUserBarrier* const barrier = MXUser_CreateBarrier(nullptr, 1, 3);
   std::atomic<int> entered{0};
   RunThreads(3, [&](int) {
      for (int round = 1; round <= kRounds; ++round) {
         // Counts itself before it enters, so whoever leaves round r finds at least 3 * r entries.
         // The count may be higher, as a faster thread can already have counted itself for the
         // next round.
         ++entered;
         MXUser_EnterBarrier(barrier);
         EXPECT_GE(entered, 3 * round);
      }
   });
   MXUser_DestroyBarrier(barrier);
}

// A thread that is slow to leave must not take the end of a later cycle for its own.
TEST(MXUser, BarrierTakesMoreThreadsThanOneCycle) {
   MXUserBarrier* const barrier = MXUser_CreateBarrier("crowd", 1, 2);
   // An even number of entries for cycles of two: 8000 entries make 4000 full cycles, so no thread
   // is left inside alone.
   std::atomic<int> entries{8000};
   RunThreads(8, [&](int) {
      // fetch_sub returns the old value, so exactly the values 8000 down to 1 lead to an entry,
      // however the threads share them out.
      while (entries.fetch_sub(1) > 0) {
         MXUser_EnterBarrier(barrier);
      }
   });
   MXUser_DestroyBarrier(barrier);
}

TEST(MXUser, SemaphoreCountsAndTimesOut) {
   MXUserSemaphore* const semaphore = MXUser_CreateSemaphore("count", 1);
   // A new semaphore starts at zero, so there is nothing to take before the first up.
   EXPECT_FALSE(MXUser_TryDownSemaphore(semaphore));
   MXUser_UpSemaphore(semaphore);
   EXPECT_TRUE(MXUser_TryDownSemaphore(semaphore));
   EXPECT_FALSE(MXUser_TryDownSemaphore(semaphore));
   const auto start = std::chrono::steady_clock::now();
   EXPECT_FALSE(MXUser_TimedDownSemaphore(semaphore, 50));
   EXPECT_GE(std::chrono::steady_clock::now() - start, 50ms);

   std::atomic<int> taken{0};
   // Four threads raise and four take, 1000 times each. A lost up would leave a taker waiting for
   // good, and a surplus one would show in the try after the threads have ended.
   RunThreads(8, [&](int index) {
      for (int i = 0; i < 1000; ++i) {
         if (index < 4) {
            MXUser_UpSemaphore(semaphore);
         } else {
            MXUser_DownSemaphore(semaphore);
            ++taken;
         }
      }
   });
   EXPECT_EQ(taken, 4000);
   EXPECT_FALSE(MXUser_TryDownSemaphore(semaphore));
   MXUser_DestroySemaphore(semaphore);
}

TEST(MXUser, SingletonIsOneLockForThreadsThatComeAtOnce) {
   const int before = LiveLocks();
   for (int round = 0; round < 50; ++round) {
      // Fresh storage in each round lets the eight threads race for the first creation again.
      MXUserStorage<MXUserRecLock> storage{nullptr};
      MXUserRecLock* found[8];
      RunThreads(8, [&](int index) {
         found[index] = MXUser_CreateSingletonRecLockInt(&storage, "singleton", 1);
      });
      // The set folds equal pointers into one, so size 1 means that all threads got the same lock.
      EXPECT_EQ(std::set<MXUserRecLock*>(found, found + 8).size(), 1u);
      // Locks made by threads that lost the race must be gone too, which the pointers alone would
      // not show.
      EXPECT_EQ(LiveLocks(), before + 1);
      // Brings the number of live locks back to before, on which the next round relies.
      MXUser_DestroyRecLock(storage);
   }
}

TEST(MXUser, HeadersNameNumberAndMarkLocks) {
   // The casts rely on the header lying at the start of each lock.
   const auto* const excl = reinterpret_cast<MXUserHeader*>(MXUser_CreateExclLock(nullptr, 1));
   const auto* const barrier = reinterpret_cast<MXUserHeader*>(MXUser_CreateBarrier("b", 1, 1));
   EXPECT_EQ(std::string(excl->name).substr(0, 2), "X-");
   // Without a given name the lock makes up its own. More than six characters means that over four
   // follow the prefix.
   EXPECT_GT(std::string(excl->name).size(), 6u);
   // The top four bits of the signature tell the kind of lock: 4 for exclusive, 7 for a barrier.
   EXPECT_EQ(excl->signature >> 28, 4u);
   EXPECT_EQ(barrier->signature >> 28, 7u);
   // The shift drops the four kind bits, leaving 28 bits that must be the same for locks of
   // different kinds.
   EXPECT_EQ(excl->signature << 4, barrier->signature << 4);
   // Holds because nothing else creates a lock between the two creations above.
   EXPECT_EQ(barrier->serialNumber, excl->serialNumber + 1);
}

// Each of these uses a lock against its contract.
struct Misuse {
   const char* name;
   std::function<void()> act;
   // A regular expression that is looked for in what the child process writes to stderr.
   const char* message;
};

// Each act must end the process itself; one that returns fails its death test. The locks are left
// behind on purpose, as the process ends with them.
const Misuse kMisuses[] = {
      {"destroy held exclusive",
       [] {
          // The rank differs from 0 so that the dump has a value to show, expected as 0x12.
          MXUserExclLock* const lock = MXUser_CreateExclLock("held", 0x12);
          MXUser_AcquireExclLock(lock);
          MXUser_DestroyExclLock(lock);
       },
       "MXUserDumpExclLock: Exclusive lock @ [0-9A-F]+\n\tsignature 0x4.*\n\tname held\n\trank "
       "0x12\n"
       "\tserial number [0-9]+\n\tlock count 1\n(.|\n)*"
       "MXUser_DestroyExclLock: Destroy of an acquired exclusive lock"},
      {"destroy held recursive",
       [] {
          MXUserRecLock* const lock = MXUser_CreateRecLock("held", 0);
          MXUser_AcquireRecLock(lock);
          MXUser_DestroyRecLock(lock);
       },
       "MXUserCondDestroyRecLock: Destroy of an acquired recursive lock"},
      {"release by another thread",
       [] {
          MXUserExclLock* const lock = MXUser_CreateExclLock("held", 0);
          MXUser_AcquireExclLock(lock);
          // Holding belongs to a thread, so the release is refused although the lock is taken.
          std::thread([&] { MXUser_ReleaseExclLock(lock); }).join();
       },
       "MXUser_ReleaseExclLock: Release of an unacquired exclusive lock"},
      {"write after read",
       [] {
          MXUserRWLock* const lock = MXUser_CreateRWLock("rw", 0);
          MXUser_AcquireForRead(lock);
          // The dump is expected to show holderCount 1: the read hold counts, the refused write
          // does not.
          MXUser_AcquireForWrite(lock);
       },
       "holderCount 1\n(.|\n)*MXUserAcquisition: AcquireForWrite after AcquireForRead"},
      {"read after write",
       [] {
          MXUserRWLock* const lock = MXUser_CreateRWLock("rw", 0);
          MXUser_AcquireForWrite(lock);
          MXUser_AcquireForRead(lock);
       },
       "MXUserAcquisition: AcquireForRead after AcquireForWrite"},
      {"release of a free read-write lock",
       [] { MXUser_ReleaseRWLock(MXUser_CreateRWLock("rw", 0)); },
       "MXUser_ReleaseRWLock: Release of an unacquired read-write lock"},
      {"destroy held read-write",
       [] {
          MXUserRWLock* const lock = MXUser_CreateRWLock("rw", 0);
          MXUser_AcquireForRead(lock);
          MXUser_DestroyRWLock(lock);
       },
       "MXUser_DestroyRWLock: Destroy on an acquired read-write lock"},
      {"unknown query", [] { MXUser_IsCurThreadHoldingRWLock(MXUser_CreateRWLock("rw", 0), 3); },
       "MXUser_IsCurThreadHoldingRWLock: unknown query type 3"},
      {"wait with another lock",
       [] {
          MXUserExclLock* const lock = MXUser_CreateExclLock("mine", 0);
          MXUserExclLock* const other = MXUser_CreateExclLock("other", 0);
          MXUser_AcquireExclLock(other);
          // The condition variable belongs to the lock named mine, so waiting with other must be
          // refused even though other is held.
          MXUser_WaitCondVarExclLock(other, MXUser_CreateCondVarExclLock(lock));
       },
       "MXUserWaitCondVar: invalid use of lock other with condVar \\(0x[0-9a-fA-Fx]+; mine\\)"},
      {"destroy a condition with a waiter",
       [] {
          MXUserExclLock* const lock = MXUser_CreateExclLock("lock", 0);
          MXUserCondVar* const condVar = MXUser_CreateCondVarExclLock(lock);
          // The pointers are captured by value, since the detached thread goes on using them
          // independently of this function's variables.
          std::thread([=] {
             MXUser_AcquireExclLock(lock);
             MXUser_WaitCondVarExclLock(lock, condVar);
          }).detach();
          // Gives the detached thread time to get into its wait before the destroy.
          std::this_thread::sleep_for(200ms);
          MXUser_DestroyCondVar(condVar);
       },
       "MXUser_DestroyCondVar: Attempted destroy on active condVar"},
      {"destroy a barrier with a thread inside",
       [] {
          // The barrier needs two threads and gets one, which stays inside and appears in the dump
          // as a count of 1.
          MXUserBarrier* const barrier = MXUser_CreateBarrier("b", 0, 2);
          std::thread([=] { MXUser_EnterBarrier(barrier); }).detach();
          std::this_thread::sleep_for(200ms);
          MXUser_DestroyBarrier(barrier);
       },
       "context\\[0\\] count 1\n(.|\n)*"
       "MXUser_DestroyBarrier: Attempted destroy on barrier while in use"},
      {"destroy a semaphore with a waiter",
       [] {
          // With the count at zero, the down blocks and keeps the reference count at 1.
          MXUserSemaphore* const semaphore = MXUser_CreateSemaphore("s", 0);
          std::thread([=] { MXUser_DownSemaphore(semaphore); }).detach();
          std::this_thread::sleep_for(200ms);
          MXUser_DestroySemaphore(semaphore);
       },
       "reference count 1\n(.|\n)*"
       "MXUser_DestroySemaphore: Attempted destroy on semaphore while in use"},
};

TEST(MXUserDeathTest, MisuseIsDumpedAndEndsTheProcess) {
   // This style runs the test binary afresh for the child instead of continuing in a forked copy,
   // which matters for code that uses threads.
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   for (const Misuse& misuse : kMisuses) {
      SCOPED_TRACE(misuse.name);
      // The child first sends its log to stderr, where the message is searched for, and only then
      // commits the misuse.
      EXPECT_EXIT(
            {
               Log_RegisterCustomOutput(
                     0, [](int32_t, char* line) { fputs(line, stderr); }, kLogInfo);
               misuse.act();
            },
            testing::ExitedWithCode(255), misuse.message);
   }
}

// The last words of a process read the product state and write to the log, whoever holds their
// locks.
TEST(MXUserDeathTest, PanickingProcessNeitherBlocksNorPanicsAgain) {
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   // The exit code is the verdict: 7 when the read hold outlived all the attempts, 1 when it got
   // lost. The second release of read has no hold left to end and must still return. _Exit leaves
   // without running static destructors.
   EXPECT_EXIT(
         {
            MXUserExclLock* const excl = MXUser_CreateExclLock("held", 0);
            MXUserRWLock* const read = MXUser_CreateRWLock("held for read", 0);
            MXUserRWLock* const written = MXUser_CreateRWLock("held for write", 0);
            std::atomic<bool> held{false};
            std::thread([&] {
               // This thread keeps both locks for longer than the child lives, so the panicking
               // thread cannot really get them.
               MXUser_AcquireExclLock(excl);
               MXUser_AcquireForWrite(written);
               held = true;
               std::this_thread::sleep_for(1h);
            }).detach();
            MXUser_AcquireForRead(read);
            while (!held) {
               std::this_thread::yield();
            }
            MXUser_SetInPanic();
            for (int i = 0; i < 1000; ++i) {
               // These guards stand for locks held by another thread and for a write on top of the
               // thread's own read. Their releases must not touch the real holds, or later turns
               // and the final query would go wrong.
               const MXUserExclGuard first(excl);
               const MXUserReadGuard second(written);
               const MXUserWriteGuard third(read);
               // Must return and leave the held lock in place, since the next turn uses it again.
               MXUser_DestroyExclLock(excl);
            }
            const bool kept = MXUser_IsCurThreadHoldingRWLock(read, kMXUserHeldForRead);
            MXUser_ReleaseRWLock(read);
            MXUser_ReleaseRWLock(read);
            _Exit(kept ? 7 : 1);
         },
         testing::ExitedWithCode(7), "");
}

}  // namespace
