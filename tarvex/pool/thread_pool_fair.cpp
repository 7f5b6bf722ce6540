/*
 * Runs a pool's threads: workers and one step thread that take items from the dispatcher, I/O
 * threads that serve the io_context, and threads for poll containers. Posting work or asking for
 * the io_context or the timers first makes sure that threads exist. Each loop is counted from
 * before its thread starts until it has ended, and that count is what StopAndWait watches after
 * Stop has set the flag and woken the loops. A thread-local record ties each thread to its pool
 * while it is enlisted.
 */
#include "tarvex/pool/thread_pool_fair.h"

#include <algorithm>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <memory>
#include <thread>

#include "tarvex/core/app.h"
#include "tarvex/core/check_callback.h"
#include "tarvex/core/type_name.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/deadline.h"
#include "tarvex/pool/pool_thread.h"
#include "tarvex/pool/thread_limits.h"
#include "tarvex/pool/work_item.h"
#include "tarvex/pool/work_queue_impl.h"
#include "tarvex/pool/work_scope.h"
#include "tarvex/pool/worker_bound.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

thread_local constinit PoolThread poolThread{};

namespace {

constexpr std::chrono::seconds kRetryInterval{1};

// An I/O thread that slept for less than kShortSleep goes on looking for events for kPatience
// before it sleeps again: to sleep and be woken costs more, and most of it whoever sends.
constexpr std::chrono::microseconds kShortSleep{50};
constexpr std::chrono::microseconds kPatience{20};

// Whose loop the calling thread runs; null for none.
thread_local constinit ThreadPoolFair* loopOwner = nullptr;

}  // namespace

// One loop that StopAndWait has to wait for.
class ThreadPoolFair::LoopCount {
public:
   // The reference keeps the pool alive until the destructor has lowered the count, since members
   // go after the destructor's body.
   explicit LoopCount(ThreadPoolFair* pool) : _pool(pool) { ++_pool->_runningLoops; }
   LoopCount(const LoopCount&) = delete;
   LoopCount& operator=(const LoopCount&) = delete;
   ~LoopCount() { --_pool->_runningLoops; }

private:
   const Ref<ThreadPoolFair> _pool;
};

// A thread of the pool while it runs one of the loops: enlisted, named and counted.
class ThreadPoolFair::LoopThread {
public:
   // A null count is for kinds of thread that GetStats does not report.
   LoopThread(ThreadPoolFair* pool, const char* kind, std::atomic<int32_t>* count)
         : _pool(pool), _count(count) {
      loopOwner = pool;
      pool->EnlistThread();
      pool->_threadControl->SetThreadName(pool->_settings.threadNamePrefix + kind);
      if (_count) {
         ++*_count;
      }
   }
   LoopThread(const LoopThread&) = delete;
   LoopThread& operator=(const LoopThread&) = delete;
   ~LoopThread() {
      if (_count) {
         --*_count;
      }
      // This may drop the thread's own reference to the pool; `_pool` still holds one until the
      // destructor is done.
      _pool->DelistThread();
      loopOwner = nullptr;
   }

private:
   const Ref<ThreadPoolFair> _pool;
   std::atomic<int32_t>* _count;
};

// Members are initialized in the order of their declaration: the logger comes before the settings
// that log to it, and the io_context before the guard, timers and burst memory built on it. The
// work guard keeps run_one blocking while nothing is pending. No thread starts here.
ThreadPoolFair::ThreadPoolFair(Service::Config::View* view, ThreadControl* control)
      : _threadControl(control),
        _logger(Service::CreateLogger("ThreadPool")),
        _settings([&] {
           ThreadPoolSettings settings;
           settings.Read(view, _logger.Get());
           return settings;
        }()),
        _ioService(_settings.ioThreads),
        _ioWork(boost::asio::make_work_guard(_ioService)),
        _timers(_ioService),
        _burstMemory(_ioService),
        _dispatcher(
              _logger.Get(), _settings.reservationRatio,
              [this] { StartThread([this] { RunWorker(false); }); }, [this] { RetryLater(); }),
        _workBinder(new ThreadPoolFairWorkBinder) {
   _threadControl->Configure(view);
}

