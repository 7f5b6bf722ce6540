#include "tarvex/system/rw_lock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "tarvex/core/system_factory.h"
#include "tarvex/platform/thread.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

constexpr auto kUnfair = RWLockableObject::LOCKMODE_UNFAIR_TLS;
constexpr auto kFair = RWLockableObject::LOCKMODE_FAIR_TLS;
constexpr auto kPlain = RWLockableObject::LOCKMODE_FAIR;

Ref<RWLockableObject> MakeLock(RWLockableObject::LockMode mode) {
   Ref<RWLockableObject> lock;
   GetSystemFactorySafe()->CreateRWLock(mode, lock);
   return lock;
}

// Long enough for a thread to begin a wait that it is expected to be in.
void LetOthersRun() {
   std::this_thread::sleep_for(std::chrono::milliseconds(30));
}

// Waits until a thread sleeps, which first says who it is.
void WaitUntilAsleep(const std::atomic<uint32_t>& thread) {
   std::string state;
   while (state != "S") {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
      std::ifstream file("/proc/self/task/" + std::to_string(thread) + "/stat");
      std::string id, name;
      file >> id >> name >> state;
   }
}

// One action in `every` is a write, an upgrade or a long read; the others are short reads.
void LoadAtRandom(RWLockableObject::LockMode mode, uint32_t every) {
   const Ref<RWLockableObject> lock = MakeLock(mode);
   std::atomic<int> readers{0};
   int64_t value = 0, copy = 0;  // only the lock orders access to them
   std::atomic<int64_t> written{0};
   const auto write = [&] {
      EXPECT_EQ(readers.load(), 0);
      EXPECT_EQ(value, copy);
      ++value;
      ++copy;
      ++written;
   };
   std::vector<std::thread> threads;
   for (int seed = 0; seed < 6; ++seed) {
      threads.emplace_back([&, seed] {
         std::mt19937 random(seed);
         for (uint32_t i = 0; i < 500 * every; ++i) {
            const uint32_t action = random() % (3 * every);
            if (action == 0) {
               lock->WriteLock();
               write();
               if (random() % 2) {
                  lock->DowngradeWriteLock();
                  EXPECT_EQ(value, copy);
               }
               lock->Unlock();
               continue;
            }
            lock->ReadLock();
            ++readers;
            const int64_t seen = value;
            if (action == 1) {
               std::this_thread::sleep_for(std::chrono::microseconds(random() % 20));
            }
            EXPECT_EQ(seen, copy);
            --readers;
            if (action == 2 && lock->UpgradeReadLock()) {
               // Nobody has written between the read and the write.
               EXPECT_EQ(value, seen);
               write();
            }
            lock->Unlock();
         }
      });
   }
   for (auto& thread : threads) {
      thread.join();
   }
   EXPECT_EQ(value, written.load()) << "mode " << mode;
}

}  // namespace

TEST(RWLock, NoWriterBesideAnyoneUnderRandomLoad) {
   for (auto mode : {kUnfair, kFair, kPlain}) {
      LoadAtRandom(mode, 4);
      LoadAtRandom(mode, 100);  // so that readers share the lock
   }
}

// Nothing but the lock stands between these threads, so that the thread sanitizer tells whether it
// orders what they do. The readers pause: their last reads have to come before other threads'
// writes without a further word from them.
TEST(RWLock, OrdersReadsBeforeLaterWrites) {
   constexpr int64_t kWrites = 1000;
   for (auto mode : {kUnfair, kFair, kPlain}) {
      const Ref<RWLockableObject> lock = MakeLock(mode);
      int64_t value = 0;
      std::vector<std::thread> threads;
      for (int i = 0; i < 4; ++i) {
         threads.emplace_back([&] {
            for (int64_t seen = 0; seen < 2 * kWrites;) {
               for (int reads = 0; reads < 50; ++reads) {
                  lock->ReadLock();
                  EXPECT_GE(value, seen);
                  seen = value;
                  lock->Unlock();
               }
               std::this_thread::sleep_for(std::chrono::microseconds(50));
            }
         });
      }
      for (int i = 0; i < 2; ++i) {
         threads.emplace_back([&] {
            for (int64_t writes = 0; writes < kWrites; ++writes) {
               lock->WriteLock();
               ++value;
               lock->Unlock();
               if (writes % 4 == 0) {
                  std::this_thread::sleep_for(std::chrono::microseconds(100));
               }
            }
         });
      }
      for (auto& thread : threads) {
         thread.join();
      }
   }
}

