/*
 * Checks which items the scheduler admits, and in what order, when items are posted, completed or
 * begin to wait. An item is named by one character, and the helpers return the names of what their
 * step admitted, so a test reads as a row of decisions. No threads take part, so the results don't
 * depend on timing. Most expected strings follow from one sum: running items plus the threads
 * reserved for more urgent levels must stay below the maximum, unless nothing as urgent runs.
 */
#include "tarvex/pool/fair_scheduler.h"

#include <gtest/gtest.h>

#include <deque>
#include <string>

#include "tarvex/pool/work_item.h"

using namespace Tarvex::System;

namespace {

// Posts items to named queues and completes them, one decision at a time.
class FairSchedulerTest : public testing::Test {
protected:
   // With 13 threads, reservations may take up to 11.
   FairSchedulerTest() { _scheduler.SetMaxThreads(13); }

   // A priority counts as a level from its first queue on, even if nothing is ever posted there.
   // So the queues a test makes decide how many threads are held back from the less urgent ones.
   QueueSchedule& Queue(int32_t priority, bool serial = false, int32_t itemWeight = 1) {
      return _scheduler.AddQueue(priority, serial, itemWeight);
   }

   // Returns the names of the items that may run now.
   std::string Post(QueueSchedule& queue, const std::string& names) {
      ReadyItems out;
      for (const char name : names) {
         WorkItem& item = _items.emplace_back();
         item.schedule = &queue;
         item.opId.text = name;
         // Only an item that finds the queue unwatched has to be reported. OnPosted may already
         // admit it, so it gets the same list as Admit below.
         if (queue.waiting.Add(&item)) {
            _scheduler.OnPosted(queue, out);
         }
      }
      _scheduler.Admit(out);
      return Names(out);
   }

   // The queue must have an admitted item left. Which one ends doesn't matter, since the scheduler
   // only counts them.
   std::string Complete(QueueSchedule& queue) {
      ReadyItems out;
      _scheduler.OnCompleted(queue);
      _scheduler.Admit(out);
      return Names(out);
   }

   std::string BeginWait(QueueSchedule& queue) {
      ReadyItems out;
      _scheduler.OnWaitBegun(queue);
      _scheduler.Admit(out);
      return Names(out);
   }

   static std::string Names(ReadyItems& list) {
      std::string names;
      while (WorkItem* item = list.TakeFirst()) {
         names += item->opId.text;
      }
      return names;
   }

   FairScheduler _scheduler{9};
   // A deque, since queues keep pointers to the items and growth at the end must not move them.
   std::deque<WorkItem> _items;
};

}  // namespace

TEST_F(FairSchedulerTest, KeepsThreadsForMoreUrgentLevels) {
   QueueSchedule& completion = Queue(4);
   QueueSchedule& io = Queue(8);
   QueueSchedule& tasks = Queue(16);
   // Two more urgent levels reserve a thread each, and nine running tasks a third. The tenth task
   // is admitted at 9 + 3 = 12, the eleventh refused at 10 + 3 = 13.
   EXPECT_EQ(Post(tasks, "abcdefghijklmnop"), "abcdefghij");
   // Only one level is more urgent here: 10 + 1 and 11 + 1 are below 13, 12 + 1 is not.
   EXPECT_EQ(Post(io, "ABC"), "AB");
   EXPECT_EQ(Post(completion, "123"), "1");
   EXPECT_EQ(Complete(tasks), "2");
   EXPECT_EQ(Complete(completion), "3");
}

TEST_F(FairSchedulerTest, AlwaysRunsSomethingHoweverManyLevelsExist) {
   _scheduler.SetMaxThreads(2);
   for (int32_t priority = 0; priority < 26; ++priority) {
      Queue(priority);
   }
   QueueSchedule& last = Queue(25);
   // Reservations for the 25 levels above are cut to one of the two threads, so "a" runs at 0 + 1
   // and "b" has to wait at 1 + 1.
   EXPECT_EQ(Post(last, "ab"), "a");
   EXPECT_EQ(Complete(last), "b");
}