void ThreadPoolFair::Start() {
   _dispatcher.SetMaxThreads(_settings.maxThreads);
   _stepQueue = new WorkQueueImpl({"steps", FairScheduler::kSteps, "", 1}, false, nullptr, this,
                                  _logger.Get());
   // The completion queue names itself, the I/O queue names that one, and the long task queue
   // names the I/O queue, so each name refers to a queue that exists already or is just being
   // made.
   CreateFairWorkQueue({"tarvexDefaultIOCompletionQueue", 4, "tarvexDefaultIOCompletionQueue", 1},
                       _ioCompletionQueue);
   CreateFairWorkQueue({"tarvexDefaultIOQueue", 8, "tarvexDefaultIOCompletionQueue", 1}, _ioQueue);
   CreateFairWorkQueue(
         {"tarvexDefaultLongTaskQueue", FairScheduler::kLongTasks, "tarvexDefaultIOQueue", 1},
         _longTaskQueue);
   if (!_settings.initSingleThreaded) {
      // One worker starts even when the configured minimum is 0. With initSingleThreaded,
      // EnsureThreads does this at the first use instead.
      SpawnInitialThreads(std::max(_settings.minThreads, 1));
   }
   LogTo(_logger.Get(), Logger::kTrivia, "Thread pool launched");
}

void ThreadPoolFair::StartThread(const Functor<void>& body) {
   // Counted first: either the pool is seen to have stopped, or StopAndWait sees the loop.
   const auto count = std::make_shared<LoopCount>(this);
   if (_stopped) {
      return;
   }
   Ref<Thread> thread;
   // The body shares the count, so the loop stays counted until the last copy of the body is
   // destroyed, also when no thread could be made.
   _threadControl->CreateThread([count, body] { body(); },
                                static_cast<int32_t>(_settings.stackSizeKb), thread);
}

void ThreadPoolFair::RetryLater() {
   const auto timer = std::make_shared<boost::asio::steady_timer>(_ioService, kRetryInterval);
   // The handler holds the timer, whose destruction would otherwise cancel the wait.
   timer->async_wait([this, timer](const boost::system::error_code&) { _dispatcher.Retry(); });
}

// The flag is set only after StartThread has returned, so a refused thread is tried again by a
// later call, and a later call made because I/O threads failed does not start a second step
// thread.
bool ThreadPoolFair::StartStepWorker() {
   try {
      if (!_hasStepWorker) {
         StartThread([this] { RunSteps(); });
         _hasStepWorker = true;
      }
   } catch (const std::exception& exception) {
      LogTo(_logger.Get(), Logger::kError, "Failed to start the first thread: %1", &exception);
   }
   return _hasStepWorker;
}

// False when the system refuses even the first.
bool ThreadPoolFair::StartIoThreads() {
   for (int32_t i = 0; i < _settings.ioThreads; ++i) {
      try {
         StartThread([this] { RunIo(); });
      } catch (const std::exception& exception) {
         LogTo(_logger.Get(), Logger::kError, "Failed to start an I/O thread: %1", &exception);
         // With two I/O threads configured, a refusal of the first gives false and a refusal of
         // the second gives true: the pool then goes on with one.
         return i > 0;
      }
   }
   return true;
}

void ThreadPoolFair::SpawnInitialThreads(int32_t workers) {
   // Of several threads that arrive together, one sees true and starts the threads; the others go
   // on without waiting for it.
   if (!_threadsPending.exchange(false)) {
      return;
   }
   // First, since they try again what fails with a worker.
   if (!StartStepWorker() || !StartIoThreads()) {
      _threadsPending = true;  // the next work tries again
      return;
   }
   _dispatcher.AddWorkers(workers);
   const WorkerLimits limits = GetWorkerLimits();
   LogTo(_logger.Get(), Logger::kInfo,
         "Thread pool fair initial threads spawned. IO: %1, Min workers: %2, Max workers: %3, "
         "Reservation ratio: %4",
         _settings.ioThreads, limits.min, limits.max, _settings.reservationRatio);
}

void ThreadPoolFair::Enqueue(WorkItem* item) {
   EnsureThreads();
   _dispatcher.Post(item);
}

