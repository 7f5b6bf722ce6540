/*
 * Stresses the list with several posting threads and one taker, which sleeps on a semaphore that
 * is released only when Add returns true. Once awake, the taker drains the list until Watch
 * returns false, then sleeps again. A lost word shows as a timeout, a wrong order as a count.
 */
#include "tarvex/pool/waiting_items.h"

#include <gtest/gtest.h>

#include <atomic>
#include <semaphore>
#include <thread>
#include <vector>

using namespace Tarvex::System;

// Each thread waits for its item now and then, so all stand still once word of one is lost.
TEST(WaitingItems, EveryItemIsTakenInOrderThoughTheTakerOnlyLooksWhenTold) {
   constexpr int kPosters = 3, kEach = 20'000;
   struct Poster {
      std::vector<WorkItem> items{kEach};
      std::atomic<int> taken{0};
   };
   WaitingItems waiting;
   std::vector<Poster> posters(kPosters);
   std::counting_semaphore<> told{0};
   std::atomic<bool> leave{false};
   std::vector<std::jthread> threads;
   for (Poster& poster : posters) {
      threads.emplace_back([&] {
         for (int i = 0; i < kEach; ++i) {
            if (waiting.Add(&poster.items[i])) {
               told.release();
            }
            // Stops at items 0, 4, 8 and so on until that item is taken, so a poster has at most
            // four outstanding, such as 5 to 8.
            while (i % 4 == 0 && poster.taken <= i && !leave) {
               std::this_thread::yield();
            }
         }
      });
   }
   int disorder = 0;
   for (int left = kPosters * kEach; left > 0;) {
      if (!told.try_acquire_for(std::chrono::seconds(20))) {
         ADD_FAILURE() << "lost with " << left << " left";
         leave = true;
         break;
      }
      do {
         while (const WorkItem* item = waiting.TakeFirst()) {
            Poster* poster = posters.data();
            while (item < poster->items.data() || item >= poster->items.data() + kEach) {
               ++poster;
            }
            // The old value of taken is the index due next from this poster; order between posters
            // is not checked.
            disorder += item != &poster->items[poster->taken++];
            --left;
         }
      } while (waiting.Watch());
   }
   threads.clear();
   EXPECT_EQ(disorder, 0);
   EXPECT_EQ(waiting.GetSize(), 0);
}
