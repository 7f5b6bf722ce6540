#include "tarvex/pool/work_dispatcher.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <optional>
#include <utility>

#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

namespace {

using Clock = std::chrono::steady_clock;

// How often a posting thread runs the scheduler for others before it leaves that to a worker.
constexpr int32_t kMaxRounds = 16;

// Items below this time cost less than to wake a thread for them.
constexpr std::chrono::microseconds kShortItem{2};

// Measures some of the items that the calling worker runs.
class ItemClock {
public:
   void Start() {
      if (_next-- == 0) {
         _next = kInterval;
         _start = Clock::now();
      }
   }
   // Nothing when the item was not measured.
   std::optional<Clock::duration> Stop() {
      if (_next != kInterval) {
         return std::nullopt;
      }
      return Clock::now() - _start;
   }

private:
   static constexpr int32_t kInterval = 15;

   int32_t _next = 0;
   Clock::time_point _start;
};
thread_local constinit ItemClock itemClock;

}  // namespace

WorkDispatcher::WorkDispatcher(Logger* logger, int32_t reservationRatio,
                               std::function<void()> spawn, std::function<void()> retryLater)
      : _logger(logger),
        _spawn(std::move(spawn)),
        _retryLater(std::move(retryLater)),
        _scheduler(reservationRatio) {}

void WorkDispatcher::Post(WorkItem* item) {
   QueueSchedule& queue = *item->schedule;  // stays, though the item may be gone at once
   if (queue.waiting.Add(item)) {
      queue.nextNoticed = _noticed.load(std::memory_order_relaxed);
      while (!_noticed.compare_exchange_weak(queue.nextNoticed, &queue)) {
      }
      DispatchNoticed();
   }
}

void WorkDispatcher::DispatchNoticed() {
   for (int32_t round = 1; _noticed.load() && _lock.try_lock(); ++round) {
      Dispatch();
      Unlock(round == kMaxRounds ? Wake::kAlways : Wake::kIfNeeded);
      if (round == kMaxRounds) {
         return;
      }
   }
}

void WorkDispatcher::Leave(Wake wake) {
   Unlock(wake);
   DispatchNoticed();
}

void WorkDispatcher::Dispatch() {
   for (QueueSchedule* queue = TakeNoticed(); queue;) {
      QueueSchedule* const next = queue->nextNoticed;  // once served, it may be noticed anew
      _scheduler.OnPosted(*queue, _ready);
      queue = next;
   }
   _scheduler.Admit(_ready);
   while (HasRefused() && ReplaceWaiting()) {
      _scheduler.Admit(_ready);
   }
}

bool WorkDispatcher::HasRefused() {
   const bool refuses = _scheduler.HasRefused();
   if (refuses != _refuses.load(std::memory_order_relaxed)) {
      _refuses = refuses;
   }
   return refuses;
}

bool WorkDispatcher::IsFull() const {
   return _scheduler.GetAdmitted() >= _maxWorkers + _maxReplaced;
}

bool WorkDispatcher::ReplaceWaiting() {
   if (!_marks.load() || IsFull()) {
      return false;
   }
   bool found = false;
   for (WaitMark* mark = _marks.exchange(nullptr); mark;) {
      WaitMark* const next = mark->next;  // off the list, its worker may put it there anew
      if (mark->Replace()) {
         _scheduler.OnWaitBegun(*mark->schedule);
         found = true;
      }
      mark = next;
   }
   return found;
}

WaitMark& WorkDispatcher::AddWaitMark() {
   const Hold hold(*this);
   return _ownMarks.emplace_back(this);
}

void WorkDispatcher::BeginWait(WaitMark& mark) {
   if (mark.Set()) {
      mark.next = _marks.load(std::memory_order_relaxed);
      while (!_marks.compare_exchange_weak(mark.next, &mark)) {
      }
   }
   if (_refuses.load()) {
      const Hold hold(*this);
   }
}

