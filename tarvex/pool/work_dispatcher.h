#pragma once

#include <atomic>
#include <chrono>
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
//
// When items wait in calls of the library, others get their places, and workers: one after the
// other, and only while two workers are idle. One takes the item, and one stays for what is more
// urgent than all who wait. If there are fewer, one is started, or up to 16 at once where many
// wait, and each goes on when it has come. So nothing depends on a thread that the system may
// refuse. Workers beyond the maximum end when they have had nothing to do for a while.
//
// One more worker takes only the library's own steps, when no other is free: others may all wait
// for them.
class WorkDispatcher {
public:
   using Clock = std::chrono::steady_clock;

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
   // Comes once a second while there is no worker for what could run. Tries again to start one, and
   // counts the seconds.
   void Retry();
   // Only for workers: reports the item that it has run (null at first) and waits for the next.
   // Null when the worker has to end: after Stop, and for one that may retire when there are more
   // than the maximum and nothing to do.
   WorkItem* Get(WorkItem* finished, bool mayRetire = false);
   // The same for the worker that takes only steps.
   WorkItem* GetStep(WorkItem* finished);

   // For so long work may stand still because the system allows no further thread. Then all workers
   // that have waited as long give up.
   static constexpr std::chrono::seconds kLongestStandstill{60};
   bool HasGivenUp(Clock::time_point waitBegan) const { return waitBegan <= _givenUp.load(); }

   // For a worker, from before it gets its first item until it has ended.
   WaitMark& AddWaitMark();
   void RemoveWaitMark(WaitMark& mark);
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
   // A worker without work, asleep in Get. Whoever takes it from the list sets its event.
   struct Sleeper {
      Platform::Event event;
      Sleeper* next = nullptr;
      Sleeper* previous = nullptr;
      bool isListed = false;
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
   void List(WaitMark& mark);
   // False when it is no longer the first.
   bool TakeFirst(WaitMark* mark) TARVEX_REQUIRES(_lock);
   // The latest mark whose worker waits and keeps its place. Stays in the list.
   WaitMark* FindWaiting() TARVEX_REQUIRES(_lock);
   int32_t CountWaiting() TARVEX_REQUIRES(_lock);
   // Gives away the place of a worker that waits. False when there is none.
   bool ReplaceWaiting() TARVEX_REQUIRES(_lock);
   bool Register(int32_t limit) TARVEX_REQUIRES(_lock);
   int32_t GetIdle() const TARVEX_REQUIRES(_lock);
   // Workers that are here, beyond those that the admitted items need.
   int32_t GetSpare() const TARVEX_REQUIRES(_lock);
   bool IsCrowded() const TARVEX_REQUIRES(_lock);
   bool IsStuck() const TARVEX_REQUIRES(_lock);
   // Whether there are workers for those who wait.
   bool MayReplace() const TARVEX_REQUIRES(_lock);
   // A place could be given away if there were another worker.
   bool LacksWorker() TARVEX_REQUIRES(_lock);
   // Counts another worker if one is needed and may be started.
   bool RegisterNeeded() TARVEX_REQUIRES(_lock);
   // Gives the lock up, and has a worker come for what is ready.
   void Unlock(Wake wake) TARVEX_RELEASE(_lock);
   // Gives the lock up for a moment, or for longer: an item may be the last to hold its queue, and
   // the queue logs its end. So nobody may count on this worker yet.
   void Free(WorkItem*& finished) TARVEX_REQUIRES(_lock);
   // Gives the lock up until there is work. False when the worker has to end.
   bool Sleep(bool mayRetire) TARVEX_REQUIRES(_lock);
   void AddSleeper(Sleeper& sleeper) TARVEX_REQUIRES(_lock);
   void RemoveSleeper(Sleeper& sleeper) TARVEX_REQUIRES(_lock);
   // Gives the lock up while it starts the worker that has been registered. Nobody may count on
   // this one meanwhile.
   void StartAnother() TARVEX_REQUIRES(_lock);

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
   // | starts                            | _allocated, which has all, _starting    |
   // | sleeps                            | _allocated alone                        |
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
   bool _isRetryDue TARVEX_GUARDED_BY(_lock) = false;      // never twice, or they would multiply
   bool _hasToldFailure TARVEX_GUARDED_BY(_lock) = false;  // since a worker came last
   bool _hasToldMany TARVEX_GUARDED_BY(_lock) = false;
   // The bound has kept a worker from being started, since Retry came last.
   bool _isBound TARVEX_GUARDED_BY(_lock) = false;
   bool _hasTaken TARVEX_GUARDED_BY(_lock) = false;  // any worker an item, since then
   int32_t _untaken TARVEX_GUARDED_BY(_lock) = 0;    // how often in a row none had
   std::atomic<Clock::time_point> _givenUp{Clock::time_point::min()};
   Sleeper* _stepWorker TARVEX_GUARDED_BY(_lock) = nullptr;  // while it sleeps
   int32_t _maxWorkers TARVEX_GUARDED_BY(_lock) = 0;
   int32_t _allocated TARVEX_GUARDED_BY(_lock) = 0;
   int32_t _starting TARVEX_GUARDED_BY(_lock) = 0;
   int32_t _busy TARVEX_GUARDED_BY(_lock) = 0;
   std::deque<WaitMark> _ownMarks TARVEX_GUARDED_BY(_lock);
   WaitMark* _freeMarks TARVEX_GUARDED_BY(_lock) = nullptr;
};

}  // namespace Tarvex::System
