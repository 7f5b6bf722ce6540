/*
 * Tests the condition with real threads: the order of waking, time-outs and a mutex that is locked
 * twice. The fixture starts waiters one after another, so their order in the queue is known, and
 * each writes its number down under the mutex once it is woken. The tests then signal and compare
 * the list with that order.
 */
#include "tarvex/system/condition.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class ConditionTest : public testing::Test {
protected:
   // Starts a thread that waits once and then writes down its number. Returns when it waits.
   void StartWaiter(int number) {
      // The thread may refer to this local, because it last touches it before the loop below can
      // see it set and return.
      bool waits = false;
      _threads.emplace_back([this, number, &waits] {
         Synchronized lock(_mutex);
         waits = true;
         _condition->Wait(_mutex.Get());
         _woken.push_back(number);
      });
      for (bool ready = false; !ready;) {
         Synchronized lock(_mutex);  // free again only while the thread waits
         ready = waits;
      }
   }

   // Returns the count it has seen, which may be more than was asked for, or 0 when the time runs
   // out.
   size_t WaitForWoken(size_t count) {
      size_t woken = 0;
      const bool enough = WaitUntil([&] {
         Synchronized lock(_mutex);
         woken = _woken.size();
         return woken >= count;
      });
      return enough ? woken : 0;
   }

   // A test has to wake all its waiters, or the join here never ends.
   void TearDown() override {
      for (auto& thread : _threads) {
         thread.join();
      }
   }

   const Ref<MutexImpl> _mutex{new MutexImpl};
   const Ref<ConditionWin32> _condition{new ConditionWin32};
   std::vector<int> _woken;
   std::vector<std::thread> _threads;
};

}  // namespace

TEST_F(ConditionTest, WakesInTheOrderOfArrivalAndOnlyOnASignal) {
   _condition->Signal();  // nobody waits: not remembered
   for (int i = 0; i < 4; ++i) {
      StartWaiter(i);
   }
   // Waiting for the effect of one signal before sending the next keeps two woken threads from
   // racing for the mutex and mixing up the list.
   for (size_t i = 1; i <= 2; ++i) {
      _condition->Signal();
      EXPECT_EQ(WaitForWoken(i), i);
   }
   // Gives a thread that was woken by mistake the time to show up.
   std::this_thread::sleep_for(std::chrono::milliseconds(20));
   EXPECT_EQ(WaitForWoken(2), 2u);
   EXPECT_EQ(_woken, (std::vector<int>{0, 1}));
   _condition->Broadcast();
   EXPECT_EQ(WaitForWoken(4), 4u);
}

TEST_F(ConditionTest, TimeOutsEndWithoutASignalAndLeaveTheQueue) {
   StartWaiter(1);
   {
      Synchronized lock(_mutex);
      EXPECT_FALSE(_condition->TimedWait(_mutex.Get(), 0));
      // In microseconds, so 5 ms.
      EXPECT_FALSE(_condition->TimedWait(_mutex.Get(), 5000));
      EXPECT_TRUE(_mutex->IsLocked());
   }
   StartWaiter(2);
   // Two signals for two waiters: a timed-out wait that was still queued would swallow one of
   // them.
   _condition->Signal();
   _condition->Signal();
   EXPECT_EQ(WaitForWoken(2), 2u);
}

TEST_F(ConditionTest, WaitReleasesOneLevelOfTheMutex) {
   Synchronized outer(_mutex);
   // The second level, which the wait gives up and takes back; the outer one stays locked
   // throughout.
   _mutex->Lock();
   std::atomic<bool> isWoken{false};
   std::thread signaller([&] {
      // The waiting thread still holds the outer level, so the mutex cannot tell when it waits.
      while (!isWoken) {
         _condition->Signal();
         std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
   });
   EXPECT_TRUE(_condition->TimedWait(_mutex.Get(), -1));
   isWoken = true;
   _mutex->Unlock();
   EXPECT_TRUE(_mutex->IsLocked());
   signaller.join();
}