// It goes on at once, whoever runs: it may hold a lock that others want.
void WorkDispatcher::EndWait(WaitMark& mark) {
   if (mark.Clear()) {
      _lock.lock();
      _scheduler.OnWaitEnded(*mark.schedule);
      _hasWaitEnded = true;
      Leave();
   }
}

// The oldest first.
QueueSchedule* WorkDispatcher::TakeNoticed() {
   QueueSchedule* taken = nullptr;
   QueueSchedule* queue = _noticed.load() ? _noticed.exchange(nullptr) : nullptr;
   while (queue) {
      QueueSchedule* const next = std::exchange(queue->nextNoticed, taken);
      taken = std::exchange(queue, next);
   }
   return taken;
}

void WorkDispatcher::Unlock(Wake wake) {
   if (wake == Wake::kNobody) {
      _lock.unlock();
      return;
   }
   Sleeper* sleeper = nullptr;
   const int32_t wanted =
         _itemsAreShort ? std::min(_ready.GetSize(), 1) : (_ready.GetSize() + 1) / 2;
   if (_sleepers && (wake == Wake::kAlways || _wakesPending < wanted)) {
      sleeper = std::exchange(_sleepers, _sleepers->next);
      ++_wakesPending;
   }
   // What has been admitted gets a thread, also where others wait and there are as many as allowed.
   const bool grow = IsStuck() && Register(std::max(_maxWorkers, _scheduler.GetAdmitted()));
   const int32_t maxReplaced = _maxReplaced;
   const bool becameFull = _scheduler.HasRefused() && IsFull() && !_isFullWatched;
   if (becameFull) {
      _isFullWatched = true;
      _hasWaitEnded = false;
   }
   const bool retry = (_startFailed || _isFullWatched) && !std::exchange(_isRetryDue, true);
   _lock.unlock();
   if (sleeper) {
      sleeper->event.Set();
   }
   if (grow) {
      StartWorker();
   }
   if (retry) {
      _retryLater();
   }
   if (becameFull) {
      LogTo(_logger.Get(), Logger::kWarning,
            "More than %1 work items wait in calls of the library: others have to wait, too",
            maxReplaced);
   }
}

WorkItem* WorkDispatcher::Get(WorkItem* finished) {
   const auto time = finished ? itemClock.Stop() : std::nullopt;
   if (!_lock.try_lock()) {
      _returning.fetch_add(1, std::memory_order_relaxed);
      _lock.lock();
      _returning.fetch_sub(1, std::memory_order_relaxed);
   }
   if (time) {
      _itemsAreShort = *time < kShortItem;
   }
   if (finished) {
      --_busy;
      _scheduler.OnCompleted(*finished->schedule);
   }
   // Where items are short, workers only get in each other's way: one that finds another at the
   // door, in _returning, leaves the work to it. That one wakes a sleeper if it cannot take it all.
   bool leaveIt = finished && _itemsAreShort && _returning.load(std::memory_order_relaxed) > 0;
   WorkItem* item = nullptr;
   while (!_stopped) {
      Dispatch();
      item = leaveIt ? nullptr : _ready.TakeFirst();
      if (item) {
         break;
      }
      if (finished) {
         Free(finished);
         leaveIt = leaveIt && (_returning.load(std::memory_order_relaxed) > 0 || _wakesPending > 0);
      } else {
         leaveIt = false;
         Sleep();
      }
   }
   bool grow = false;
   if (item) {
      ++_busy;
      grow = IsCrowded() && !_startFailed && Register(_maxWorkers);
   }
   Leave();
   if (grow) {
      LogWorkers("Spawning additional worker - allocated: %1, idle: %2");
      StartWorker();
   }
   if (finished) {
      FreeWorkItem(finished);
   }
   itemClock.Start();
   return item;
}

