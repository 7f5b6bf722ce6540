/*
 * Measures the pool beside a Boost.Asio pool of as many threads: throughput, serial order, timers
 * and waiting times. The shared templates take the way of posting as a parameter, so both sides go
 * through the same loop. Waiting times are reported as 1 / seconds under the name that the library
 * uses for throughput, so a higher number is better everywhere. For urgent items the baseline is
 * the same pool under less load. Our pool is shared by all benchmarks, so each waits for its own
 * items before it ends.
 */
#include <benchmark/benchmark.h>

#include <algorithm>
#include <atomic>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/thread_pool.hpp>
#include <chrono>
#include <thread>
#include <vector>

#include "tarvex/core/system_factory.h"
#include "tarvex/testing/joined_pool.h"

namespace {

using namespace Tarvex;
using namespace Tarvex::System;
using Clock = std::chrono::steady_clock;

constexpr int kItems = 200'000;

// A pool of eight workers. Made once: a pool lives until the process ends.
ThreadPool* EightWorkers() {
   static ThreadPool* const pool = CreatePool(8);
   return pool;
}

void WaitFor(std::atomic<int>& done, int count) {
   while (done.load() < count) {
      std::this_thread::yield();
   }
}

// Posts the items from some threads and waits until all have run.
template <typename Post>
void PostFrom(benchmark::State& state, int posters, Post post) {
   for (auto _ : state) {
      // The items refer to this, so the pass must not end before all of them have counted.
      std::atomic<int> done{0};
      std::vector<std::thread> threads;
      for (int i = 0; i < posters; ++i) {
         threads.emplace_back([&] {
            for (int item = 0; item < kItems / posters; ++item) {
               post([&done] { done.fetch_add(1, std::memory_order_relaxed); });
            }
         });
      }
      for (auto& thread : threads) {
         thread.join();
      }
      // The division rounds down: three posters would post 66,666 items each, 199,998 in all, and
      // a wait for kItems would never end.
      WaitFor(done, kItems / posters * posters);
   }
   state.SetItemsProcessed(state.iterations() * kItems);
}

template <int kPosters>
void PoolOurs(benchmark::State& state) {
   ThreadPool* pool = EightWorkers();
   PostFrom(state, kPosters, [pool](auto work) { pool->PostLongTask(work); });
}

template <int kPosters>
void PoolBaseline(benchmark::State& state) {
   // Made outside the timed loop, so that starting the threads is not measured.
   boost::asio::thread_pool pool(8);
   PostFrom(state, kPosters, [&pool](auto work) { boost::asio::post(pool, work); });
}

void SerialOurs(benchmark::State& state) {
   // The library may call this function several times while it looks for a number of iterations,
   // and all calls use one queue. The Ref is never deleted, so the queue stays as long as the
   // pool.
   static WorkQueue* const queue = [] {
      auto* made = new Ref<WorkQueue>;
      EightWorkers()->CreateSerialWorkQueue({"serialBenchmark", 16, "", 1}, *made);
      return made->Get();
   }();
   PostFrom(state, 1, [](auto work) { queue->Post(work); });
}

void SerialBaseline(benchmark::State& state) {
   boost::asio::thread_pool pool(8);
   // A strand runs its handlers one at a time, as the serial queue does.
   auto strand = boost::asio::make_strand(pool);
   PostFrom(state, 1, [&strand](auto work) { boost::asio::post(strand, work); });
}

// How long an item of the queue waits until it runs, in seconds.
double PostAndWait(WorkQueue* queue) {
   std::atomic<bool> ran{false};
   const auto posted = Clock::now();
   Clock::time_point began;
   queue->Post([&] {
      began = Clock::now();
      ran = true;
      ran.notify_one();
   });
   // Returns at once if the item has already run. The item sets `began` before `ran`, so the time
   // can be read after this.
   ran.wait(false);
   return std::chrono::duration<double>(began - posted).count();
}

// The 99th percentile of what an urgent item waits, as a rate.
void MeasureUrgent(benchmark::State& state, bool fullPool) {
   ThreadPool* pool = EightWorkers();
   Ref<WorkQueue> urgent;
   pool->GetWorkQueue("tarvexDefaultIOCompletionQueue", urgent);
   std::atomic<bool> stop{false};
   std::atomic<int> computing{0};
   // Keeps a worker busy for 20 ms, then posts itself again. Twenty of these circulate among eight
   // workers, so tasks are always waiting while the urgent items are measured.
   std::function<void()> compute = [&] {
      for (const auto end = Clock::now() + std::chrono::milliseconds(20); Clock::now() < end;) {
      }
      if (stop) {
         --computing;
      } else {
         pool->PostLongTask(compute);
      }
   };
   for (int i = 0; fullPool && i < 20; ++i) {
      ++computing;
      pool->PostLongTask(compute);
   }
   std::vector<double> waits;
   for (auto _ : state) {
      // Counts towards the library's own time, but not towards the result, which comes from
      // `waits` alone.
      std::this_thread::sleep_for(std::chrono::microseconds(500));
      waits.push_back(PostAndWait(urgent.Get()));
   }
   stop = true;
   // The tasks refer to the locals here, so the last one has to end its round first.
   while (computing > 0) {
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   }
   std::sort(waits.begin(), waits.end());
   // Of 2000 sorted waits this is number 1980, counted from 0, so 19 are longer. A wait of 50 us
   // gives 20,000.
   state.counters["items_per_second"] = 1 / waits[waits.size() * 99 / 100];
}

void UrgentOurs(benchmark::State& state) {
   MeasureUrgent(state, true);
}

void UrgentBaseline(benchmark::State& state) {
   MeasureUrgent(state, false);
}

// What items wait for a worker when half of the workers are busy: one of 20 us comes every 5 us. As
// a rate, of the median or another share.
template <typename Post>
void MeasureWaits(benchmark::State& state, int percent, Post post) {
   constexpr int kItemsOfRun = 20'000;
   constexpr std::chrono::microseconds kInterval{5};
   // 20 us of work every 5 us keeps four of the eight workers busy.
   constexpr std::chrono::microseconds kWork{20};
   std::vector<double> waits;
   for (auto _ : state) {
      // Has its full size from the start, since the items write to its elements from other
      // threads.
      std::vector<double> own(kItemsOfRun);
      std::atomic<int> done{0};
      auto next = Clock::now();
      for (double& wait : own) {
         // When this thread was held up, it does not post all that it has missed at once.
         next = std::max(next + kInterval, Clock::now() - kInterval);
         // Spins, as a sleep could last far longer than 5 us.
         while (Clock::now() < next) {
         }
         // The time is taken as the callback is made, so the cost of posting is part of the wait.
         post([&wait, &done, kWork, posted = Clock::now()] {
            const auto began = Clock::now();
            wait = std::chrono::duration<double>(began - posted).count();
            while (Clock::now() < began + kWork) {
            }
            // Comes after `wait` is written, so WaitFor returning means that all of `own` can be
            // read.
            ++done;
         });
      }
      WaitFor(done, kItemsOfRun);
      waits.insert(waits.end(), own.begin(), own.end());
   }
   std::sort(waits.begin(), waits.end());
   state.counters["items_per_second"] = 1 / waits[waits.size() * percent / 100];
}

template <int kPercent>
void WaitOurs(benchmark::State& state) {
   ThreadPool* pool = EightWorkers();
   MeasureWaits(state, kPercent, [pool](auto work) { pool->PostLongTask(work); });
}

template <int kPercent>
void WaitBaseline(benchmark::State& state) {
   boost::asio::thread_pool pool(8);
   MeasureWaits(state, kPercent, [&pool](auto work) { boost::asio::post(pool, work); });
}

// The median time until an urgent item runs while so many others wait and all workers that may are
// busy, as a rate.
void MeasureBehind(benchmark::State& state, int waiting) {
   ThreadPool* pool = EightWorkers();
   Ref<WorkQueue> urgent;
   pool->GetWorkQueue("tarvexDefaultIOCompletionQueue", urgent);
   std::vector<double> waits;
   for (auto _ : state) {
      std::atomic<bool> stop{false};
      std::atomic<int> done{0};
      // The items that get a worker block it until `stop`, and the rest stay waiting. The urgent
      // item thus depends on a thread that the long tasks may not take.
      for (int i = 0; i < waiting; ++i) {
         pool->PostLongTask([&] {
            stop.wait(false);
            ++done;
         });
      }
      // So that the worker has slept for long in either case, and wakes as late.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      waits.push_back(PostAndWait(urgent.Get()));
      // Set before the notification, so that items which begin later don't block at all.
      stop = true;
      stop.notify_all();
      WaitFor(done, waiting);
   }
   std::sort(waits.begin(), waits.end());
   // With 11 passes this is the sixth shortest wait, with 101 the 51st.
   state.counters["items_per_second"] = 1 / waits[waits.size() / 2];
}

void BacklogOurs(benchmark::State& state) {
   MeasureBehind(state, 1'000'000);
}

// A thousandth of the backlog. If the way to an urgent item grew longer with the number of waiting
// ones, the two rates would drift apart.
void BacklogBaseline(benchmark::State& state) {
   MeasureBehind(state, 1'000);
}

constexpr int kTimers = 100'000;

// Spreads the timers over 1,000 to 50,999 us, out of order but the same in every run: 0 gives
// 1,000, 1 gives 8,919 and 7 gives 6,433. The product stays below 800 million for all timers, so
// it fits an int.
std::chrono::microseconds DelayOf(int i) {
   return std::chrono::microseconds(1000 + i * 7919 % 50'000);
}

void TimerOurs(benchmark::State& state) {
   ThreadPool* pool = EightWorkers();
   for (auto _ : state) {
      std::atomic<int> done{0};
      std::vector<Ref<ScheduledItem>> timers(kTimers);
      int cancelled = 0;
      for (int i = 0; i < kTimers; ++i) {
         pool->ScheduleLongTaskAfter([&](ScheduledItem*) { ++done; }, DelayOf(i).count(),
                                     timers[i]);
      }
      for (int i = 0; i < kTimers; i += 2) {
         // Early timers may have fired while later ones were still being made, so only successful
         // cancellations are taken off the number to wait for.
         cancelled += timers[i]->Cancel() ? 1 : 0;
      }
      WaitFor(done, kTimers - cancelled);
   }
   state.SetItemsProcessed(state.iterations() * kTimers);
}

void TimerBaseline(benchmark::State& state) {
   boost::asio::thread_pool pool(8);
   for (auto _ : state) {
      std::atomic<int> done{0};
      std::vector<std::unique_ptr<boost::asio::steady_timer>> timers(kTimers);
      for (int i = 0; i < kTimers; ++i) {
         timers[i] = std::make_unique<boost::asio::steady_timer>(pool, DelayOf(i));
         timers[i]->async_wait([&](const boost::system::error_code&) { ++done; });
      }
      for (int i = 0; i < kTimers; i += 2) {
         timers[i]->cancel();
      }
      // Asio also calls the handler of a cancelled timer, with an error code, so all of them count
      // here.
      WaitFor(done, kTimers);
   }
   state.SetItemsProcessed(state.iterations() * kTimers);
}

// Real time, since the work is done on other threads than the one that the library measures.
BENCHMARK(PoolOurs<1>)->Name("pool_1/ours")->UseRealTime();
BENCHMARK(PoolBaseline<1>)->Name("pool_1/baseline")->UseRealTime();
BENCHMARK(PoolOurs<8>)->Name("pool_8/ours")->UseRealTime();
BENCHMARK(PoolBaseline<8>)->Name("pool_8/baseline")->UseRealTime();
BENCHMARK(SerialOurs)->Name("serial/ours")->UseRealTime();
BENCHMARK(SerialBaseline)->Name("serial/baseline")->UseRealTime();
// A fixed number, so that the 99th percentile rests on enough waits.
BENCHMARK(UrgentOurs)->Name("urgent/ours")->UseRealTime()->Iterations(2000);
BENCHMARK(UrgentBaseline)->Name("urgent/baseline")->UseRealTime()->Iterations(2000);
// Few passes, as each posts and drains a million items. Both numbers are odd, so that there is a
// middle wait.
BENCHMARK(BacklogOurs)->Name("urgent_backlog/ours")->UseRealTime()->Iterations(11);
BENCHMARK(BacklogBaseline)->Name("urgent_backlog/baseline")->UseRealTime()->Iterations(101);
BENCHMARK(WaitOurs<50>)->Name("pool_wait/ours")->UseRealTime();
BENCHMARK(WaitBaseline<50>)->Name("pool_wait/baseline")->UseRealTime();
BENCHMARK(WaitOurs<99>)->Name("pool_wait_p99/ours")->UseRealTime();
BENCHMARK(WaitBaseline<99>)->Name("pool_wait_p99/baseline")->UseRealTime();
BENCHMARK(TimerOurs)->Name("timer/ours")->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(TimerBaseline)->Name("timer/baseline")->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
