/*
 * Checks the pool with real threads and real timing. A test starts a pool, posts work that counts
 * or blocks, and waits for the counters with WaitUntil, since the work runs on other threads. Most
 * tests use the fixture, which stops the pool at the end. The later ones create their pools
 * themselves, to stop them under load or to replace the way threads are created.
 */
#include "tarvex/core/thread_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <boost/asio/post.hpp>
#include <chrono>
#include <future>
#include <latch>
#include <limits>
#include <random>
#include <set>
#include <thread>
#include <vector>

#include "tarvex/config/config_factory.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/wait.h"
#include "tarvex/pool/completion_waiter.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/system/thread_control.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

using Settings = std::vector<std::pair<std::string, std::string>>;

// Pools live until the process ends, so they stay reachable.
std::vector<Ref<ThreadPool>>& Pools() {
   // Never deleted, so no pool is destroyed with the static objects at exit, when its threads
   // might still run.
   static auto* const pools = new std::vector<Ref<ThreadPool>>;
   return *pools;
}

// A view ends with its configuration, so that is kept as well.
Ref<Service::Config::View> MakeView(const Settings& settings) {
   static Ref<Service::Config> config;
   Ref<Service::Config::View> view;
   Service::CreateScratchConfig(config);
   config->GetRootView(view);
   for (const auto& [key, value] : settings) {
      view->Set(key, value);
   }
   return view;
}

ThreadPool* MakePool(const Settings& settings = {}) {
   Ref<ThreadPool> pool;
   GetSystemFactorySafe()->CreateThreadPool(MakeView(settings).Get(), pool);
   Pools().push_back(pool);
   return pool.Get();
}

// Stops the pool of the last Start when the test ends. The local variables of the test body are
// gone by then, so an item that refers to them must have run or been cancelled before the body
// returns. A test may also have stopped the pool itself, and a further stop has to succeed.
class ThreadPoolTest : public testing::Test {
protected:
   ~ThreadPoolTest() override {
      if (_pool) {
         EXPECT_TRUE(_pool->StopAndWait(10'000'000));
      }
   }

   ThreadPool* Start(const Settings& settings = {}) { return _pool = MakePool(settings); }

   // Runs the function on the queue and waits for it.
   template <typename Function>
   void Run(WorkQueue* queue, Function function) {
      // Captured by reference, which works because this call does not return before the item has
      // set it. A function that throws, or a pool that has stopped, would leave the call waiting
      // for ever.
      std::promise<void> done;
      queue->Post([&] {
         function();
         done.set_value();
      });
      done.get_future().wait();
   }

   ThreadPool* _pool = nullptr;
};

}  // namespace

// Eight threads post 3000 items each, even numbers to the long task queue and odd ones to the I/O
// queue. Each item has its own counter, so a lost item shows as well as a doubled one.
TEST_F(ThreadPoolTest, RunsEverythingOnceWithThePostersOperationId) {
   Start();
   constexpr int kPosters = 8, kEach = 3000;
   std::vector<std::atomic<int>> runs(kPosters * kEach);
   std::atomic<int> wrongIds{0}, done{0};
   std::vector<std::thread> posters;
   for (int poster = 0; poster < kPosters; ++poster) {
      posters.emplace_back([&, poster] {
         const std::string id = "op" + std::to_string(poster);
         Service::SetLogContext("opId", id);
         for (int i = 0; i < kEach; ++i) {
            (i % 2 ? _pool->GetIoQueue() : _pool->GetLongTaskQueue())->Post([&, id, poster, i] {
               wrongIds += Service::GetLogContext("opId") != id;
               ++runs[poster * kEach + i];
               // Raised last, so that a full count means the other counters are written too.
               ++done;
            });
         }
      });
   }
   for (auto& poster : posters) {
      poster.join();
   }
   EXPECT_TRUE(WaitUntil([&] { return done == kPosters * kEach; }));
   for (const auto& count : runs) {
      ASSERT_EQ(count, 1);
   }
   EXPECT_EQ(wrongIds, 0);
}

// Order is kept for each poster, not between them: items of different threads may mix, but item 7
// of a thread must follow its item 6.
TEST_F(ThreadPoolTest, ASerialQueueKeepsOrderUnderManyPosters) {
   Start();
   Ref<WorkQueue> queue;
   _pool->CreateSerialWorkQueue({"serial", 16, "", 1}, queue);
   constexpr int kPosters = 8, kEach = 2000;
   std::atomic<int> inside{0}, overlaps{0}, done{0};
   int last[kPosters] = {};  // only touched by the queue's items
   std::atomic<int> disorder{0};
   std::vector<std::thread> posters;
   for (int poster = 0; poster < kPosters; ++poster) {
      posters.emplace_back([&, poster] {
         for (int i = 1; i <= kEach; ++i) {
            queue->Post([&, poster, i] {
               overlaps += ++inside != 1;
               disorder += last[poster] != i - 1;
               last[poster] = i;
               --inside;
               // Comes last because the test, and its variables with it, may end once the final
               // item is counted.
               ++done;
            });
         }
      });
   }
   for (auto& poster : posters) {
      poster.join();
   }
   EXPECT_TRUE(WaitUntil([&] { return done == kPosters * kEach; }));
   EXPECT_EQ(overlaps, 0);
   EXPECT_EQ(disorder, 0);
}

