#include "tarvex/pool/work_dispatcher.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <stdexcept>
#include <string>
#include <vector>

#include "tarvex/logging/log_output.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/pool/work_item.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

// Where the log goes, as on a disk that stops answering when a queue logs its end.
class HangingWriter : public ObjectImpl, public virtual Writer {
public:
   void Write(const char* data, int32_t length) override {
      if (std::string(data, length).find("Destructed") != std::string::npos) {
         _hangs = true;
         _released.wait(false);
      }
   }
   void Close() override {}

   bool Hangs() const { return _hangs; }
   void Release() {
      _released = true;
      _released.notify_all();
   }

private:
   std::atomic<bool> _hangs{false}, _released{false};
};

}  // namespace

// The worker that ran a queue's last item holds the queue alone, and hangs in its end.
TEST(WorkDispatcher, NoWorkIsLeftToAWorkerThatHangs) {
   ThreadPool* const pool = CreatePool(8);
   Ref<WorkQueue> urgent;
   pool->GetWorkQueue("tarvexDefaultIOCompletionQueue", urgent);
   std::latch allWork{9};
   for (int i = 0; i < 8; ++i) {
      urgent->Post([&] { allWork.arrive_and_wait(); });
   }
   allWork.arrive_and_wait();
   // Now all sleep, and the one that will hang is the last to come back.
   WorkDispatcher& dispatcher = dynamic_cast<ThreadPoolFair*>(pool)->GetDispatcher();
   EXPECT_TRUE(WaitUntil([&] { return dispatcher.GetStats().idle == 8; }));

   Ref<HangingWriter> writer(new HangingWriter);
   Service::Logger* const logger = Service::GetDefaultLoggerSafe();
   const Service::Logger::LogLevel level = logger->GetLevel();
   logger->SetLevel(Service::Logger::kTrivia);
   logger->GetLogOutput()->AddLogWriter(
         "hanging", Service::CreateLogWriter(writer.Get(), Service::Logger::kTrivia).Get());

   Ref<WorkQueue> queue, removed;
   pool->CreateSerialWorkQueue({"short", 16, "", 1}, queue);
   pool->RemoveWorkQueue("short", removed);
   std::atomic<bool> mayEnd{false};
   queue->Post([&] { mayEnd.wait(false); });
   queue = nullptr;
   removed = nullptr;
   mayEnd = true;
   mayEnd.notify_all();
   EXPECT_TRUE(WaitUntil([&] { return writer->Hangs(); }));

   // One at a time, since many would wake others as well.
   for (int i = 0; i < 3; ++i) {
      std::atomic<bool> ran{false};
      pool->PostLongTask([&] { ran = true; });
      EXPECT_TRUE(WaitUntil([&] { return ran.load(); }));
      if (!ran) {
         writer->Release();
         EXPECT_TRUE(WaitUntil([&] { return ran.load(); }));
      }
   }

   writer->Release();
   Ref<Service::LogWriter> removedWriter;
   logger->GetLogOutput()->RemoveLogWriter("hanging", removedWriter);
   logger->SetLevel(level);
   EXPECT_TRUE(pool->StopAndWait(10'000'000));
}

// Workers that see the need together fail together. Were each to ask for another try, every try
// would let more of them fail.
TEST(WorkDispatcher, TriesOnceAgainHoweverManyStartsHaveFailed) {
   std::vector<WorkItem*> running;
   int retries = 0;
   WorkDispatcher* starting = nullptr;
   const auto spawn = [&] {
      if (running.size() == 3) {  // another takes its item before this start has failed
         running.push_back(nullptr);
         running.push_back(starting->Get(nullptr));
      }
      throw std::runtime_error("No more threads");
   };
   WorkDispatcher dispatcher(Service::GetDefaultLoggerSafe(), 9, spawn, [&] { ++retries; });
   starting = &dispatcher;
   dispatcher.SetMaxThreads(100);
   QueueSchedule& queue = dispatcher.RunLocked([](FairScheduler& scheduler) -> QueueSchedule& {
      return scheduler.AddQueue(4, false, 1);
   });
   for (int i = 0; i < 5; ++i) {
      EXPECT_TRUE(dispatcher.RegisterWorker());
      dispatcher.Post(NewWorkItem(nullptr, &queue));
   }
   for (int i = 0; i < 3; ++i) {
      running.push_back(dispatcher.Get(nullptr));
   }
   running[3] = dispatcher.Get(nullptr);
   EXPECT_EQ(retries, 1);
   dispatcher.Retry();
   EXPECT_EQ(retries, 1);  // nobody waits for a thread now

   dispatcher.Stop();
   for (WorkItem* item : running) {
      EXPECT_EQ(dispatcher.Get(item), nullptr);
   }
}

// What ends the waits stands behind others that wait, and the system allows no further thread.
TEST(WorkDispatcher, GivesUpTheWaitsWhenWorkHasStoodStillForAMinute) {
   using Clock = WorkDispatcher::Clock;
   WorkDispatcher dispatcher(
         Service::GetDefaultLoggerSafe(), 9, [] { throw std::runtime_error("No more threads"); },
         [] {});
   dispatcher.SetMaxThreads(4);
   const auto addQueue = [&](int32_t priority) {
      return dispatcher.RunLocked(
            [&](FairScheduler& scheduler) { return &scheduler.AddQueue(priority, false, 1); });
   };
   QueueSchedule* const urgent = addQueue(4);
   QueueSchedule* const io = addQueue(8);
   const auto begin = Clock::now();
   for (int i = 0; i < 5; ++i) {
      dispatcher.Post(NewWorkItem(nullptr, io));
   }
   std::vector<std::pair<WorkItem*, WaitMark*>> waiting;
   for (int i = 0; i < 3; ++i) {
      EXPECT_TRUE(dispatcher.RegisterWorker());
      WaitMark& mark = dispatcher.AddWaitMark();
      waiting.emplace_back(dispatcher.Get(nullptr), &mark);
      mark.schedule = io;
      dispatcher.BeginWait(mark);
   }
   // More urgent work goes on, which is no reason to let the others wait.
   EXPECT_TRUE(dispatcher.RegisterWorker());
   WorkItem* item = nullptr;
   for (int second = 0; second <= 60; ++second) {
      EXPECT_FALSE(dispatcher.HasGivenUp(begin - WorkDispatcher::kLongestStandstill)) << second;
      dispatcher.Post(NewWorkItem(nullptr, urgent));
      item = dispatcher.Get(item);
      dispatcher.Retry();
   }
   EXPECT_TRUE(dispatcher.HasGivenUp(begin - WorkDispatcher::kLongestStandstill));
   EXPECT_FALSE(dispatcher.HasGivenUp(Clock::now()));

   // Lets the rest run.
   dispatcher.SetMaxThreads(9);
   for (auto& [held, mark] : waiting) {
      dispatcher.EndWait(*mark);
   }
   for (int i = 0; i < 2; ++i) {
      waiting[i].first = dispatcher.Get(waiting[i].first);
      EXPECT_EQ(waiting[i].first->schedule, io);
   }
   dispatcher.Stop();
   EXPECT_EQ(dispatcher.Get(item), nullptr);
   for (const auto& [held, mark] : waiting) {
      EXPECT_EQ(dispatcher.Get(held), nullptr);
   }
}
