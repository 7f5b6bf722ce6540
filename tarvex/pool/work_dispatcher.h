#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <utility>

#include "tarvex/core/logger.h"
#include "tarvex/platform/event.h"
#include "tarvex/pool/dispatch_lock.h"
#include "tarvex/pool/fair_scheduler.h"
#include "tarvex/pool/wait_mark.h"

namespace Tarvex::System {

// Stands between the threads that post work and the workers that run it. There is no thread of its
// own: who posts or has finished an item runs the scheduler, when no other thread is at it already.
//
// Items are posted to their queue's list without the lock. Whoever holds the lock serves the queues
// that the scheduler watches. Who posts to another one brings it to notice, and runs the scheduler.
// Who finds the lock held then may go, since the holder looks at _noticed again after the unlock.
//
// Nothing of a caller runs under the lock, and no log line is written.
class WorkDispatcher {
public:
   struct Stats {
      int32_t posted;  // to queues that the scheduler has yet to notice
      int32_t ready;   // admitted, but no worker has them yet
      int32_t idle;
      int32_t allocated;
      int32_t levels;
   };

   // `spawn` starts one worker thread, or throws. `retryLater` has Retry called after a while.
   WorkDispatcher(Service::Logger* logger, int32_t reservationRatio, std::function<void()> spawn,
                  std::function<void()> retryLater);

   // Takes the item over. After Stop, it is kept and never runs.
   void Post(WorkItem* item);

   // Makes room for a worker that the caller provides. False when there are as many as allowed, and
   // after Stop.
   bool RegisterWorker();
   // Starts worker threads until there are so many workers, as far as the maximum allows.
   void AddWorkers(int32_t count);
   // Lets the pool grow again after a worker thread could not be started, and where so many items
   // wait that no more places are given away, but none of them goes on.
   void Retry();
   // Only for workers: reports the item that it has run (null at first) and waits for the next.
   // Null after Stop.
   WorkItem* Get(WorkItem* finished);

   // For a worker, before it gets its first item. The mark stays when the worker has gone.
   WaitMark& AddWaitMark();
   // Only for the worker itself: its item waits in a call of the library, or has done so.
   void BeginWait(WaitMark& mark);
   void EndWait(WaitMark& mark);

   // The maximum never falls: a lower one changes nothing.
   void SetMaxThreads(int32_t maxThreads);
   void Stop();
   Stats GetStats();

   // Runs the function under the lock that guards the scheduler and every queue's schedule.
   template <typename Function>
   decltype(auto) RunLocked(Function function) {
      const Hold hold(*this);
      return function(_scheduler);
   }

private:
   static constexpr int32_t kReplacedStep = 500;

   // A worker without work, asleep in Get.
   struct Sleeper {
      Platform::Event event;
      Sleeper* next;
   };

   // Holds the lock, with every queue noticed that has items.
   class TARVEX_SCOPED_CAPABILITY Hold {
   public:
      explicit Hold(WorkDispatcher& dispatcher) TARVEX_ACQUIRE(dispatcher._lock)
            : _dispatcher(dispatcher) {
         _dispatcher._lock.lock();
         _dispatcher.Dispatch();
      }
      Hold(const Hold&) = delete;
      Hold& operator=(const Hold&) = delete;
      ~Hold() TARVEX_RELEASE() { _dispatcher.Leave(); }

   private:
      WorkDispatcher& _dispatcher;
   };

   enum class Wake { kNobody, kIfNeeded, kAlways };

   // Runs the scheduler until no queue is left to notice, unless another thread is at it already.
   void DispatchNoticed();
   // How all but DispatchNoticed itself give the lock up: whoever found it held counts on that.
   void Leave(Wake wake = Wake::kIfNeeded) TARVEX_RELEASE(_lock);
   void StartWorker();
   void LogWorkers(const char* message);