// The default limits give 10 tasks and 10 + 2 + 1 = 13 workers. Of 30 blocking tasks 10 run and 20
// wait, yet an item on the I/O queue must still find a worker.
TEST_F(ThreadPoolTest, UrgentWorkGetsInWhileTasksFillThePool) {
   Start();
   std::atomic<bool> release{false};
   std::atomic<int> blocked{0}, left{0};
   for (int i = 0; i < 30; ++i) {
      _pool->PostLongTask([&] {
         ++blocked;
         // Returns at once if `release` is already true, so the 20 tasks that start later do not
         // block.
         release.wait(false);
         ++left;
      });
   }
   // Three of thirteen workers stay free for the two more urgent levels.
   EXPECT_TRUE(WaitUntil([&] { return blocked == 10; }));
   std::atomic<bool> ran{false};
   Run(_pool->GetIoQueue(), [&] { ran = true; });
   EXPECT_TRUE(ran);
   EXPECT_EQ(blocked, 10);
   release = true;
   release.notify_all();
   EXPECT_TRUE(WaitUntil([&] { return left == 30; }));
}

TEST_F(ThreadPoolTest, QueuesAreNamedOnceAndCompleteWhereTheySay) {
   Start();
   Ref<WorkQueue> queue, completion;
   const auto create = [&](const WorkQueueSpec& spec) { _pool->CreateFairWorkQueue(spec, queue); };
   // Each row breaks one rule: no name, a priority outside 0 to 25, weight 0, priority 3 without a
   // completion queue, or a completion queue that does not exist. The last row also shows that the
   // refusal before it left no queue named `a`, or the exception would be AlreadyExistsException.
   const WorkQueueSpec refused[] = {{"", 16, "", 1},  {"a", 26, "", 1}, {"a", -1, "", 1},
                                    {"a", 16, "", 0}, {"a", 3, "", 1},  {"a", 16, "none", 1}};
   for (const auto& spec : refused) {
      EXPECT_THROW(create(spec), InvalidArgumentException) << spec.name << spec.priority;
   }
   // The priorities lie on the borders: 8 and 9 complete on different queues, and 25 is the last
   // one allowed. `p9` has to be created before `own` can name it.
   const std::pair<WorkQueueSpec, std::string> accepted[] = {
         {{"p3", 3, "p3", 1}, "p3"},
         {{"p8", 8, "", 1}, "tarvexDefaultIOCompletionQueue"},
         {{"p9", 9, "", 1}, "tarvexDefaultIOQueue"},
         {{"p25", 25, "", 1}, "tarvexDefaultLongTaskQueue"},
         {{"own", 16, "p9", 1}, "p9"},
   };
   for (const auto& [spec, expected] : accepted) {
      create(spec);
      queue->GetCompletionQueue(completion);
      EXPECT_EQ(completion->GetName(), expected);
   }
   // Valid but for the name. The throw leaves `queue` as it was, and the next line relies on that.
   EXPECT_THROW(create({"own", 16, "", 1}), AlreadyExistsException);
   EXPECT_EQ(queue->ToString(), "WorkQueue.own, type = fair, priority = 16 , itemWeight = 1");

   Ref<WorkQueue> removed, found;
   _pool->RemoveWorkQueue("own", removed);
   _pool->GetWorkQueue("own", found);
   EXPECT_FALSE(found);
   // A removed queue still runs what is posted to it, and is the current queue while it does.
   Run(removed.Get(), [&] { EXPECT_EQ(_pool->GetCurrentWorkQueue(), removed.Get()); });
   EXPECT_THROW(_pool->GetCurrentWorkQueue(), WrongThreadException);
   // What the library's own steps make for a host goes before nobody.
   Run(GetStepQueue(_pool), [&] { EXPECT_EQ(_pool->GetCurrentWorkQueue(), _pool->GetIoQueue()); });
}

// The copy fails inside Post, when an item may already hold the queue. The exception must reach
// the caller, and the queue's reference count must be back where it was.
TEST_F(ThreadPoolTest, ACallbackThatCannotBeCopiedLeavesNothingBehind) {
   struct Callback {
      Callback() = default;
      Callback(const Callback& other) : refuses(other.refuses) {
         if (refuses) {
            throw std::bad_alloc();
         }
      }
      void operator()() const {}
      bool refuses = false;
   };
   Start();
   // Built while copies are still allowed. The flag is then set on the object inside the Functor,
   // so the next copy throws.
   Functor<void> callback{Callback()};
   callback.target<Callback>()->refuses = true;
   WorkQueue* const queue = _pool->GetIoQueue();
   const int32_t references = queue->GetRefCount();
   EXPECT_THROW(queue->Post(callback), std::bad_alloc);
   EXPECT_EQ(queue->GetRefCount(), references);
}