boost::asio::io_context& ThreadPoolFair::GetIoContext() {
   EnsureThreads();
   return _ioService;
}

TimerQueue& ThreadPoolFair::GetTimers() {
   EnsureThreads();
   return _timers;
}

// Switches between sleeping in run_one and polling. A run_one that returns after 30 µs makes the
// loop busy: it polls until 20 µs have passed since the last handler, then sleeps again. One that
// returns after 200 µs leads straight to the next sleep.
void ThreadPoolFair::RunIo() {
   const LoopThread thread(this, "IO", &_runningIoThreads);
   LogTo(_logger.Get(), Logger::kInfo, "Entering IO thread loop");
   using Clock = std::chrono::steady_clock;
   auto last = Clock::now();
   bool busy = false;
   while (!_stopped) {
      if (busy) {
         if (_ioService.poll() > 0) {
            last = Clock::now();
            continue;
         }
         if (Clock::now() - last < kPatience) {
            continue;
         }
      }
      const auto asleep = Clock::now();
      _ioService.run_one();
      last = Clock::now();
      // The time includes the handler that run_one ran, so a slow handler also ends the polling.
      busy = last - asleep < kShortSleep;
   }
}

void ThreadPoolFair::RunPoll(PollContainer* container) {
   const LoopThread thread(this, "poll", nullptr);
   container->Run();
}

void ThreadPoolFair::RunSteps() {
   const LoopThread thread(this, "steps", nullptr);
   WorkItem* item = nullptr;
   // The finished item goes back to the dispatcher with the request for the next; the first
   // request has none. Null ends the loop.
   while ((item = _dispatcher.GetStep(item))) {
      RunItem(item);
   }
}

void ThreadPoolFair::RunWorker(bool isLent) {
   const LoopThread thread(this, "worker", &_runningWorkers);
   const WorkerBound::Worker counted;
   // This thread is already in the count, so the comparison includes it.
   LogTo(_logger.Get(), _runningWorkers > GetWorkerLimits().max ? Logger::kVerbose : Logger::kInfo,
         "Entering worker thread loop");
   WaitMark& mark = _dispatcher.AddWaitMark();
   // A host's thread may be a worker of another pool already.
   const ScopeGuard leave([this, &mark, outer = std::exchange(poolThread.waitMark, &mark)] {
      poolThread.waitMark = outer;
      _dispatcher.RemoveWaitMark(mark);
   });
   WorkItem* item = nullptr;
   // After a report the count goes to 0 and the increment makes it 1 again, so a report follows
   // every kItemsPerReport items.
   for (int32_t count = 1; (item = _dispatcher.Get(item, !isLent)); ++count) {
      // Set only while the item runs, so the mark names no schedule between items.
      mark.schedule = item->schedule;
      RunItem(item);
      mark.schedule = nullptr;
      if (count == BurstMemory::kItemsPerReport) {
         _burstMemory.Report();
         count = 0;
      }
   }
}

void ThreadPoolFair::RunItem(WorkItem* item) {
   // Declared before the callback, so the scope still stands while the callback and what it holds
   // are destroyed.
   const WorkScope scope(*item);
   // Destroyed before the item is reported, whatever happens: only then may a serial queue go on.
   UniqueFunction<void()> callback = std::exchange(item->callback, nullptr);
   if (!_settings.catchWorkItemExceptions) {
      callback();  // an exception ends the process, with the stack as it was
      return;
   }
   // After logging, the method returns normally and the loop takes its next item.
   try {
      callback();
   } catch (const Throwable& exception) {
      LogTo(_logger.Get(), Logger::kPanic, "Worker: Unhandled exception: %1", &exception);
      exception.Dump();
   } catch (const std::exception& exception) {
      LogTo(_logger.Get(), Logger::kPanic, "Worker: Unhandled exception:\n%1, %2",
            GetTypeName(typeid(exception)), exception.what());
   } catch (...) {
      LogTo(_logger.Get(), Logger::kPanic, "Worker: Unhandled exception of unknown type");
   }
}

