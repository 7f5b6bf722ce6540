/*
 * Checks the list of state texts that each thread keeps about itself: a thread adds and removes
 * its own, and copies are taken from that thread or another one. The first test goes through
 * order, truncation, reuse of ids and overflow on a single thread. The second copies while a busy
 * thread keeps changing its text.
 */
#include "tarvex/system/thread_state.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "tarvex/system/thread.h"

using namespace Tarvex::System;

namespace {

using States = std::list<std::string>;

std::map<int64_t, States> Copy(unsigned int attempts = 100) {
   std::map<int64_t, States> states;
   CopyThreadStates(states, attempts);
   return states;
}

}  // namespace

TEST(ThreadState, ShowsTheStatesOfAllLivingThreadsInOrder) {
   int64_t id = 0;
   std::thread([&] {
      id = GetThreadId();
      EXPECT_EQ(AddThreadState("P"), 0u);
      EXPECT_EQ(AddThreadState("Q"), 1u);
      EXPECT_EQ(AddThreadState(std::string(300, 'R').c_str()), 2u);
      RemoveThreadState(1);
      // The freed id 1 is given out again, yet "S" is shown last: the order is that of adding, not
      // of ids.
      EXPECT_EQ(AddThreadState("S"), 1u);
      const States shown{"P", std::string(255, 'R'), "S"};
      std::thread([&] { EXPECT_EQ(Copy()[id], shown); }).join();
      EXPECT_EQ(Copy(0)[id], States{THREAD_STATE_READFAILED_TOKEN});

      // Three states are held, so thirteen more get the ids 3 to 15; the next one does not fit and
      // gets 16.
      while (AddThreadState("x") != 16) {
      }
      AddThreadState("lost");
      EXPECT_EQ(Copy()[id].size(), 17u);
      EXPECT_EQ(Copy()[id].back(), THREAD_STATE_OVERFLOW_TOKEN);
      // Two states overflowed, the last "x" and "lost", so the marker stays until 16 is removed
      // twice.
      RemoveThreadState(16);
      EXPECT_EQ(Copy()[id].back(), THREAD_STATE_OVERFLOW_TOKEN);
      RemoveThreadState(16);
      EXPECT_EQ(Copy()[id].back(), "x");
      for (uint64_t state = 0; state < 16; ++state) {
         RemoveThreadState(state);
      }
      ASSERT_TRUE(Copy().contains(id));
      EXPECT_TRUE(Copy()[id].empty());
   }).join();
   EXPECT_FALSE(Copy().contains(id));
}

TEST(ThreadState, ASnapshotIsNeverTorn) {
   std::atomic<bool> done{false};
   std::atomic<int64_t> id{0};
   std::thread busy([&] {
      id = GetThreadId();
      for (char letter = 'a'; !done; letter = letter == 'z' ? 'a' : letter + 1) {
         RemoveThreadState(AddThreadState(std::string(200, letter).c_str()));
      }
   });
   while (id == 0) {
      std::this_thread::yield();
   }
   for (int i = 0; i < 2000; ++i) {
      auto states = Copy(10);
      for (const std::string& state : states[id]) {
         if (state != THREAD_STATE_READFAILED_TOKEN) {
            // A mix of two texts would hold two different letters.
            EXPECT_EQ(state, std::string(200, state[0]));
         }
      }
   }
   done = true;
   busy.join();
}