TEST_F(ThreadPoolTest, StartsThreadsWithTheFirstWorkOrTimerWhenToldTo) {
   Start({{"initSingleThreaded", "true"}});
   std::atomic<bool> fired{false};
   Ref<ScheduledItem> timer;
   _pool->ScheduleLongTaskAfter([&](ScheduledItem*) { fired = true; }, 1000, timer);
   EXPECT_TRUE(WaitUntil([&] { return fired.load(); }));
}

// Twenty items throw on two workers, so the pool goes on only if a worker outlives an exception,
// whatever its type.
TEST_F(ThreadPoolTest, GoesOnAfterAnExceptionWhenToldTo) {
   Start({{"catchWorkItemExceptions", "true"}, {"minThreads", "2"}, {"maxThreads", "2"}});
   Ref<WorkQueue> queue;
   _pool->CreateSerialWorkQueue({"serial", 16, "", 1}, queue);
   int held = 0;  // only touched by the queue's items, while they run or are destroyed
   for (int i = 0; i < 20; ++i) {
      // A shared_ptr runs its deleter even for null, so `held` falls when the last copy of the
      // callback is destroyed.
      queue->Post([&held, i, hold = std::shared_ptr<void>(nullptr, [&](void*) { --held; })] {
         // Finds 1 only if the callback of the item before is already destroyed, though that one
         // ended with an exception.
         EXPECT_EQ(++held, 1);
         if (i % 2) {
            throw IOException("lost");
         }
         throw 7;
      });
   }
   Run(queue.Get(), [&] { EXPECT_EQ(held, 0); });
}

TEST(ThreadPoolDeathTest, AnExceptionEndsTheProcessOtherwise) {
   // Runs the test binary anew for the child process, which therefore starts without the threads
   // that earlier tests have left.
   GTEST_FLAG_SET(death_test_style, "threadsafe");
   // The sleep keeps the child alive until a worker meets the exception. If that does not end the
   // process, the statement runs to its end and the test fails.
   EXPECT_EXIT(
         {
            MakePool()->PostLongTask([] { throw IOException("lost"); });
            std::this_thread::sleep_for(std::chrono::seconds(30));
         },
         testing::ExitedWithCode(255), "TerminateHandler called.*lost");
}

TEST_F(ThreadPoolTest, SettingsAndLimits) {
   const auto read = [](const Settings& settings) {
      ThreadPoolSettings result;
      result.Read(MakeView(settings).Get(), Service::GetDefaultLoggerSafe());
      return result;
   };
   // With a ratio of 9, the defaults of 2 and 10 tasks give 2 + 2 + 0 = 4 and 10 + 2 + 1 = 13
   // workers. The second row goes the other way: 2 * 10 / 11 = 1 task and 11 * 10 / 11 = 10. In
   // the last row 0 workers give -2 * 10 / 11 = -1 task. The maximum of workers is then raised to
   // 1, but its tasks are not derived again.
   const struct {
      Settings settings;
      int32_t minThreads, maxThreads, taskMin, taskMax;
      int64_t stack;
   } cases[] = {
         {{}, 4, 13, 2, 10, 256},
         {{{"minThreads", "4"}, {"maxThreads", "13"}}, 4, 13, 1, 10, 256},
         {{{"TaskMin", "2"}, {"TaskMax", "10"}, {"ThreadStackSizeKb", "0"}}, 4, 13, 2, 10, 256},
         {{{"ThreadStackSizeKb", "4096"}, {"reservationRatio", "-1"}}, 4, 13, 2, 10, 2048},
         {{{"ThreadStackSizeKb", "-1"}}, 4, 13, 2, 10, 32},
         {{{"minThreads", "0"}, {"maxThreads", "0"}}, 0, 1, -1, -1, 256},
   };
   for (const auto& test : cases) {
      const ThreadPoolSettings settings = read(test.settings);
      EXPECT_EQ(settings.minThreads, test.minThreads);
      EXPECT_EQ(settings.maxThreads, test.maxThreads);
      EXPECT_EQ(settings.limits.TaskMin, test.taskMin);
      EXPECT_EQ(settings.limits.TaskMax, test.taskMax);
      EXPECT_EQ(settings.stackSizeKb, test.stack);
   }

   // 14 and 13 workers give 12 * 10 / 11 = 10 and 11 * 10 / 11 = 10 tasks, so the pool accepts its
   // own limits. A maximum of 9 is then below the minimum of 10 and is refused.
   Start({{"minThreads", "14"}, {"maxThreads", "13"}});
   ThreadLimits limits;
   _pool->GetThreadLimits(limits);
   EXPECT_NO_THROW(_pool->SetThreadLimits(limits));
   limits.TaskMax = 9;
   EXPECT_THROW(_pool->SetThreadLimits(limits), InvalidArgumentException);
   limits.TaskMax = 20;
   limits.TaskMin = 18;
   _pool->SetThreadLimits(limits);
   std::atomic<int> together{0}, left{0};
   for (int i = 0; i < 18; ++i) {
      // No task leaves before all 18 are inside, so the test passes only if the pool grows beyond
      // its first 13 workers.
      _pool->PostLongTask([&] {
         ++together;
         EXPECT_TRUE(WaitUntil([&] { return together == 18; }));
         ++left;
      });
   }
   EXPECT_TRUE(WaitUntil([&] { return left == 18; }));
}