void WorkDispatcher::Free(WorkItem*& finished) {
   ++_busy;
   Leave(Wake::kNobody);
   FreeWorkItem(std::exchange(finished, nullptr));
   _lock.lock();
   --_busy;
}

void WorkDispatcher::Sleep() {
   Sleeper self;
   self.next = std::exchange(_sleepers, &self);
   Leave(Wake::kNobody);
   self.event.Wait();
   _lock.lock();
   --_wakesPending;
}

int32_t WorkDispatcher::GetIdle() const {
   return _allocated - _busy + _returning.load(std::memory_order_relaxed);
}

// More than seven eighths of the workers are busy, counted by shifts.
bool WorkDispatcher::IsCrowded() const {
   const int32_t all = _allocated;
   return all - GetIdle() > (all >> 3) + (all >> 2) + (all >> 1);
}

// The pool grows when a worker takes an item and leaves few others. So there is nobody to take one
// only when a thread could not be started, the maximum has been raised since, or workers wait.
bool WorkDispatcher::IsStuck() const {
   return GetIdle() == 0 && !_ready.IsEmpty() && !_startFailed;
}

bool WorkDispatcher::Register(int32_t limit) {
   if (_stopped || _allocated >= limit) {
      return false;
   }
   ++_allocated;
   return true;
}

bool WorkDispatcher::RegisterWorker() {
   {
      const Hold hold(*this);
      if (!Register(_maxWorkers)) {
         return false;
      }
   }
   LogWorkers("Registered foreign worker - allocated: %1, idle: %2");
   return true;
}

void WorkDispatcher::AddWorkers(int32_t count) {
   const auto registerOne = [&] {
      const Hold hold(*this);
      return Register(std::min(count, _maxWorkers));
   };
   for (int32_t i = 0; i < count && registerOne(); ++i) {
      LogWorkers("Registered foreign worker - allocated: %1, idle: %2");
      StartWorker();
   }
}

void WorkDispatcher::StartWorker() {
   try {
      _spawn();
   } catch (const std::exception& exception) {
      {
         const Hold hold(*this);
         --_allocated;
         _startFailed = true;
      }
      LogTo(_logger.Get(), Logger::kError, "Failed to start a worker thread: %1", &exception);
   }
}

void WorkDispatcher::Retry() {
   const Hold hold(*this);
   _isRetryDue = false;
   _startFailed = false;
   if (_isFullWatched && !std::exchange(_hasWaitEnded, false) && IsFull()) {
      // What they all wait for may stand behind others in its queue.
      _maxReplaced += kReplacedStep;
      Dispatch();
   }
   _isFullWatched = _isFullWatched && IsFull();
}

void WorkDispatcher::LogWorkers(const char* message) {
   const Stats stats = GetStats();
   LogTo(_logger.Get(), Logger::kInfo, message, stats.allocated, stats.idle);
}

void WorkDispatcher::SetMaxThreads(int32_t maxThreads) {
   const Hold hold(*this);
   _maxWorkers = std::max(_maxWorkers, maxThreads);
   _scheduler.SetMaxThreads(_maxWorkers);
   Dispatch();
}

void WorkDispatcher::Stop() {
   Sleeper* sleeper;
   {
      const Hold hold(*this);
      _stopped = true;
      sleeper = std::exchange(_sleepers, nullptr);
   }
   while (sleeper) {
      Sleeper* next = sleeper->next;  // the worker may be gone as soon as it is awake
      sleeper->event.Set();
      sleeper = next;
   }
}

WorkDispatcher::Stats WorkDispatcher::GetStats() {
   _lock.lock();
   int32_t posted = 0;
   for (const QueueSchedule* queue = _noticed.load(); queue; queue = queue->nextNoticed) {
      posted += queue->waiting.GetSize();
   }
   const Stats stats = {posted, _ready.GetSize(), GetIdle(), _allocated,
                        _scheduler.GetLevelCount()};
   Leave();
   return stats;
}

}  // namespace Tarvex::System