// True means that the dispatcher took no worker while the pool still runs. After the thread has
// served, or once the pool has stopped, the result is false. The count is taken before
// registering, so StopAndWait waits for a host's thread too.
bool ThreadPoolFair::RunAsWorker() {
   const LoopCount count(this);
   if (!_dispatcher.RegisterWorker()) {
      return !_stopped;
   }
   RunWorker(true);
   return false;
}

// Only the outermost call takes a reference, sets the pool and runs the callbacks; nested calls
// just count, and the pool stays that of the first. The callbacks already find the pool set, but
// the state is still kAttached.
void ThreadPoolFair::EnlistThread() {
   PoolThread& own = poolThread;
   if (own.enlistCount < 1) {
      IncRef();
      own.pool = this;
      own.state = PoolState::kAttached;
      own.enlistCount = 1;
      _threadControl->InitThread();
      RunThreadEnlistCallbacks();
      LogTo(_logger.Get(), Logger::kVerbose, "Thread enlisted");
   } else {
      ++own.enlistCount;
   }
   own.state = PoolState::kEnlisted;
}

// Undoes one EnlistThread: with a count of 2 it only goes down to 1, and the next call detaches
// the thread. Without an enlistment it does nothing.
void ThreadPoolFair::DelistThread() {
   PoolThread& own = poolThread;
   if (own.enlistCount < 1) {
      return;
   }
   if (own.enlistCount == 1) {
      own.state = PoolState::kLeaving;
      RunThreadDelistCallbacks();
      _threadControl->ExitThread();
      LogTo(_logger.Get(), Logger::kVerbose, "Thread delisted");
      own.state = PoolState::kNotAttached;
      own.enlistCount = 0;
      // The pointer is cleared before the reference is dropped, as the pool may end with it.
      std::exchange(own.pool, nullptr)->DecRef();
      return;
   }
   --own.enlistCount;
}

void ThreadPoolFair::Stop() {
   _threadControl->Shutdown();
   // Set before the loops are woken, so that they see it and leave. StartThread counts before it
   // reads this flag, and StopAndWait reads the count after this write, so at least one of them
   // notices the other.
   _stopped = true;
   std::vector<Ref<PollContainer>> containers;
   Ref<MainThreadQueue> mainThreadQueue;
   {
      const Synchronized lock(this);
      _ioWork.reset();
      // Copied under the lock and stopped after it is released, so that no container's or queue's
      // Stop runs with the pool's lock held.
      containers = _pollContainers;
      mainThreadQueue = _mainThreadQueue;
   }
   _ioService.stop();
   _dispatcher.Stop();
   for (const auto& container : containers) {
      container->Stop();
   }
   if (mainThreadQueue) {
      mainThreadQueue->Stop();
   }
}