// Two tasks wait for a third that finds no place to run. The higher limit lets it start, and it
// frees the other two.
TEST_F(ThreadPoolTest, HigherLimitsFreeAPoolThatIsStuck) {
   Start({{"minThreads", "1"}, {"maxThreads", "4"}});
   std::atomic<int> waiting{0}, left{0};
   std::atomic<bool> release{false};
   for (int i = 0; i < 2; ++i) {
      _pool->PostLongTask([&] {
         ++waiting;
         release.wait(false);
         ++left;
      });
   }
   EXPECT_TRUE(WaitUntil([&] { return waiting == 2; }));
   _pool->PostLongTask([&] {
      release = true;
      release.notify_all();
   });
   // Gives the third task time to start wrongly; a pool that is merely slow passes as well.
   std::this_thread::sleep_for(std::chrono::milliseconds(5));
   EXPECT_FALSE(release);
   ThreadLimits limits;
   _pool->GetThreadLimits(limits);
   limits.TaskMax += 5;
   _pool->SetThreadLimits(limits);
   EXPECT_TRUE(WaitUntil([&] { return left == 2; }));
}

// Delays from 0 to 1900 run out while the loop cancels, so either may come first, and the answer
// of Cancel must agree with what happened.
TEST_F(ThreadPoolTest, TimersFireOrAreCancelledNeverBoth) {
   Start();
   constexpr int kTimers = 2000;
   std::vector<Ref<ScheduledItem>> timers(kTimers);
   std::vector<std::atomic<int>> fired(kTimers);
   int cancelled = 0;
   for (int i = 0; i < kTimers; ++i) {
      _pool->ScheduleIoAfter([&, i](ScheduledItem*) { ++fired[i]; }, i % 20 * 100, timers[i]);
   }
   std::vector<bool> wasCancelled(kTimers);
   for (int i = 0; i < kTimers; ++i) {
      wasCancelled[i] = timers[i]->Cancel();
      cancelled += wasCancelled[i];
      EXPECT_FALSE(wasCancelled[i] && timers[i]->Cancel());
   }
   // If 1500 were cancelled, 500 are left to fire. The sum ends the wait, and the loop below then
   // checks each timer.
   EXPECT_TRUE(WaitUntil([&] {
      int count = 0;
      for (const auto& one : fired) {
         count += one;
      }
      return count == kTimers - cancelled;
   }));
   for (int i = 0; i < kTimers; ++i) {
      EXPECT_EQ(fired[i], wasCancelled[i] ? 0 : 1);
   }
   Ref<ScheduledItem> far;
   EXPECT_THROW(_pool->ScheduleIoAfter([](ScheduledItem*) {}, -1, far), InvalidArgumentException);
   std::atomic<bool> early{false};
   // The longest delay must not overflow into a time that has passed. The timer is cancelled
   // below, since its callback refers to `early`.
   _pool->ScheduleIoAfter([&](ScheduledItem*) { early = true; },
                          std::numeric_limits<int64_t>::max(), far);
   std::this_thread::sleep_for(std::chrono::milliseconds(5));
   EXPECT_FALSE(early);
   EXPECT_TRUE(far->Cancel());
}

// A delay of 0 may fire before the object is attached, so the callback waits for `ready`.
TEST_F(ThreadPoolTest, ATimerHandsItselfToItsCallback) {
   Start();
   Ref<ScheduledItem> timer;
   std::promise<Object*> attached;
   Ref<Object> object(new NullWriter);
   std::promise<void> ready;
   std::shared_future<void> isReady = ready.get_future().share();
   _pool->ScheduleLongTaskAfter(
         [&, isReady](ScheduledItem* item) {
            isReady.wait();
            attached.set_value(item->GetRef());
         },
         0, timer);
   // Attaching the same object twice must not leave a reference behind, which the count at the end
   // would show.
   timer->SetRef(object.Get());
   timer->SetRef(object.Get());
   ready.set_value();
   EXPECT_EQ(attached.get_future().get(), object.Get());
   timer->SetRef(nullptr);
   EXPECT_EQ(object->GetRefCount(), 1);
}

