/*
 * Checks that one statistics builder can collect a pool's figures and a queue's side by side. The
 * test fills a serial queue, lets a last item ask both for their statistics from inside the pool,
 * waits for it through a promise, and then reads the totals back by path.
 */
#include <gtest/gtest.h>

#include <future>

#include "tarvex/core/system_factory.h"
#include "tarvex/counter/stats_builder.h"

using namespace Tarvex;
using namespace Tarvex::System;

// Asked by an item while the pool's other threads may still be starting.
TEST(PoolStatistics, OneBuilderHoldsThePoolAndItsQueues) {
   // Lives until the process ends.
   static auto* const pool = new Ref<ThreadPool>;
   GetSystemFactorySafe()->CreateThreadPool(nullptr, *pool);
   WorkQueueSpec spec;
   spec.name = "statistics";
   Ref<WorkQueue> queue;
   (*pool)->CreateSerialWorkQueue(spec, queue);

   PerfCounter::LwStatsBuilderImpl builder;
   std::promise<void> done;
   for (int i = 0; i < 100; ++i) {
      queue->Post([] {});
   }
   queue->Post([&] {
      (*pool)->GetStats(builder);
      queue->GetStats(builder);
      done.set_value();
   });
   done.get_future().wait();

   // Back at the root only if both calls popped each level they pushed.
   EXPECT_EQ(builder.GetContext(), "/");
   const auto read = [&](const std::string& name) {
      int64_t value = 0;
      EXPECT_TRUE(builder.GetTotalCount(("/ThreadPool/Tarvex/" + name).c_str(), value)) << name;
      return value;
   };
   EXPECT_GE(read("BusyThreads"), 1);
   EXPECT_GE(read("IdleThreads"), 0);
   EXPECT_EQ(read("WorkQueue/statistics/QueueSize"), 0);
   // The asking item itself is the one running; the 100 before it have finished.
   EXPECT_EQ(read("WorkQueue/statistics/CurrentConcurrency"), 1);
   EXPECT_GE(read("WorkQueue/statistics/TotalExecutionCount"), 100);
   EXPECT_TRUE((*pool)->StopAndWait(10'000'000));
}
