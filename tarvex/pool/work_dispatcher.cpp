#include "tarvex/pool/work_dispatcher.h"

#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

namespace {

// How often a posting thread runs the scheduler for others before it leaves that to a worker.
constexpr int32_t kMaxRounds = 16;

}  // namespace

WorkDispatcher::WorkDispatcher(Logger* logger, int32_t reservationRatio,
                               std::function<void()> spawn)
      : _logger(logger), _spawn(std::move(spawn)), _scheduler(reservationRatio) {}

void WorkDispatcher::Post(WorkItem* item) {
   const QueueSchedule& schedule = *item->schedule;
   WorkItem* newest = _input.load(std::memory_order_relaxed);
   do {
      item->next = newest;
   } while (!_input.compare_exchange_weak(newest, item));
   // An occupied serial queue can run nothing more now, and the worker that frees it looks here
   // next.
   if (!schedule.isOccupied) {
      DispatchPosted();
   }
}

void WorkDispatcher::DispatchPosted() {
   bool mustAdd = false;
   for (int32_t round = 1; _input.load() && _lock.try_lock(); ++round) {
      Dispatch();
      const bool last = round == kMaxRounds;
      Sleeper* sleeper = PickSleeper(last);
      mustAdd = _allocated == 0 && !_stopped && !_ready.IsEmpty();
      _lock.unlock();
      Wake(sleeper);
      if (last) {
         break;
      }
   }
   if (mustAdd) {
      // No worker could be started before.
      AddWorker();
   }
}

void WorkDispatcher::Dispatch() {
   WorkItem* newest = _input.exchange(nullptr);
   WorkItem* oldest = nullptr;
   while (newest) {
      WorkItem* item = std::exchange(newest, newest->next);
      item->next = std::exchange(oldest, item);
   }
   while (oldest) {
      WorkItem* item = std::exchange(oldest, oldest->next);
      _scheduler.OnPosted(*item->schedule, item, _ready);
   }
   _scheduler.Admit(_ready);
}

WorkDispatcher::Sleeper* WorkDispatcher::PickSleeper(bool always) {
   if (_sleepers.empty() || (!always && (_wakePending || _ready.IsEmpty()))) {
      return nullptr;
   }
   _wakePending = true;
   Sleeper* sleeper = _sleepers.back();
   _sleepers.pop_back();
   return sleeper;
}

void WorkDispatcher::Wake(Sleeper* sleeper) {
   if (sleeper) {
      sleeper->event.Set();
   }
}

int32_t WorkDispatcher::GetIdle() const {
   return _allocated - _busy + _returning.load(std::memory_order_relaxed);
}

// Takes the next item, and tells whether the pool should grow: more than seven eighths of the
// workers are busy, counted by shifts.
WorkItem* WorkDispatcher::Take(bool& grow) {
   WorkItem* item = _ready.TakeFirst();
   if (item) {
      ++_busy;
      ++_taken;
      const int32_t all = _allocated;
      grow = all < _maxWorkers && all - GetIdle() > (all >> 3) + (all >> 2) + (all >> 1);
      _allocated += grow ? 1 : 0;
   }
   return item;
}

WorkItem* WorkDispatcher::Get(WorkItem* finished) {
   if (!_lock.try_lock()) {
      _returning.fetch_add(1, std::memory_order_relaxed);
      _lock.lock();
      _returning.fetch_sub(1, std::memory_order_relaxed);
   }
   if (finished) {
      --_busy;
      _scheduler.OnCompleted(*finished->schedule);
   }
   while (true) {
      Dispatch();
      if (_stopped) {
         break;
      }
      // Where items are short, workers only get in each other's way: one that finds another at the
      // door leaves the work to it. That one wakes a sleeper if it cannot take it all.
      const bool leaveIt = finished && _returning.load(std::memory_order_relaxed) > 0;
      bool grow = false;
      if (WorkItem* item = leaveIt ? nullptr : Take(grow)) {
         Sleeper* sleeper = PickSleeper(false);
         const Stats stats = {GetIdle(), 0, _allocated, 0, 0};
         _lock.unlock();
         Wake(sleeper);
         DispatchPosted();
         if (grow) {
            LogTo(_logger.Get(), Logger::kInfo,
                  "Spawning additional worker - allocated: %1, idle: %2", stats.allocated,
                  stats.idle);
            StartWorker();
         }
         if (finished) {
            FreeWorkItem(finished);
         }
         return item;
      }
      Sleeper self;
      _sleepers.push_back(&self);
      _lock.unlock();
      if (finished) {
         FreeWorkItem(std::exchange(finished, nullptr));
      }
      DispatchPosted();
      self.event.Wait();
      _lock.lock();
      _wakePending = false;
   }
   _lock.unlock();
   if (finished) {
      FreeWorkItem(finished);
   }
   return nullptr;
}

bool WorkDispatcher::RegisterWorker() {
   Stats stats;
   {
      const Hold hold(*this);
      if (_stopped || _allocated >= _maxWorkers) {
         return false;
      }
      ++_allocated;
      stats = {GetIdle(), 0, _allocated, 0, 0};
   }
   LogTo(_logger.Get(), Logger::kInfo, "Registered foreign worker - allocated: %1, idle: %2",
         stats.allocated, stats.idle);
   return true;
}

void WorkDispatcher::UnregisterWorker() {
   const Hold hold(*this);
   --_allocated;
}

void WorkDispatcher::AddWorker() {
   if (RegisterWorker()) {
      StartWorker();
   }
}

void WorkDispatcher::StartWorker() {
   try {
      _spawn();
   } catch (const Exception& exception) {
      UnregisterWorker();
      LogTo(_logger.Get(), Logger::kError, "Failed to start a worker thread: %1",
            static_cast<const Throwable*>(&exception));
   }
}

void WorkDispatcher::SetMaxThreads(int32_t maxThreads) {
   const Hold hold(*this);
   if (static_cast<uint32_t>(maxThreads) < static_cast<uint32_t>(_maxWorkers)) {
      throw InvalidArgumentException(
            ASPrint("Thread pool shrinking not supported: requested max threads %1; current: %2",
                    maxThreads, _maxWorkers));
   }
   _maxWorkers = maxThreads;
   _scheduler.SetMaxThreads(maxThreads);
}

void WorkDispatcher::Stop() {
   std::vector<Sleeper*> sleepers;
   {
      const Hold hold(*this);
      _stopped = true;
      sleepers.swap(_sleepers);
   }
   for (Sleeper* sleeper : sleepers) {
      Wake(sleeper);
   }
}

WorkDispatcher::Stats WorkDispatcher::GetStats() {
   const Hold hold(*this);
   return {GetIdle(), _ready.GetSize(), _allocated, _taken, _scheduler.GetLevelCount()};
}

}  // namespace Tarvex::System