TEST_F(ThreadPoolTest, WatchedHandlesRunOnceOrAreCancelled) {
   Start();
   constexpr int kHandles = 150;  // more than one poll thread watches
   std::vector<int32_t> handles(kHandles);
   std::vector<Ref<ScheduledItem>> items(kHandles);
   std::vector<std::atomic<int>> fired(kHandles);
   for (int i = 0; i < kHandles; ++i) {
      handles[i] = Platform::CreateEventDescriptor();
      _pool->WaitOnHandle([&, i] { ++fired[i]; }, handles[i], items[i]);
   }
   // Signals while the loop below cancels, so that both compete for the same handles.
   std::thread signaller([&] {
      for (const int32_t handle : handles) {
         Platform::SignalEventDescriptor(handle);
      }
   });
   std::vector<bool> cancelled(kHandles);
   // Takes every third handle, 50 of the 150. If the answer is false, the callback must run.
   for (int i = 0; i < kHandles; i += 3) {
      cancelled[i] = items[i]->Cancel();
   }
   signaller.join();
   for (int i = 0; i < kHandles; ++i) {
      EXPECT_TRUE(WaitUntil([&] { return fired[i] == (cancelled[i] ? 0 : 1); }));
      EXPECT_FALSE(items[i]->Cancel());
   }
}

// Whoever cancels may hold a lock that the callback's destruction takes.
TEST_F(ThreadPoolTest, WorkersDestroyWhatIsCancelled) {
   Start();
   const int32_t handle = Platform::CreateEventDescriptor();
   // One starts a timer that is far from due, the other watches a handle that is not signalled, so
   // only Cancel ends them.
   const std::function<void(const Functor<void>&, Ref<ScheduledItem>&)> starts[] = {
         [&](const auto& callback, auto& out) {
            _pool->ScheduleIoAfter([callback](ScheduledItem*) { callback(); }, 60'000'000, out);
         },
         [&](const auto& callback, auto& out) { _pool->WaitOnHandle(callback, handle, out); }};
   for (const auto& start : starts) {
      std::promise<WorkQueue*> destroyedOn;
      Ref<ScheduledItem> item;
      // The temporary callback is gone after this statement, which leaves the last copy to the
      // pool. Its destruction reports the queue that is current on the thread where it happens.
      start([last = std::shared_ptr<void>(nullptr,
                                          [&](void*) {
                                             destroyedOn.set_value(_pool->GetCurrentWorkQueue());
                                          })] { ADD_FAILURE(); },
            item);
      EXPECT_TRUE(item->Cancel());
      EXPECT_NE(destroyedOn.get_future().get(), nullptr);  // throws on a thread of no pool
   }
}

TEST_F(ThreadPoolTest, HandlesThatCannotBeWatchedLeaveTheOthersAlone) {
   Start();
   const uint32_t broken[] = {1'000'000, static_cast<uint32_t>(-1)};  // not open, and no handle
   Ref<ScheduledItem> items[2], item;
   for (int i = 0; i < 2; ++i) {
      _pool->WaitOnHandle([] { ADD_FAILURE(); }, broken[i], items[i]);
   }
   const int32_t event = Platform::CreateEventDescriptor();
   std::promise<void> fired;
   // Watched after the broken handles, so it fires only if they have not ended the polling.
   _pool->WaitOnHandle([&] { fired.set_value(); }, event, item);
   Platform::SignalEventDescriptor(event);
   fired.get_future().wait();
   // False although the callbacks never ran: the pool has given these handles up, and nothing is
   // left to cancel.
   EXPECT_FALSE(items[0]->Cancel());
   EXPECT_FALSE(items[1]->Cancel());
}

TEST_F(ThreadPoolTest, TheMainThreadQueueRunsOnItsThreadInOrder) {
   Start();
   EXPECT_EQ(_pool->GetMainThreadQueue(), nullptr);
   std::thread host([&] { _pool->RunMainThreadQueue(); });
   EXPECT_TRUE(WaitUntil([&] { return _pool->GetMainThreadQueue() != nullptr; }));
   std::string order;
   std::promise<std::thread::id> thread;
   for (const char name : {'a', 'b', 'c'}) {
      _pool->GetMainThreadQueue()->Post([&, name] { order += name; });
   }
   _pool->GetMainThreadQueue()->Post([&] { thread.set_value(std::this_thread::get_id()); });
   // Posted last, so `a`, `b` and `c` are in `order` when the answer comes. Until then only the
   // host thread touches the string.
   EXPECT_EQ(thread.get_future().get(), host.get_id());
   EXPECT_EQ(order, "abc");
   // Ends Run on the host thread, or the join would wait for ever. After that, RunMainThreadQueue
   // must return without blocking.
   _pool->Stop();
   host.join();
   _pool->RunMainThreadQueue();
}