TEST_F(FairSchedulerTest, ATaskThatDoesNotEndLeavesRoomForOthers) {
   for (int32_t priority = 0; priority < 16; ++priority) {
      Queue(priority);
   }
   QueueSchedule& tasks = Queue(16);
   // Sixteen levels are more urgent, but the reserve is capped: at 2 for four threads (1 + 2 is
   // below 4, 2 + 2 is not) and at 11 for thirteen. With 22 threads the cap of 20 is not reached,
   // so six tasks run beside 16 reserved threads.
   const std::pair<int32_t, std::string> cases[] = {{1, "a"},  {2, "a"},   {3, "a"},
                                                    {4, "ab"}, {13, "ab"}, {22, "abcdef"}};
   for (const auto& [maxThreads, admitted] : cases) {
      _scheduler.SetMaxThreads(maxThreads);
      EXPECT_EQ(Post(tasks, "abcdefg"), admitted) << maxThreads;
      for (int i = 0; i < 7; ++i) {
         Complete(tasks);
      }
   }
}

TEST_F(FairSchedulerTest, WhateverLessUrgentWorkDoesMoreUrgentWorkGoesOn) {
   QueueSchedule& urgent = Queue(4);
   QueueSchedule& io = Queue(8);
   QueueSchedule& tasks = Queue(16);
   for (const int32_t maxThreads : {1, 2, 3}) {
      _scheduler.SetMaxThreads(maxThreads);
      // With one thread the task already fills the pool. What follows is then admitted only
      // because nothing as urgent runs.
      EXPECT_EQ(Post(tasks, "ab"), "a") << maxThreads;
      EXPECT_EQ(Post(io, "xyz").substr(0, 1), "x") << maxThreads;
      EXPECT_EQ(Post(urgent, "1"), "1") << maxThreads;
      Complete(urgent);
      for (int i = 0; i < 3; ++i) {
         Complete(io);
      }
      EXPECT_EQ(Complete(tasks), "b") << maxThreads;
      Complete(tasks);
   }
}

// They go before all, but are no reason to keep anybody waiting.
TEST_F(FairSchedulerTest, TheLibrarysOwnStepsGoFirst) {
   QueueSchedule& steps = Queue(FairScheduler::kSteps);
   QueueSchedule& io = Queue(8);
   QueueSchedule& tasks = Queue(16);
   EXPECT_EQ(_scheduler.GetLevelCount(), 2);
   EXPECT_EQ(Post(tasks, std::string(20, 't')).size(), 11u);
   EXPECT_EQ(Post(io, "abc"), "ab");
   EXPECT_EQ(Post(steps, "123"), "1");  // beyond the maximum
   // Still 13 running, and a step and an io item are among them, so neither kind may go beyond the
   // maximum.
   EXPECT_EQ(Complete(io), "");
   EXPECT_EQ(Complete(io), "2c");  // one below the maximum, one since nothing as urgent runs
   EXPECT_EQ(Complete(steps), "");
   EXPECT_EQ(Complete(steps), "3");
}

// Waits end when work stands still because of them, not when it only has to wait its turn.
TEST_F(FairSchedulerTest, WhatWaitsForMoreUrgentWorkDoesNotStandStill) {
   QueueSchedule& io = Queue(8);
   QueueSchedule& others = Queue(12);
   _scheduler.SetMaxThreads(4);
   EXPECT_EQ(Post(io, "abcdefgh"), "abcd");
   EXPECT_EQ(Post(others, "x"), "");
   // Closes the interval in which the first four were admitted, so that the counts below start
   // afresh.
   _scheduler.CountStandstill(2);
   for (int second = 0; second < 3; ++second) {
      EXPECT_EQ(Complete(io).size(), 1u);
      EXPECT_EQ(_scheduler.CountStandstill(2), 0);
   }
   // Nothing was admitted since the last question, and "h" is still waiting. Without the two that
   // wait, it would have had room.
   EXPECT_EQ(_scheduler.CountStandstill(2), 1);
   EXPECT_EQ(_scheduler.CountStandstill(2), 2);
}

TEST_F(FairSchedulerTest, ASerialQueueRunsOneItemAfterAnother) {
   QueueSchedule& serial = Queue(16, true, 3);
   EXPECT_EQ(Post(serial, "abc"), "a");
   EXPECT_EQ(Post(serial, "d"), "");
   EXPECT_EQ(Complete(serial), "b");
   EXPECT_EQ(Complete(serial), "c");
   EXPECT_EQ(Complete(serial), "d");
   EXPECT_EQ(Complete(serial), "");
   // A queue that has run empty must be able to become ready again.
   EXPECT_EQ(Post(serial, "e"), "e");
}

