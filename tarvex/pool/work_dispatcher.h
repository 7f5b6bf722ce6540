#pragma once

#include <atomic>
#include <functional>
#include <vector>

#include "tarvex/core/logger.h"
#include "tarvex/platform/event.h"
#include "tarvex/pool/dispatch_lock.h"
#include "tarvex/pool/fair_scheduler.h"

namespace Tarvex::System {

// Stands between the threads that post work and the workers that run it. There is no thread of its
// own: who posts or has finished an item runs the scheduler, when no other thread is at it already.
// Items are appended without the lock; whoever holds it takes them all. Nothing of a caller runs
// under the lock.
class WorkDispatcher {
public:
   struct Stats {
      int32_t idle;
      int32_t ready;  // admitted, but no worker has them yet
      int32_t allocated;
      uint64_t taken;
      int32_t levels;
   };

   // `spawn` starts one worker thread, or throws.
   WorkDispatcher(Service::Logger* logger, int32_t reservationRatio, std::function<void()> spawn);

   // Takes the item over. After Stop, it is kept and never runs.
   void Post(WorkItem* item);

   // Makes room for one more worker; false when there are as many as allowed, or after Stop.
   bool RegisterWorker();
   void UnregisterWorker();
   // Registers and starts a worker thread. Logs a failure to start it.
   void AddWorker();
   // Only for workers: reports the item that it has run (null at first) and waits for the next.
   // Null after Stop.
   WorkItem* Get(WorkItem* finished);

   // The maximum may only grow.
   void SetMaxThreads(int32_t maxThreads);
   void Stop();
   Stats GetStats();

   // Runs the function under the lock that guards the scheduler and every queue's schedule.
   template <typename Function>
   auto RunLocked(Function function) {
      const Hold hold(*this);
      Dispatch();
      return function(_scheduler);
   }

private:
   // A worker without work, asleep in Get.
   struct Sleeper {
      Platform::Event event;
   };

   // Holds the lock. Whoever leaves it looks after what was posted meanwhile.
   class Hold {
   public:
      explicit Hold(WorkDispatcher& dispatcher) : _dispatcher(dispatcher) {
         _dispatcher._lock.lock();
      }
      Hold(const Hold&) = delete;
      Hold& operator=(const Hold&) = delete;
      ~Hold() {
         Sleeper* sleeper = _dispatcher.PickSleeper(false);
         _dispatcher._lock.unlock();
         Wake(sleeper);
         _dispatcher.DispatchPosted();
      }

   private:
      WorkDispatcher& _dispatcher;
   };

   // Runs the scheduler for what has been posted, unless another thread is at it: that one looks
   // again when it leaves the lock.
   void DispatchPosted();
   void Dispatch();
   void StartWorker();
   WorkItem* Take(bool& grow);
   Sleeper* PickSleeper(bool always);
   int32_t GetIdle() const;
   static void Wake(Sleeper* sleeper);

   const Ref<Service::Logger> _logger;
   const std::function<void()> _spawn;

   alignas(64) std::atomic<WorkItem*> _input{nullptr};  // newest first

   alignas(64) DispatchLock _lock;
   // Workers on their way back that had to wait for the lock: no longer busy, but not idle yet.
   std::atomic<int32_t> _returning{0};
   FairScheduler _scheduler;
   WorkItemList _ready;
   std::vector<Sleeper*> _sleepers;
   // A woken worker has not come yet. It wakes the next one if it finds more than it can take, so
   // that a burst of small items does not wake a thread for each.
   bool _wakePending = false;
   bool _stopped = false;
   int32_t _maxWorkers = 0;
   int32_t _allocated = 0;  // registered, running or not yet
   int32_t _busy = 0;       // running an item
   uint64_t _taken = 0;
};

}  // namespace Tarvex::System