TEST_F(ThreadPoolTest, AHostThreadLendsItself) {
   Start({{"minThreads", "1"}, {"maxThreads", "2"}});
   std::thread lent([&] { EXPECT_FALSE(_pool->RunAsWorker()); });
   WorkDispatcher& dispatcher = dynamic_cast<ThreadPoolFair*>(_pool)->GetDispatcher();
   EXPECT_TRUE(WaitUntil([&] { return dispatcher.GetStats().allocated == 2; }));
   std::atomic<int> together{0}, left{0};
   Ref<WorkQueue> urgent;
   _pool->GetWorkQueue("tarvexDefaultIOCompletionQueue", urgent);
   for (int i = 0; i < 2; ++i) {
      // Each item waits for the other, so the pool's own worker and the lent thread have to take
      // one each.
      urgent->Post([&] {
         ++together;
         EXPECT_TRUE(WaitUntil([&] { return together == 2; }));
         ++left;
      });
   }
   EXPECT_TRUE(WaitUntil([&] { return left == 2; }));
   // Both places are taken, so the call has to come back while the pool still runs, and it answers
   // true. After Stop the answer is false.
   EXPECT_TRUE(_pool->RunAsWorker());
   _pool->Stop();
   lent.join();
   EXPECT_FALSE(_pool->RunAsWorker());
}

TEST_F(ThreadPoolTest, EnlistingNests) {
   Start();
   _pool->EnlistThread();
   _pool->EnlistThread();
   // The second EnlistThread needs a DelistThread of its own, so the thread stays enlisted here.
   _pool->DelistThread();
   EXPECT_TRUE(IsEnlisted());
   EXPECT_EQ(GetThreadPool(), _pool);
   _pool->DelistThread();
   EXPECT_FALSE(IsEnlisted());
   EXPECT_EQ(GetThreadPool(), nullptr);
}

TEST_F(ThreadPoolTest, RefusesAnEmptyCallbackAtOnce) {
   Start();
   Ref<ScheduledItem> item;
   Ref<Thread> thread;
   // The refusal must reach the caller as an exception, not turn up later on a worker.
   // PostCompletion takes over its exception object even then.
   const std::function<void()> calls[] = {
         [&] { _pool->PostLongTask({}); },
         [&] { _pool->PostCompletion(new Exception("lost"), 0, {}); },
         [&] { _pool->ScheduleIoAfter({}, 0, item); },
         [&] { _pool->WaitOnHandle({}, 0, item); },
         [&] { _pool->WaitOnHandleKind1Completion({}, 0, item); },
         [&] { _pool->WaitOnHandleKind2Completion({}, 0, item); },
         [&] { _pool->CreateThread({}, "empty", thread); }};
   for (const auto& call : calls) {
      EXPECT_THROW(call(), InvalidArgumentException) << &call - calls;
   }
}