TEST_F(FairSchedulerTest, OthersRunWhileAnItemWaits) {
   _scheduler.SetMaxThreads(3);
   QueueSchedule& urgent = Queue(4);
   QueueSchedule& io = Queue(8);
   QueueSchedule& serial = Queue(8, true);
   EXPECT_EQ(Post(io, "abcdef"), "ab");
   EXPECT_EQ(BeginWait(io), "c");
   EXPECT_EQ(BeginWait(io), "d");
   // Both go on beside those that have taken their places; the most urgent level keeps a thread.
   _scheduler.OnWaitEnded(io);
   // Four items now run where three may, since returning from a wait asks for no place.
   _scheduler.OnWaitEnded(io);
   EXPECT_EQ(Post(urgent, "12"), "1");
   EXPECT_EQ(Complete(urgent), "2");
   EXPECT_EQ(Complete(urgent), "");
   // The running items fall from 4 to 3, 2 and 1. With one thread reserved for the urgent level,
   // only 1 + 1 is below 3, so "e" has to wait for the third completion.
   EXPECT_EQ(Complete(io), "");
   EXPECT_EQ(Complete(io), "");
   EXPECT_EQ(Complete(io), "e");
   EXPECT_EQ(Complete(io), "f");
   Complete(io);
   Complete(io);
   // A serial queue has one item under way, also while that waits.
   EXPECT_EQ(Post(serial, "xy"), "x");
   EXPECT_EQ(BeginWait(serial), "");
   _scheduler.OnWaitEnded(serial);
   EXPECT_EQ(Complete(serial), "y");
}

TEST_F(FairSchedulerTest, TheQueueWithTheLeastRunningGoesFirst) {
   _scheduler.SetMaxThreads(2);
   QueueSchedule& busy = Queue(16);
   QueueSchedule& quiet = Queue(16);
   EXPECT_EQ(Post(busy, "abcde"), "ab");
   EXPECT_EQ(Post(quiet, "xy"), "");
   EXPECT_EQ(Complete(busy), "x");  // nothing of it ran
   EXPECT_EQ(Complete(busy), "c");  // now the other way round
   EXPECT_EQ(Complete(quiet), "y");
}

TEST_F(FairSchedulerTest, WeightsDecideAmongQueuesThatRun) {
   _scheduler.SetMaxThreads(2);
   QueueSchedule& heavy = Queue(16, false, 3);
   QueueSchedule& light = Queue(16, false, 1);
   EXPECT_EQ(Post(heavy, "A"), "A");
   EXPECT_EQ(Post(light, "a"), "a");
   EXPECT_EQ(Post(heavy, "BCD"), "");
   EXPECT_EQ(Post(light, "bcd"), "");
   // Light has nothing running now and heavy still has 3, so light goes first, twice. Once "A"
   // ends, heavy is at 0 against 1.
   EXPECT_EQ(Complete(light), "b");
   EXPECT_EQ(Complete(light), "c");
   EXPECT_EQ(Complete(heavy), "B");
   EXPECT_EQ(heavy.runningWeight, 3);
   EXPECT_EQ(light.runningWeight, 1);
}

TEST_F(FairSchedulerTest, CountsReturnToWhereTheyWere) {
   _scheduler.SetMaxThreads(40);
   QueueSchedule& urgent = Queue(3);
   QueueSchedule& tasks = Queue(20);
   for (int round = 0; round < 3; ++round) {
      // Every nine running tasks reserve one more thread.
      EXPECT_EQ(Post(tasks, std::string(60, 't')).size(), 36u);
      // The 36 tasks leave four of the 40 threads, and the most urgent level may use them all. Any
      // count that failed to return to zero would change these sizes in the next round.
      EXPECT_EQ(Post(urgent, "uuuuuuu").size(), 4u);
      for (int i = 0; i < 7; ++i) {
         Complete(urgent);
      }
      for (int i = 0; i < 60; ++i) {
         Complete(tasks);
      }
      EXPECT_EQ(tasks.runningWeight, 0);
      EXPECT_EQ(tasks.waiting.GetSize(), 0);
   }
   EXPECT_EQ(tasks.executionCount, 180u);
}
