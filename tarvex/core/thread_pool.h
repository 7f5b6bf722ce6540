#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/exception.h"
#include "tarvex/core/work_queue.h"

namespace Tarvex::System {

class Thread;

// How many long tasks may run at the same time, at least and at most. IoMin and IoMax are only
// kept. A pool has more workers than tasks, since it keeps some for urgent work: two, and another
// for every nine tasks. So the setting "maxThreads", which counts workers, lets two long tasks run
// with 4, and six with 8.
//
// It counts workers that work. While one waits in a call of the library, another may run in its
// place: so a callback can wait for what needs a worker itself. For that there are more workers, up
// to half of the threads that the system allows. Where these don't do, and work has stood still for
// a minute, calls that have waited as long end with TimeoutException. Long tasks, of priority 16 to
// 25, count all the time.
struct ThreadLimits {
   int32_t TaskMin = 0;
   int32_t TaskMax = 0;
   int32_t IoMin = 0;
   int32_t IoMax = 0;

   bool operator==(const ThreadLimits&) const = default;
};

// Runs all asynchronous work of the process. The getters that answer a pointer add no reference. An
// empty callback throws InvalidArgumentException.
class TARVEX_API ThreadPool : public virtual Object, public virtual PerfCounter::LwStatsProvider {
public:
   virtual WorkQueue* GetLongTaskQueue() = 0;
   virtual WorkQueue* GetIoQueue() = 0;
   // Null before RunMainThreadQueue. Add work by Post alone: the other ways end the process.
   virtual WorkQueue* GetMainThreadQueue() = 0;
   virtual void GetWorkQueue(const std::string& name, Ref<WorkQueue>& out) = 0;
   // The queue whose item the calling thread runs, else the long-task queue. WrongThreadException
   // on a thread that is not enlisted.
   virtual WorkQueue* GetCurrentWorkQueue() = 0;
   virtual void* ReservedA() = 0;
   virtual void CreateFairWorkQueue(const WorkQueueSpec& spec, Ref<WorkQueue>& out) = 0;
   virtual void CreateSerialWorkQueue(const WorkQueueSpec& spec, Ref<WorkQueue>& out) = 0;
   virtual void RemoveWorkQueue(const std::string& name, Ref<WorkQueue>& out) = 0;
   virtual void PostLongTask(const Functor<void>& callback) = 0;
   // Takes the exception over (null for success) and calls back with it on the I/O queue.
   virtual void PostCompletion(Exception* exception, int32_t count,
                               const Functor<void, Exception*, int32_t>& callback) = 0;
   // As WorkQueue::ScheduleAfter: the delay is in microseconds.
   virtual void ScheduleLongTaskAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                                      Ref<ScheduledItem>& out) = 0;
   virtual void ScheduleIoAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                                Ref<ScheduledItem>& out) = 0;
   // Runs the callback once when the waitable handle is signalled. Kinds 0 and 1 wait until it can
   // be read, kind 2 until it can be written. A handle that is not open is logged and forgotten.
   virtual void WaitOnHandle(const Functor<void>& callback, uint32_t handle,
                             Ref<ScheduledItem>& out) = 0;
   virtual void WaitOnHandleKind1(const Functor<void>& callback, uint32_t handle,
                                  Ref<ScheduledItem>& out) = 0;
   virtual void WaitOnHandleKind2(const Functor<void>& callback, uint32_t handle,
                                  Ref<ScheduledItem>& out) = 0;
   virtual void WaitOnHandleKind1Completion(const Functor<void, Exception*, int32_t>& callback,
                                            uint32_t handle, Ref<ScheduledItem>& out) = 0;
   virtual void WaitOnHandleKind2Completion(const Functor<void, Exception*, int32_t>& callback,
                                            uint32_t handle, Ref<ScheduledItem>& out) = 0;
   // Makes the calling thread a pool thread; nests with DelistThread.
   virtual void EnlistThread() = 0;
   virtual void DelistThread() = 0;
   // Lends the calling thread to the pool until the pool stops, then returns false. True, at once,
   // when the pool has as many workers as it may have.
   virtual bool RunAsWorker() = 0;
   // Runs the main-thread queue on the calling thread until the pool stops.
   virtual void RunMainThreadQueue() = 0;
   // Does not wait for the threads, and work that has not started does not run.
   virtual void Stop() = 0;
   virtual bool IsStopped() = 0;
   // Stops and waits for the workers, at most `timeout` microseconds, or without a limit when it is
   // negative. True when all have ended.
   virtual bool StopAndWait(int64_t timeout) = 0;
   virtual void CreateThread(const Functor<void>& body, const std::string& name,
                             Ref<Thread>& out) = 0;
   virtual void GetThreadLimits(ThreadLimits& out) = 0;
   // Limits may grow but never shrink.
   virtual void SetThreadLimits(const ThreadLimits& limits) = 0;
};

// The pool of the calling thread; null on a thread that never joined one.
TARVEX_API ThreadPool* GetThreadPool();
// The same, but the application's pool for a thread that has none; null when there is no pool at
// all.
TARVEX_API ThreadPool* GetThreadPoolOrApps();
// Whether the calling thread is enlisted in a pool.
TARVEX_API bool IsEnlisted();

}  // namespace Tarvex::System