TEST_F(ThreadPoolTest, StopWaitsForItsWorkersAndSaysSo) {
   Start();
   std::atomic<bool> release{false}, running{false};
   _pool->PostLongTask([&] {
      running = true;
      release.wait(false);
   });
   EXPECT_TRUE(WaitUntil([&] { return running.load(); }));
   // The worker is still blocked, so the time runs out and the answer is false. The second call
   // has to wait until the releaser has let the worker go.
   EXPECT_FALSE(_pool->StopAndWait(10'000));
   std::thread releaser([&] {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
      release = true;
      release.notify_all();
   });
   EXPECT_TRUE(_pool->StopAndWait(-1));
   releaser.join();
}

TEST_F(ThreadPoolTest, ItsOwnThreadsMayStopIt) {
   for (const bool onIoThread : {false, true}) {
      Start();
      std::promise<bool> stopped;
      // Runs on a thread of the pool, which cannot end before this call returns, so StopAndWait
      // must not wait for that thread.
      const auto stop = [&] { stopped.set_value(_pool->StopAndWait(3'000'000)); };
      if (onIoThread) {
         boost::asio::post(dynamic_cast<ThreadPoolFair*>(_pool)->GetIoContext(), stop);
      } else {
         _pool->PostLongTask(stop);
      }
      EXPECT_TRUE(stopped.get_future().get());
   }
}

// Workers fall asleep between the bursts, so a wake-up that is lost leaves one unfinished. So does
// the place of an item that waits for its burst, if it is not given away.
TEST_F(ThreadPoolTest, EveryBurstRunsToItsEnd) {
   Start({{"minThreads", "2"}, {"maxThreads", "6"}});
   std::vector<Ref<WorkQueue>> queues(5);
   _pool->CreateSerialWorkQueue({"urgent", 4, "", 1}, queues[0]);
   _pool->CreateSerialWorkQueue({"serial", 16, "", 1}, queues[1]);
   _pool->CreateFairWorkQueue({"heavy", 16, "", 3}, queues[2]);
   _pool->CreateFairWorkQueue({"last", 25, "", 1}, queues[3]);
   _pool->CreateFairWorkQueue({"waiting", 8, "", 1}, queues[4]);
   std::vector<std::thread> posters;
   for (unsigned seed = 1; seed <= 4; ++seed) {
      posters.emplace_back([&queues, seed] {
         std::minstd_rand random(seed);
         for (int burst = 0; burst < 1000; ++burst) {
            // Gives 1 to 12 items. The fixed seeds repeat the same sizes and queues in each run,
            // and only the timing differs.
            const int count = 1 + random() % 12;
            // Shared with the items, since the last one to count down may still use the latch when
            // the poster goes on.
            const auto done = std::make_shared<std::latch>(count);
            for (int i = 0; i < count; ++i) {
               const size_t queue = random() % queues.size();
               queues[queue]->Post([done, waits = queue == 4] {
                  done->count_down();
                  // Items of the queue `waiting` block until their whole burst has counted down,
                  // so the rest must be able to run meanwhile.
                  if (waits) {
                     const WaitScope wait;
                     done->wait();
                  }
               });
            }
            done->wait();
         }
      });
   }
   for (auto& poster : posters) {
      poster.join();
   }
}

namespace {

// What threads of a host may do while another one stops the pool.
class BusyHost {
public:
   // Starts four threads that each repeat one kind of call until the host is destroyed. Callbacks
   // in the pool point back to the host, so the pool has to be stopped before the host goes.
   explicit BusyHost(ThreadPool* pool) : _pool(pool) {
      const auto start = [this](auto action) {
         _threads.emplace_back([this, action] {
            for (int i = 0; !_leave; ++i) {
               (this->*action)(i);
            }
         });
      };
      start(&BusyHost::Post);
      start(&BusyHost::Schedule);
      start(&BusyHost::MakeQueues);
      start(&BusyHost::WatchHandles);
   }
   ~BusyHost() {
      // The threads use the members, so they are told to leave and joined before the members go.
      _leave = true;
      for (auto& thread : _threads) {
         thread.join();
      }
   }

   // From now on nothing may run.
   void SetStopped() { _stopped = true; }
   int GetLateRuns() const { return _lateRuns; }

private:
   // Posts more work when the last copy of its callback goes.
   class Work {
   public:
      // Copies of one Work share `_last`, so its deleter posts a single task when the final copy
      // is destroyed. That may happen while the pool is stopping or has stopped, and the post must
      // not hang then.
      explicit Work(BusyHost* host)
            : _host(host), _last(nullptr, [host](void*) { host->_pool->PostLongTask([] {}); }) {}
      void operator()() const { _host->_lateRuns += _host->_stopped; }

   private:
      BusyHost* _host;
      std::shared_ptr<void> _last;
   };

   void Post(int i) { (i % 2 ? _pool->GetIoQueue() : _pool->GetLongTaskQueue())->Post(Work(this)); }

   void Schedule(int i) {
      Ref<ScheduledItem> timer;
      _pool->ScheduleIoAfter([work = Work(this)](ScheduledItem*) { work(); }, i % 300, timer);
      // Two of three timers are cancelled at once; the others are left to fire or to meet the
      // stop.
      if (i % 3) {
         timer->Cancel();
      }
   }

   void MakeQueues(int i) {
      Ref<WorkQueue> queue, removed;
      // Priorities run from 4, the first that needs no named completion queue, to 25, the last
      // level.
      _pool->CreateSerialWorkQueue({"q" + std::to_string(i), 4 + i % 22, "", 1}, queue);
      for (int item = 0; item < 5; ++item) {
         queue->Post(Work(this));
      }
      _pool->RemoveWorkQueue(queue->GetName(), removed);
   }

   void WatchHandles(int i) {
      const Platform::FileDescriptor event(Platform::CreateEventDescriptor());
      Ref<ScheduledItem> watch;
      _pool->WaitOnHandle(Work(this), event.Get(), watch);
      if (i % 2) {
         Platform::SignalEventDescriptor(event.Get());
      }
      // Comes before `event` closes the descriptor, whose number the system may give out again.
      watch->Cancel();
   }

   ThreadPool* const _pool;
   std::atomic<bool> _leave{false}, _stopped{false};
   std::atomic<int> _lateRuns{0};
   std::vector<std::thread> _threads;
};

}  // namespace

TEST(ThreadPoolStop, EndsAllThreadsWhateverOthersDo) {
   for (int round = 0; round < 60; ++round) {
      ThreadPool* pool = MakePool({{"minThreads", "3"},
                                   {"maxThreads", "5"},
                                   {"initSingleThreaded", round % 4 ? "false" : "true"}});
      BusyHost host(pool);
      // From 0 to 2950 microseconds, so the stop meets the pool in different states, from its
      // first moments to full load.
      std::this_thread::sleep_for(std::chrono::microseconds(round * 50));
      ASSERT_TRUE(pool->StopAndWait(30'000'000)) << "round " << round;
      host.SetStopped();
      // Leaves time for a late callback to be counted while the host's threads still post.
      std::this_thread::sleep_for(std::chrono::microseconds(200));
      EXPECT_EQ(host.GetLateRuns(), 0);
   }
}

TEST(ThreadPoolThreads, WorkRunsThoughSomeThreadsCannotBeStarted) {
   class Scarce : public ThreadControlWin32 {
   public:
      Scarce(std::set<int> refused, bool outOfMemory)
            : _refused(std::move(refused)), _outOfMemory(outOfMemory) {}
      void CreateThread(const std::function<void()>& function, int32_t stackSizeKb,
                        Ref<Thread>& out) override {
         if (_refused.contains(++_asked)) {
            if (_outOfMemory) {
               throw std::bad_alloc();
            }
            throw SystemException(8);
         }
         ThreadControlWin32::CreateThread(function, stackSizeKb, out);
      }

   private:
      const std::set<int> _refused;
      const bool _outOfMemory;
      std::atomic<int> _asked{0};
   };
   // Two I/O threads come first, then three workers.
   const std::pair<std::set<int>, bool> cases[] = {
         {{3, 5}, false}, {{3, 4, 5}, true}, {{1, 2, 3, 4, 5, 6}, false}, {{1, 2, 3, 4}, true}};
   // The pool must do the work with the threads it gets. In the third case the first six requests
   // fail, more than the five made at the start, so it has to ask again later.
   for (const auto& [refused, outOfMemory] : cases) {
      Ref<ThreadPoolFair> pool(new ThreadPoolFair(MakeView({{"minThreads", "3"}}).Get(),
                                                  new Scarce(refused, outOfMemory)));
      Pools().push_back(pool);
      pool->Start();
      std::atomic<int> done{0};
      for (int i = 0; i < 100; ++i) {
         pool->PostLongTask([&] { ++done; });
      }
      EXPECT_TRUE(WaitUntil([&] { return done == 100; }));
      EXPECT_TRUE(pool->StopAndWait(10'000'000));
   }
}

// The callback may schedule the next one, and keep its handle in the same place. For timers, only
// the thread sanitizer sees a handle that comes late.
TEST(ThreadPoolThreads, AHandleIsThereBeforeItsCallbackRuns) {
   // Returns when the new thread has been at work for a while.
   class SlowStart : public ThreadControlWin32 {
   public:
      void CreateThread(const std::function<void()>& function, int32_t stackSizeKb,
                        Ref<Thread>& out) override {
         ThreadControlWin32::CreateThread(function, stackSizeKb, out);
         // Gives a new poll thread time to run the callback before WaitOnHandle returns. A handle
         // stored only after the start would still be null in the callback.
         std::this_thread::sleep_for(std::chrono::milliseconds(20));
      }
   };
   Ref<ThreadPoolFair> pool(new ThreadPoolFair(MakeView({}).Get(), new SlowStart));
   Pools().push_back(pool);
   pool->Start();
   const Platform::FileDescriptor event(Platform::CreateEventDescriptor());
   Platform::SignalEventDescriptor(event.Get());
   Ref<ScheduledItem> timer, watch;
   std::promise<ScheduledItem*> timerSeen, watchSeen;
   pool->ScheduleIoAfter([&](ScheduledItem*) { timerSeen.set_value(timer.Get()); }, 0, timer);
   pool->WaitOnHandle([&] { watchSeen.set_value(watch.Get()); }, event.Get(), watch);
   EXPECT_NE(timerSeen.get_future().get(), nullptr);
   EXPECT_NE(watchSeen.get_future().get(), nullptr);
   EXPECT_TRUE(pool->StopAndWait(10'000'000));
}

TEST(CompletionWaiter, GivesTheOutcomeOrTimesOut) {
   Ref<CompletionWaiter> waiter(new CompletionWaiter);
   EXPECT_THROW(waiter->WaitForCompletion(1000), TimeoutException);
   std::thread completer([&] {
      // Ends with this lambda, perhaps before the other thread looks, so the waiter cannot rely on
      // the pointer after Complete returns.
      const IOException error("broken");
      waiter->Complete(&error);
   });
   EXPECT_THROW(waiter->WaitForCompletion(-1), IOException);
   completer.join();
   // The waiter takes a new outcome after an old one. Null stands for success, and even a wait of
   // 0 finds it.
   waiter->Complete(nullptr);
   EXPECT_NO_THROW(waiter->WaitForCompletion(0));
}