// The timeout is in microseconds and the count is looked at about every millisecond. False means
// that loops were still running at the deadline; the pool stays stopped all the same.
bool ThreadPoolFair::StopAndWait(int64_t timeout) {
   Stop();
   const WaitScope wait;  // what runs there may need the caller's pool
   // A thread that stops its own pool cannot wait for itself.
   const int32_t own = loopOwner == this ? 1 : 0;
   const Platform::Deadline deadline{std::chrono::microseconds(timeout)};
   while (_runningLoops > own) {
      if (deadline.IsOver()) {
         return false;
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   }
   return true;
}

void ThreadPoolFair::CreateThread(const Functor<void>& body, const std::string& name,
                                  Ref<Thread>& out) {
   // Such a thread is enlisted but not counted as a loop, so StopAndWait does not wait for it. The
   // captured reference keeps the pool alive until the body has ended.
   CheckCallback(body);
   _threadControl->CreateThread(
         [pool = Ref<ThreadPoolFair>(this), body, name] {
            pool->EnlistThread();
            const ScopeGuard leave([&] { pool->DelistThread(); });
            pool->_threadControl->SetThreadName(name);
            body();
         },
         static_cast<int32_t>(_settings.stackSizeKb), out);
}

void ThreadPoolFair::GetThreadLimits(ThreadLimits& out) {
   const Synchronized lock(this);
   out = _settings.limits;
}

// Checks and stores both kinds of limits but changes only the number of workers; the number of I/O
// threads stays as it is.
void ThreadPoolFair::SetThreadLimits(const ThreadLimits& limits) {
   LogTo(_logger.Get(), Logger::kInfo, "Thread limits update requested - taskMin: %1, taskMax: %2",
         limits.TaskMin, limits.TaskMax);
   WorkerLimits workers;
   {
      const Synchronized lock(this);
      if (limits != _settings.limits) {  // a configuration may have given those that would fail
         CheckThreadLimits(_settings.limits, limits);
      }
      _settings.limits = limits;
      _settings.minThreads = _settings.GetThreads(limits.TaskMin);
      // Derived from tasks, the configured maximum may come out a little lower than it is.
      _settings.maxThreads = std::max(_settings.GetThreads(limits.TaskMax), _settings.maxThreads);
      workers = GetWorkerLimits();
   }
   // Called with the copied values after the pool's lock is released, the new maximum before the
   // workers that must fit under it.
   _dispatcher.SetMaxThreads(workers.max);
   _dispatcher.AddWorkers(workers.min);
   LogTo(_logger.Get(), Logger::kInfo, "Thread limits updated - Min workers: %1, Max workers: %2",
         workers.min, workers.max);
}

ThreadPoolFair::WorkerLimits ThreadPoolFair::GetWorkerLimits() const {
   const Synchronized lock(this);
   return {_settings.minThreads, _settings.maxThreads};
}

int64_t ThreadPoolFair::CountQueues() const {
   const Synchronized lock(this);
   return static_cast<int64_t>(_queues.size());
}

std::string ThreadPoolFair::ToString() const {
   const WorkDispatcher::Stats stats = _dispatcher.GetStats();
   return ASPrint("ThreadPoolFair[idle:%1, busy:%2, queues:%3]", stats.idle,
                  stats.allocated - stats.idle, CountQueues());
}

// The dispatcher's figures are one snapshot, while the running counts and the queues are read
// later and may not match it. With 4 workers allocated, one busy and one still starting,
// IdleThreads is 3 and RunningThreads is 3.
void ThreadPoolFair::GetStats(PerfCounter::LwStatsBuilder& builder) {
   const WorkDispatcher::Stats stats = _dispatcher.GetStats();
   const WorkerLimits limits = GetWorkerLimits();
   builder.Push("ThreadPool/Tarvex");
   const std::pair<const char*, int64_t> values[] = {
         // Workers that are still starting count as idle, but do not run yet.
         {"BusyThreads", stats.allocated - stats.idle},
         {"RunningThreads", _runningWorkers},
         {"IdleThreads", stats.idle},
         {"MinThreads", limits.min},
         {"MaxThreads", limits.max},
         {"IOThreads", _runningIoThreads},
         {"QueueExec", stats.ready},
         {"QueueInput", stats.posted},
         {"Queues", CountQueues()},
         {"Priorities", stats.levels},
   };
   for (const auto& [name, value] : values) {
      builder.Insert(name, value);
   }
   builder.Pop();
}

ThreadPoolFair* ThreadPoolFair::GetCurrent() {
   auto* pool = dynamic_cast<ThreadPoolFair*>(GetThreadPoolOrApps());
   // Null both when there is no pool at all and when the pool is of another class, such as a
   // host's own.
   if (!pool) {
      throw WrongThreadException();
   }
   return pool;
}

// A null queue also leads to the current pool, since the cast yields null.
ThreadPoolFair* ThreadPoolFair::GetOf(WorkQueue* queue) {
   const auto* const own = dynamic_cast<WorkQueueImpl*>(queue);
   return own ? own->GetPool() : GetCurrent();
}

ThreadPool* GetThreadPool() {
   return poolThread.pool;
}

ThreadPool* GetThreadPoolOrApps() {
   if (poolThread.pool) {
      return poolThread.pool;
   }
   Service::App* app = Service::GetApp();
   return app ? app->GetThreadPool() : nullptr;
}

bool IsEnlisted() {
   // False while enlist or delist callbacks run, when the state is kAttached or kLeaving, although
   // GetThreadPool gives the pool then.
   return poolThread.state == PoolState::kEnlisted;
}

}  // namespace Tarvex::System