TEST(RWLock, FairnessDecidesWhetherReadersOvertakeAWaitingWriter) {
   for (auto mode : {kUnfair, kFair, kPlain}) {
      const Ref<RWLockableObject> lock = MakeLock(mode);
      std::atomic<bool> written{false};
      std::atomic<uint32_t> writerId{0};
      lock->ReadLock();
      std::thread writer([&] {
         writerId = Platform::ThreadId();
         lock->WriteLock();
         written = true;
         lock->Unlock();
      });
      WaitUntilAsleep(writerId);
      std::atomic<bool> entered{false};
      std::thread reader([&] {
         lock->ReadLock();
         EXPECT_EQ(written, mode != kUnfair);
         entered = true;
         lock->Unlock();
      });
      if (mode == kUnfair) {
         reader.join();  // although the writer waits
      } else {
         LetOthersRun();
         EXPECT_FALSE(entered);
      }
      if (mode != kPlain) {
         // Who reads already may always read again.
         lock->ReadLock();
         lock->Unlock();
         EXPECT_TRUE(lock->IsReadLocked());
      }
      EXPECT_FALSE(written);
      lock->Unlock();
      writer.join();
      if (reader.joinable()) {
         reader.join();
      }
   }
}

TEST(RWLock, OneOfTwoUpgradersWinsAheadOfAWaitingWriter) {
   for (auto mode : {kUnfair, kFair, kPlain}) {
      const Ref<RWLockableObject> lock = MakeLock(mode);
      std::atomic<int> reading{0}, upgraded{0}, refused{0};
      std::atomic<bool> written{false};
      const auto upgrade = [&] {
         lock->ReadLock();
         ++reading;
         while (reading < 2) {
            std::this_thread::yield();
         }
         LetOthersRun();  // the writer waits by now
         if (lock->UpgradeReadLock()) {
            EXPECT_TRUE(lock->IsWriteLocked());
            EXPECT_EQ(refused, 1);
            EXPECT_FALSE(written);
            ++upgraded;
         } else {
            EXPECT_EQ(upgraded, 0);
            ++refused;
         }
         lock->Unlock();
      };
      std::thread first(upgrade), second(upgrade);
      while (reading < 2) {
         std::this_thread::yield();
      }
      lock->WriteLock();
      written = true;
      EXPECT_EQ(upgraded, 1);
      EXPECT_EQ(refused, 1);
      lock->Unlock();
      first.join();
      second.join();
   }
}

TEST(RWLock, CountsTheHoldsOfEachThread) {
   const Ref<RWLockableObject> lock = MakeLock(kFair);
   const auto writeElsewhere = [&] {
      std::thread([&] {
         lock->WriteLock();
         lock->Unlock();
      }).join();
   };

   lock->ReadLock();
   lock->ReadLock();
   std::thread([&] { EXPECT_TRUE(lock->IsUnlocked()); }).join();
   EXPECT_TRUE(lock->UpgradeReadLock());
   EXPECT_TRUE(lock->IsWriteLocked());
   EXPECT_FALSE(lock->IsReadLocked());
   lock->Unlock();
   EXPECT_TRUE(lock->IsUnlocked());
   writeElsewhere();

   // The writer may read; each hold ends with its own Unlock, also after a downgrade.
   lock->WriteLock();
   lock->ReadLock();
   lock->DowngradeWriteLock();
   EXPECT_FALSE(lock->IsWriteLocked());
   lock->Unlock();
   EXPECT_TRUE(lock->IsReadLocked());
   lock->Unlock();
   EXPECT_TRUE(lock->IsUnlocked());
   writeElsewhere();

   std::vector<Ref<RWLockableObject>> locks;
   for (int i = 0; i < 11; ++i) {
      locks.push_back(MakeLock(kFair));
      locks.back()->ReadLock();
   }
   for (const auto& held : locks) {
      EXPECT_TRUE(held->IsReadLocked());
      held->Unlock();
      EXPECT_TRUE(held->IsUnlocked());
   }
}
