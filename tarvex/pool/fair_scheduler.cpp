#include "tarvex/pool/fair_scheduler.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

namespace {

bool WeighsLess(const QueueSchedule* first, const QueueSchedule* second) {
   return first->runningWeight < second->runningWeight;
}

}  // namespace

PriorityInfo::PriorityInfo(FairScheduler& scheduler, int32_t level, PriorityInfo* previous,
                           PriorityInfo* next)
      : _scheduler(scheduler),
        _level(level),
        _previous(previous),
        _next(next),
        _readyQueues(WeighsLess) {}

void PriorityInfo::Insert(QueueSchedule& queue) {
   if (queue.readyNode) {
      queue.position = _readyQueues.insert(std::move(queue.readyNode));
   } else {
      queue.position = _readyQueues.insert(&queue);
   }
   queue.isReady = true;
   _scheduler._activeLevels |= 1u << _level;
}

void PriorityInfo::Remove(QueueSchedule& queue) {
   queue.readyNode = _readyQueues.extract(queue.position);
   queue.isReady = false;
   if (_readyQueues.empty()) {
      _scheduler._activeLevels &= ~(1u << _level);
   }
}

void PriorityInfo::SetRunningWeight(QueueSchedule& queue, int32_t weight) {
   if (queue.isReady) {
      // A queue whose new weight still fits between its neighbours' keeps its place.
      const auto place = queue.position;
      const auto next = std::next(place);
      const bool fits =
            (place == _readyQueues.begin() || (*std::prev(place))->runningWeight <= weight) &&
            (next == _readyQueues.end() || weight <= (*next)->runningWeight);
      if (!fits) {
         auto node = _readyQueues.extract(place);
         queue.runningWeight = weight;
         queue.position = _readyQueues.insert(std::move(node));
         return;
      }
   }
   queue.runningWeight = weight;
}

void PriorityInfo::ChangePhase(int32_t change) {
   const int32_t period = _scheduler._reservationRatio - 1;
   _phase += change;
   if (_phase > period || _phase < 0) {
      _extra += change;
      _phase = _phase < 0 ? period : 0;
      _scheduler._validThrough = std::min(_scheduler._validThrough, _level);
   }
}

FairScheduler::FairScheduler(int32_t reservationRatio) : _reservationRatio(reservationRatio) {}

FairScheduler::~FairScheduler() = default;

QueueSchedule& FairScheduler::AddQueue(int32_t priority, bool serial, int32_t itemWeight) {
   if (_unusedQueues.empty()) {
      _unusedQueues.push_back(&_queues.emplace_back());
   }
   QueueSchedule& queue = *_unusedQueues.back();
   _unusedQueues.pop_back();
   queue.level = GetLevel(priority);
   queue.serial = serial;
   queue.itemWeight = itemWeight;
   queue.runningWeight = 0;
   queue.emptyMark = 0;
   queue.executionCount = 0;
   return queue;
}

PriorityInfo* FairScheduler::GetLevel(int32_t priority) {
   auto& level = _levels[priority];
   if (!level) {
      PriorityInfo* previous = nullptr;
      for (int32_t i = priority - 1; i >= _firstLevel && !previous; --i) {
         previous = _levels[i].get();
      }
      PriorityInfo* next = previous                ? previous->_next
                           : _firstLevel < kLevels ? _levels[_firstLevel].get()
                                                   : nullptr;
      level = std::make_unique<PriorityInfo>(*this, priority, previous, next);
      if (previous) {
         previous->_next = level.get();
      } else {
         _firstLevel = priority;
      }
      if (next) {
         next->_previous = level.get();
      }
      _validThrough = std::min(_validThrough, priority - 1);
      ++_levelCount;
   }
   return level.get();
}

// Each more urgent level that exists costs a thread, and each full round of running items between
// the most urgent level and this one another.
int32_t FairScheduler::GetReserve(PriorityInfo& level) {
   if (!level._previous) {
      return 0;
   }
   if (_validThrough < level._level) {
      level._above = GetReserve(*level._previous) + 1;
      _validThrough = level._level;
   }
   return level._above + level._extra;
}

bool FairScheduler::TryAdmit(PriorityInfo& level) {
   if (_running > 0 && _running + GetReserve(level) >= _maxThreads) {
      return false;
   }
   ++_running;
   level.ChangePhase(1);
   return true;
}

void FairScheduler::UpdateBlocked(QueueSchedule& queue) {
   const bool isBlocked = !queue.pending.IsEmpty() || (queue.serial && queue.runningWeight > 0);
   if (queue.isBlocked.load(std::memory_order_relaxed) != isBlocked) {
      queue.isBlocked = isBlocked;
      _unblocked |= !isBlocked;
   }
}

void FairScheduler::Enqueue(QueueSchedule& queue, WorkItem* item) {
   const bool wasEmpty = queue.pending.IsEmpty();
   queue.pending.Append(item);
   UpdateBlocked(queue);
   if (!wasEmpty) {
      return;
   }
   if (queue.runningWeight < 1) {
      queue.runningWeight = -1;  // goes before every queue that has items running
      queue.level->Insert(queue);
   } else if (!queue.serial) {
      queue.level->Insert(queue);
   }
   // A serial queue with an item running becomes ready when that one completes.
}

void FairScheduler::OnPosted(QueueSchedule& queue, WorkItem* item, WorkItemList& out) {
   PriorityInfo& level = *queue.level;
   const bool othersFirst = (_activeLevels & ((2u << level._level) - 1)) != 0 ||
                            !queue.pending.IsEmpty() || (queue.serial && queue.runningWeight > 0);
   if (othersFirst || !TryAdmit(level)) {
      Enqueue(queue, item);
      return;
   }
   queue.runningWeight = std::max(queue.runningWeight, 0) + queue.itemWeight;
   UpdateBlocked(queue);
   out.Append(item);
}

WorkItem* FairScheduler::TryGet(PriorityInfo& level) {
   if (!TryAdmit(level)) {
      return nullptr;
   }
   QueueSchedule& queue = **level._readyQueues.begin();
   WorkItem* item = queue.pending.TakeFirst();
   const int32_t weight = std::max(queue.runningWeight, 0) + queue.itemWeight;
   if (queue.pending.IsEmpty()) {
      queue.emptyMark = static_cast<uint32_t>(queue.executionCount);
      level.Remove(queue);
   } else if (queue.serial) {
      level.Remove(queue);
   }
   level.SetRunningWeight(queue, weight);
   UpdateBlocked(queue);
   return item;
}

void FairScheduler::OnCompleted(QueueSchedule& queue) {
   PriorityInfo& level = *queue.level;
   ++queue.executionCount;
   --_running;
   level.ChangePhase(-1);
   level.SetRunningWeight(queue, queue.runningWeight - queue.itemWeight);
   UpdateBlocked(queue);
   if (queue.serial && !queue.pending.IsEmpty()) {
      level.Insert(queue);
   }
}

void FairScheduler::Admit(WorkItemList& out) {
   // A refusal ends it: every less urgent level has a larger reservation.
   while (_activeLevels != 0) {
      WorkItem* item = TryGet(*_levels[std::countr_zero(_activeLevels)]);
      if (!item) {
         return;
      }
      out.Append(item);
   }
}

}  // namespace Tarvex::System
