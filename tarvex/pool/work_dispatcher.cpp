#include "tarvex/pool/work_dispatcher.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <optional>
#include <utility>

#include "tarvex/pool/work_item.h"
#include "tarvex/pool/worker_bound.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

namespace {

using Clock = WorkDispatcher::Clock;

// How often a posting thread runs the scheduler for others before it leaves that to a worker.
constexpr int32_t kMaxRounds = 16;

// Items below this time cost less than to wake a thread for them.
constexpr std::chrono::microseconds kShortItem{2};

// A worker beyond the maximum ends when it has slept for so long.
constexpr std::chrono::seconds kIdleTime{10};

// One worker after the other is started for those that wait, or where many wait, some at once: each
// takes milliseconds to come when the processors are busy.
constexpr int32_t kWaitingPerStart = 32;
constexpr int32_t kMostStarting = 16;

// How many workers may wait before the log hears of it.
constexpr int32_t kManyWaiting = 500;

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
        _scheduler(reservationRatio) {
   WorkerBound::Update();
}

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
   while (HasRefused() && _marks.load() && MayReplace() && ReplaceWaiting()) {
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

void WorkDispatcher::List(WaitMark& mark) {
   mark.next = _marks.load(std::memory_order_relaxed);
   while (!_marks.compare_exchange_weak(mark.next, &mark)) {
   }
}

// Marks are only taken here, so the one behind the first stays the same.
bool WorkDispatcher::TakeFirst(WaitMark* mark) {
   return _marks.compare_exchange_strong(mark, mark->next);
}

WaitMark* WorkDispatcher::FindWaiting() {
   while (WaitMark* const mark = _marks.load()) {
      if (mark->Waits()) {
         return mark;
      }
      if (TakeFirst(mark) && !mark->Unlist()) {
         List(*mark);
      }
   }
   return nullptr;
}

int32_t WorkDispatcher::CountWaiting() {
   int32_t count = 0;
   for (const WaitMark* mark = _marks.load(); mark; mark = mark->next) {
      count += mark->Waits() ? 1 : 0;
   }
   return count;
}

bool WorkDispatcher::ReplaceWaiting() {
   while (WaitMark* const mark = FindWaiting()) {
      if (TakeFirst(mark) && mark->Replace()) {
         _scheduler.OnWaitBegun(*mark->schedule);
         return true;
      }
   }
   return false;
}

WaitMark& WorkDispatcher::AddWaitMark() {
   const Hold hold(*this);
   if (!_freeMarks) {
      return _ownMarks.emplace_back(this);
   }
   return *std::exchange(_freeMarks, _freeMarks->nextFree);
}

void WorkDispatcher::RemoveWaitMark(WaitMark& mark) {
   const Hold hold(*this);
   mark.nextFree = std::exchange(_freeMarks, &mark);
}

void WorkDispatcher::BeginWait(WaitMark& mark) {
   if (mark.Set()) {
      List(mark);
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
      sleeper = _sleepers;
      RemoveSleeper(*sleeper);
      ++_wakesPending;
   }
   Sleeper* const stepWorker = _ready.HasSteps() && GetSpare() + _ready.GetSize() == 0
                                     ? std::exchange(_stepWorker, nullptr)
                                     : nullptr;
   const bool grow = !(stepWorker && _ready.GetSize() == 1) && RegisterNeeded();
   const bool retry = (_startFailed || _isBound) && !std::exchange(_isRetryDue, true);
   const bool areMany =
         _scheduler.GetReplaced() > kManyWaiting && !std::exchange(_hasToldMany, true);
   _lock.unlock();
   for (Sleeper* const woken : {sleeper, stepWorker}) {
      if (woken) {
         woken->event.Set();
      }
   }
   if (grow) {
      StartWorker();
   }
   if (retry) {
      _retryLater();
   }
   if (areMany) {
      LogTo(_logger.Get(), Logger::kWarning,
            "More than %1 work items wait in calls of the library, each on a thread of its own",
            kManyWaiting);
   }
}

WorkItem* WorkDispatcher::Get(WorkItem* finished, bool mayRetire) {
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
   } else {
      --_starting;
      _hasToldFailure = false;
   }
   // Where items are short, workers only get in each other's way: one that finds another at the
   // door, in _returning, leaves the work to it. That one wakes a sleeper if it cannot take it all.
   bool leaveIt = finished && _itemsAreShort && _returning.load(std::memory_order_relaxed) > 0;
   WorkItem* item = nullptr;
   bool isRetired = false;
   while (!_stopped && !isRetired) {
      Dispatch();
      item = leaveIt ? nullptr : _ready.TakeFirst();
      if (item) {
         break;
      }
      if (finished) {
         Free(finished);
         leaveIt = leaveIt && (_returning.load(std::memory_order_relaxed) > 0 || _wakesPending > 0);
      } else if (RegisterNeeded()) {
         leaveIt = false;
         StartAnother();
      } else {
         leaveIt = false;
         isRetired = !Sleep(mayRetire);
      }
   }
   bool grow = false;
   if (item) {
      _hasTaken = true;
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

void WorkDispatcher::StartAnother() {
   ++_busy;
   Leave();
   StartWorker();
   _lock.lock();
   --_busy;
}

bool WorkDispatcher::Sleep(bool mayRetire) {
   Sleeper self;
   AddSleeper(self);
   for (;;) {
      const bool isSurplus = mayRetire && _allocated > _maxWorkers;
      Leave(Wake::kNobody);
      const bool isWoken = self.event.Wait(isSurplus ? kIdleTime : std::chrono::seconds(-1));
      _lock.lock();
      if (isWoken) {
         --_wakesPending;
         return true;
      }
      if (!self.isListed) {
         continue;  // woken just now: the event is about to be set
      }
      const bool hasWork = !_ready.IsEmpty();
      // The last idle worker stays, for what is more urgent than all who wait.
      if (hasWork || (_allocated > _maxWorkers && GetSpare() > 1)) {
         RemoveSleeper(self);
         _allocated -= hasWork ? 0 : 1;
         return hasWork;
      }
   }
}

void WorkDispatcher::AddSleeper(Sleeper& sleeper) {
   sleeper.next = std::exchange(_sleepers, &sleeper);
   if (sleeper.next) {
      sleeper.next->previous = &sleeper;
   }
   sleeper.isListed = true;
}

void WorkDispatcher::RemoveSleeper(Sleeper& sleeper) {
   (sleeper.previous ? sleeper.previous->next : _sleepers) = sleeper.next;
   if (sleeper.next) {
      sleeper.next->previous = sleeper.previous;
   }
   sleeper.isListed = false;
}

WorkItem* WorkDispatcher::GetStep(WorkItem* finished) {
   _lock.lock();
   if (finished) {
      _scheduler.OnCompleted(*finished->schedule);
   }
   WorkItem* item = nullptr;
   while (!_stopped) {
      Dispatch();
      item = _ready.TakeStep();
      if (item) {
         break;
      }
      Sleeper self;
      if (!finished) {
         _stepWorker = &self;
      }
      Leave();
      if (finished) {
         FreeWorkItem(std::exchange(finished, nullptr));
      } else {
         self.event.Wait();
      }
      _lock.lock();
   }
   Leave();
   if (finished) {
      FreeWorkItem(finished);
   }
   return item;
}

int32_t WorkDispatcher::GetIdle() const {
   return _allocated - _busy + _returning.load(std::memory_order_relaxed);
}

int32_t WorkDispatcher::GetSpare() const {
   return GetIdle() - _starting - _ready.GetSize();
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

// What is more urgent gets workers beyond the bound. They are not for those who wait, or each would
// stay for good. So the bound is for the workers in use, and the one that stays.
bool WorkDispatcher::MayReplace() const {
   const int32_t spare = GetSpare();
   return spare > 1 && (_allocated <= _maxWorkers || !WorkerBound::IsReached(1 - spare));
}

bool WorkDispatcher::LacksWorker() {
   return _scheduler.HasRefused() && !MayReplace() && FindWaiting();
}

bool WorkDispatcher::RegisterNeeded() {
   if (!IsStuck()) {
      if (!_marks.load()) {
         return false;  // nobody waits, as nearly always
      }
      const int32_t others =
            std::min(_scheduler.GetReplaced() / kWaitingPerStart, kMostStarting - 1);
      if (_startFailed || _starting > others || !LacksWorker()) {
         return false;
      }
      _isBound = WorkerBound::IsReached(_starting);
      if (_isBound) {
         return false;
      }
   }
   return Register(INT32_MAX);
}

bool WorkDispatcher::Register(int32_t limit) {
   if (_stopped || _allocated >= limit) {
      return false;
   }
   ++_allocated;
   ++_starting;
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
      bool isNews = false;
      {
         const Hold hold(*this);
         --_allocated;
         --_starting;
         _startFailed = true;
         isNews = !std::exchange(_hasToldFailure, true);
      }
      if (isNews) {
         LogTo(_logger.Get(), Logger::kError, "Failed to start a worker thread: %1", &exception);
      }
   }
}

void WorkDispatcher::Retry() {
   WorkerBound::Update();
   bool isStandstill = false;
   {
      const Hold hold(*this);
      _isRetryDue = false;
      _untaken = _ready.IsEmpty() || std::exchange(_hasTaken, false) ? 0 : _untaken + 1;
      const int32_t seconds = std::max(_scheduler.CountStandstill(CountWaiting()), _untaken);
      if (seconds >= kLongestStandstill.count()) {
         _givenUp = Clock::now() - kLongestStandstill;
         isStandstill = seconds % kLongestStandstill.count() == 0;
      }
      _startFailed = false;
      _isBound = false;
   }
   if (isStandstill) {
      LogTo(_logger.Get(), Logger::kError,
            "Work has stood still for a minute, since the system allows no further thread: calls "
            "that have waited as long give up");
   }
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
   Sleeper* stepWorker;
   {
      const Hold hold(*this);
      _stopped = true;
      sleeper = std::exchange(_sleepers, nullptr);
      for (Sleeper* each = sleeper; each; each = each->next) {
         each->isListed = false;
      }
      stepWorker = std::exchange(_stepWorker, nullptr);
   }
   while (sleeper) {
      Sleeper* next = sleeper->next;  // the worker may be gone as soon as it is awake
      sleeper->event.Set();
      sleeper = next;
   }
   if (stepWorker) {
      stepWorker->event.Set();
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
