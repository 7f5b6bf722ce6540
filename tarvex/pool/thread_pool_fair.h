#pragma once

#include <atomic>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "tarvex/core/config.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/thread_pool.h"
#include "tarvex/pool/burst_memory.h"
#include "tarvex/pool/main_thread_queue.h"
#include "tarvex/pool/poll_container.h"
#include "tarvex/pool/timer_queue.h"
#include "tarvex/pool/work_binder.h"
#include "tarvex/pool/work_dispatcher.h"

namespace Tarvex::System {

// What the configuration says about a pool ("tarvex/threadPool"). In thread_pool_settings.cpp.
struct ThreadPoolSettings {
   int32_t ioThreads = 2;
   int32_t reservationRatio = 9;
   int32_t minThreads = 0;
   int32_t maxThreads = 0;
   ThreadLimits limits;
   int64_t stackSizeKb = 256;
   std::string threadNamePrefix;
   bool catchWorkItemExceptions = false;
   bool initSingleThreaded = false;

   // The view may be null. Values out of range are corrected, with a warning.
   void Read(Service::Config::View* view, Service::Logger* logger);
   // The workers that a number of tasks needs beside those kept for urgent work.
   int32_t GetThreads(int32_t tasks) const;
};

// The pool that serves its queues fairly. Its threads hold it, and so do its queues: a pool lives
// until the process ends. Lock order: the pool's lock, then the dispatcher's or a poll container's.
class ThreadPoolFair : public LockableObjectImpl, public virtual ThreadPool {
public:
   ThreadPoolFair(Service::Config::View* view, ThreadControl* control);
   // Makes the default queues and, unless configured to wait for the first work, the threads.
   void Start();

   // The calling thread's pool, or the application's. WrongThreadException when there is none.
   static ThreadPoolFair* GetCurrent();
   // The pool of the queue; the current one when a host made the queue.
   static ThreadPoolFair* GetOf(WorkQueue* queue);

   // These make sure that threads run.
   void Enqueue(WorkItem* item);
   boost::asio::io_context& GetIoContext();
   TimerQueue& GetTimers();

   WorkDispatcher& GetDispatcher() { return _dispatcher; }
   ThreadPoolWorkBinder* GetWorkBinder() { return _workBinder.Get(); }

   std::string ToString() const override;
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

   // Queues, and what is posted to them now or later: thread_pool_queues.cpp.
   WorkQueue* GetLongTaskQueue() override { return _longTaskQueue.Get(); }
   WorkQueue* GetIoQueue() override { return _ioQueue.Get(); }
   WorkQueue* GetStepQueue() { return _stepQueue.Get(); }
   WorkQueue* GetMainThreadQueue() override;
   void RunMainThreadQueue() override;
   void GetWorkQueue(const std::string& name, Ref<WorkQueue>& out) override;
   WorkQueue* GetCurrentWorkQueue() override;
   void* ReservedA() override { return nullptr; }
   void CreateFairWorkQueue(const WorkQueueSpec& spec, Ref<WorkQueue>& out) override;
   void CreateSerialWorkQueue(const WorkQueueSpec& spec, Ref<WorkQueue>& out) override;
   void RemoveWorkQueue(const std::string& name, Ref<WorkQueue>& out) override;
   void PostLongTask(const Functor<void>& callback) override;
   void PostCompletion(Exception* exception, int32_t count,
                       const Functor<void, Exception*, int32_t>& callback) override;
   void ScheduleLongTaskAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                              Ref<ScheduledItem>& out) override;
   void ScheduleIoAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                        Ref<ScheduledItem>& out) override;
   void WaitOnHandle(const Functor<void>& callback, uint32_t handle,
                     Ref<ScheduledItem>& out) override;
   void WaitOnHandleKind1(const Functor<void>& callback, uint32_t handle,
                          Ref<ScheduledItem>& out) override;
   void WaitOnHandleKind2(const Functor<void>& callback, uint32_t handle,
                          Ref<ScheduledItem>& out) override;
   void WaitOnHandleKind1Completion(const Functor<void, Exception*, int32_t>& callback,
                                    uint32_t handle, Ref<ScheduledItem>& out) override;
   void WaitOnHandleKind2Completion(const Functor<void, Exception*, int32_t>& callback,
                                    uint32_t handle, Ref<ScheduledItem>& out) override;

   // Threads, and their end.
   void EnlistThread() override;
   void DelistThread() override;
   bool RunAsWorker() override;
   void Stop() override;
   bool IsStopped() override { return _stopped; }
   bool StopAndWait(int64_t timeout) override;
   void CreateThread(const Functor<void>& body, const std::string& name, Ref<Thread>& out) override;
   void GetThreadLimits(ThreadLimits& out) override;
   void SetThreadLimits(const ThreadLimits& limits) override;

private:
   class LoopCount;
   class LoopThread;

   // thread_pool_queues.cpp
   void CreateQueue(const WorkQueueSpec& spec, bool serial, Ref<WorkQueue>& out);
   Ref<WorkQueue> ResolveCompletionQueue(const WorkQueueSpec& spec) TARVEX_REQUIRES(this);
   void Watch(const Functor<void>& callback, uint32_t handle, int32_t kind, WorkQueue* queue,
              Ref<ScheduledItem>& out);
   void AddToContainer(PollableItem* item, Ref<PollContainer>& container);

   void EnsureThreads() {
      if (_threadsPending.load(std::memory_order_relaxed)) [[unlikely]] {
         SpawnInitialThreads(1);
      }
   }
   void SpawnInitialThreads(int32_t workers);
   bool StartStepWorker();
   bool StartIoThreads();
   void RetryLater();
   // Does nothing once the pool has stopped. SystemException when the system refuses a thread.
   void StartThread(const Functor<void>& body);
   void RunIo();
   void RunPoll(PollContainer* container);
   // A host's own thread stays until the pool stops.
   void RunWorker(bool isLent);
   void RunSteps();
   void RunItem(WorkItem* item);
   struct WorkerLimits {
      int32_t min, max;
   };
   WorkerLimits GetWorkerLimits() const;
   int64_t CountQueues() const;

   const Ref<ThreadControl> _threadControl;
   const Ref<Service::Logger> _logger;
   ThreadPoolSettings _settings;
   boost::asio::io_context _ioService;
   std::optional<boost::asio::executor_work_guard<boost::asio::io_context::executor_type>> _ioWork;
   TimerQueue _timers;
   BurstMemory _burstMemory;
   mutable WorkDispatcher _dispatcher;
   const Ref<ThreadPoolFairWorkBinder> _workBinder;

   std::atomic<int32_t> _runningWorkers{0};
   std::atomic<int32_t> _runningIoThreads{0};
   std::atomic<int32_t> _runningLoops{0};  // of every kind, from before their threads start
   std::atomic<bool> _threadsPending{true};
   bool _hasStepWorker = false;  // for whoever has cleared _threadsPending
   std::atomic<bool> _stopped{false};

   std::map<std::string, Ref<WorkQueue>> _queues TARVEX_GUARDED_BY(this);
   std::vector<Ref<PollContainer>> _pollContainers TARVEX_GUARDED_BY(this);
   Ref<MainThreadQueue> _mainThreadQueue TARVEX_GUARDED_BY(this);
   // Start makes these for good.
   Ref<WorkQueue> _longTaskQueue;
   Ref<WorkQueue> _ioQueue;
   Ref<WorkQueue> _ioCompletionQueue;
   Ref<WorkQueue> _stepQueue;  // has no name for hosts
};

}  // namespace Tarvex::System