   void Dispatch() TARVEX_REQUIRES(_lock);
   QueueSchedule* TakeNoticed() TARVEX_REQUIRES(_lock);
   // Tells those who begin to wait as well.
   bool HasRefused() TARVEX_REQUIRES(_lock);
   // Gives away the places of workers that wait. False when there were none.
   bool ReplaceWaiting() TARVEX_REQUIRES(_lock);
   // So many items are under way that those that wait keep their places.
   bool IsFull() const TARVEX_REQUIRES(_lock);
   bool Register(int32_t limit) TARVEX_REQUIRES(_lock);
   int32_t GetIdle() const TARVEX_REQUIRES(_lock);
   bool IsCrowded() const TARVEX_REQUIRES(_lock);
   bool IsStuck() const TARVEX_REQUIRES(_lock);
   // Gives the lock up, and has a worker come for what is ready.
   void Unlock(Wake wake) TARVEX_RELEASE(_lock);
   // Gives the lock up for a moment, or for longer: an item may be the last to hold its queue, and
   // the queue logs its end. So nobody may count on this worker yet.
   void Free(WorkItem*& finished) TARVEX_REQUIRES(_lock);
   // Gives the lock up until there is work.
   void Sleep() TARVEX_REQUIRES(_lock);

   const Ref<Service::Logger> _logger;
   const std::function<void()> _spawn;
   const std::function<void()> _retryLater;

   alignas(64) std::atomic<QueueSchedule*> _noticed{nullptr};  // the latest first

   // Whoever begins to wait sets its mark and then looks at _refuses; the dispatcher does it the
   // other way round. So one of them sees the other.
   alignas(64) std::atomic<WaitMark*> _marks{nullptr};
   std::atomic<bool> _refuses{false};  // there are items for which there is no place

   alignas(64) DispatchLock _lock;
   // | a worker that                     | is counted in                           |
   // |-----------------------------------|-----------------------------------------|
   // | starts, or sleeps                 | _allocated alone, which counts them all |
   // | was woken and is not here yet     | _wakesPending                           |
   // | runs an item                      | _busy                                   |
   // | has run it and waits for the lock | _busy and _returning: idle for GetIdle  |
   // | releases it, without the lock     | _busy again                             |
   std::atomic<int32_t> _returning{0};
   FairScheduler _scheduler TARVEX_GUARDED_BY(_lock);
   ReadyItems _ready TARVEX_GUARDED_BY(_lock);
   // The latest first: its memory is still warm.
   Sleeper* _sleepers TARVEX_GUARDED_BY(_lock) = nullptr;
   // Each woken worker wakes more if it finds more than it can take. Short items wake one at a
   // time, so that a burst of them does not wake a thread for each.
   int32_t _wakesPending TARVEX_GUARDED_BY(_lock) = 0;
   bool _itemsAreShort TARVEX_GUARDED_BY(_lock) = false;  // by the last one measured
   bool _stopped TARVEX_GUARDED_BY(_lock) = false;
   // No further thread is tried until Retry, which comes by itself: work may wait for one.
   bool _startFailed TARVEX_GUARDED_BY(_lock) = false;
   bool _isRetryDue TARVEX_GUARDED_BY(_lock) = false;  // never twice, or they would multiply
   // How many more items than the maximum may be under way because some of them wait.
   int32_t _maxReplaced TARVEX_GUARDED_BY(_lock) = kReplacedStep;
   bool _isFullWatched TARVEX_GUARDED_BY(_lock) = false;  // Retry comes until it is over
   bool _hasWaitEnded TARVEX_GUARDED_BY(_lock) = false;   // since Retry came last
   int32_t _maxWorkers TARVEX_GUARDED_BY(_lock) = 0;
   int32_t _allocated TARVEX_GUARDED_BY(_lock) = 0;
   int32_t _busy TARVEX_GUARDED_BY(_lock) = 0;
   std::deque<WaitMark> _ownMarks TARVEX_GUARDED_BY(_lock);
};

}  // namespace Tarvex::System
