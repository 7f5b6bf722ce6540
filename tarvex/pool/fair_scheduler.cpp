/*
 * Decides which waiting items may run, by the urgency of their level and then by how little weight
 * their queue has running. Events change a queue's weight, and Settle then puts the queue in its
 * place among the ready ones of its level. Two bit masks tell which levels have ready queues and
 * which have running items. OnCompleted and OnWaitBegun only make room: it takes a call of Admit
 * to fill it. Nothing here takes a lock, so the caller has to keep calls apart.
 */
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

// Moves the queue's own node into the set, which allocates nothing. Among equal weights it goes
// last, so such queues take turns.
void PriorityInfo::Insert(QueueSchedule& queue) {
   queue.position = _readyQueues.insert(std::move(queue.readyNode));
   queue.isReady = true;
   _scheduler._activeLevels |= GetBit();
}

void PriorityInfo::Remove(QueueSchedule& queue) {
   queue.readyNode = _readyQueues.extract(queue.position);
   queue.isReady = false;
   if (_readyQueues.empty()) {
      _scheduler._activeLevels &= ~GetBit();
   }
}

void PriorityInfo::Reposition(QueueSchedule& queue) {
   // A queue whose new weight still fits between its neighbours' keeps its place.
   const auto next = std::next(queue.position);
   // Between weights 1 and 6, a queue that goes from 4 to 5 stays and one that goes to 7 moves. It
   // is taken out by position, since a search by weight would rely on an order that the change has
   // just broken.
   const bool fits = (queue.position == _readyQueues.begin() ||
                      !WeighsLess(&queue, *std::prev(queue.position))) &&
                     (next == _readyQueues.end() || !WeighsLess(*next, &queue));
   if (!fits) {
      queue.position = _readyQueues.insert(_readyQueues.extract(queue.position));
   }
}

// Counts running items in rounds without a division. With a ratio of 8, the step up from phase 7
// adds one to _extra and goes on at 0; the step down from 0 takes it back and goes on at 7.
void PriorityInfo::ChangePhase(int32_t change) {
   const int32_t period = _scheduler._reservationRatio - 1;
   _phase += change;
   if (_phase > period || _phase < 0) {
      _extra += change;
      _phase = _phase < 0 ? period : 0;
      if (!IsForSteps()) {
         // Less urgent levels have this level's _extra in their _above and must compute it anew;
         // its own _above stays right.
         _scheduler._validThrough = std::min(_scheduler._validThrough, _level);
      }
   }
}

FairScheduler::FairScheduler(int32_t reservationRatio)
      : _reservationRatio(reservationRatio),
        _steps(std::make_unique<PriorityInfo>(*this, kSteps, nullptr, nullptr)) {}

FairScheduler::~FairScheduler() = default;

QueueSchedule& FairScheduler::AddQueue(int32_t priority, bool serial, int32_t itemWeight) {
   if (_unusedQueues.empty()) {
      QueueSchedule& made = _queues.emplace_back();
      // A set makes nodes only by inserting, so one is made in a passing set and taken out. The
      // queue keeps it for good, also when it is reused.
      QueueSchedule::ReadySet nodes(WeighsLess);
      nodes.insert(&made);
      made.readyNode = nodes.extract(nodes.begin());
      _unusedQueues.push_back(&made);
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
   if (priority == kSteps) {
      return _steps.get();
   }
   auto& level = _levels[priority];
   if (!level) {
      // Links the level between its nearest neighbours: with 1 and 5 there, 3 gets 1 as previous
      // and 5 as next. From 3 on, reserves are then out of date.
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
   // Say levels 0, 2 and 5 exist, the ratio is 8 and level 2 runs 16 items, so its _extra is 2.
   // Level 0 reserves nothing, level 2 has 1 + 2 = 3, and level 5, with nothing running, has 3 + 1
   // = 4. The recursion stops at the first level that is still valid.
   if (!level._previous) {
      return 0;
   }
   if (_validThrough < level._level) {
      level._above = GetReserve(*level._previous) + 1;
      _validThrough = level._level;
   }
   return level._above + level._extra;
}

// The first of the levels whose bits are given.
PriorityInfo& FairScheduler::GetFirst(uint32_t levels) const {
   // At least one bit must be set. Bit 0 is for the steps, so bit 3 leads to _levels[2].
   const int32_t bit = std::countr_zero(levels);
   return bit == 0 ? *_steps : *_levels[bit - 1];
}

bool FairScheduler::HasRoom(PriorityInfo& level, int32_t running) {
   // With 10 threads and a reserve of 4, a level gets on while fewer than 6 items run. _maxReserve
   // caps what is held back.
   return running < _maxThreads - std::min(GetReserve(level), _maxReserve);
}

bool FairScheduler::MayAdmit(PriorityInfo& level) {
   if (HasRoom(level, _running)) {
      return true;
   }
   // Even without room, a level may start one item when nothing as urgent runs, so less urgent
   // items cannot shut it out. _running may thus pass _maxThreads. Steps are compared with steps
   // only.
   const uint32_t asUrgent = level.GetBitsThrough() & ~_steps->GetBit();
   return (_runningLevels & (level.IsForSteps() ? _steps->GetBit() : asUrgent)) == 0;
}

bool FairScheduler::AdmitFirst(QueueSchedule& queue, ReadyItems& out) {
   WorkItem* item = queue.waiting.TakeFirst();
   if (!item) {
      return false;
   }
   out.Append(item, queue.level->IsForSteps());
   ChangeRunning(*queue.level, 1);
   queue.level->_hasAdmitted = true;
   // The -1 that OnPosted sets is a mark and no weight, so it must not enter the sum: with an item
   // weight of 3 the result is 3, not 2.
   queue.runningWeight = std::max(queue.runningWeight, 0) + queue.itemWeight;
   return true;
}

void FairScheduler::Settle(QueueSchedule& queue) {
   // The completion of a serial queue's running item leads here again, so the queue stays watched.
   const bool isReady = !(queue.serial && queue.runningWeight > 0) && queue.waiting.Watch();
   PriorityInfo& level = *queue.level;
   if (isReady && queue.isReady) {
      level.Reposition(queue);
   } else if (isReady) {
      level.Insert(queue);
   } else if (queue.isReady) {
      level.Remove(queue);
   }
}

void FairScheduler::OnPosted(QueueSchedule& queue, ReadyItems& out) {
   PriorityInfo& level = *queue.level;
   // An item that nobody is ahead of is admitted at once, without a detour through the ready set.
   // If its own queue is ready already, the level's bit is set and earlier items keep their turn.
   const bool othersFirst =
         (_activeLevels & level.GetBitsThrough()) != 0 || (queue.serial && queue.runningWeight > 0);
   if (!othersFirst && MayAdmit(level)) {
      AdmitFirst(queue, out);
   }
   if (queue.runningWeight < 1) {
      queue.runningWeight = -1;  // goes before every queue that has had items running
   }
   Settle(queue);
}

void FairScheduler::OnCompleted(QueueSchedule& queue) {
   ++queue.executionCount;
   ChangeRunning(*queue.level, -1);
   queue.runningWeight -= queue.itemWeight;
   // A serial queue may become ready by this, and a ready one may have to move. Any other has no
   // place to correct.
   if (queue.serial || queue.isReady) {
      Settle(queue);
   }
}

// Its weight stays with the queue: a serial one has no other item running meanwhile.
void FairScheduler::OnWaitBegun(QueueSchedule& queue) {
   ++_replaced;
   ChangeRunning(*queue.level, -1);
}

// Takes the place back without asking for room, so _running may pass _maxThreads until enough
// items have completed.
void FairScheduler::OnWaitEnded(QueueSchedule& queue) {
   --_replaced;
   ChangeRunning(*queue.level, 1);
}

void FairScheduler::ChangeRunning(PriorityInfo& level, int32_t change) {
   _running += change;
   // Has to come first, since HasRunning is to judge the new count.
   level.ChangePhase(change);
   _runningLevels =
         level.HasRunning() ? _runningLevels | level.GetBit() : _runningLevels & ~level.GetBit();
}

void FairScheduler::Admit(ReadyItems& out) {
   uint32_t refused = 0;
   while (const uint32_t levels = _activeLevels & ~refused) {
      PriorityInfo& level = GetFirst(levels);
      if (!MayAdmit(level)) {
         if (level.IsForSteps()) {
            // Steps have no reserve, so they are refused only when all threads are taken and a
            // step runs. Another level may still be allowed its first item, so the search goes on
            // without them.
            refused = level.GetBit();
            continue;
         }
         return;  // every less urgent level has a larger reservation, and as urgent items that run
      }
      QueueSchedule& queue = **level._readyQueues.begin();
      if (AdmitFirst(queue, out) && queue.waiting.IsEmpty()) {
         queue.emptyMark = static_cast<uint32_t>(queue.executionCount);
      }
      Settle(queue);
   }
}

// Each call ends an interval: it clears the levels' marks of admission and returns for how many
// calls in a row a level has had ready work and room but got nothing admitted. The room is judged
// as if `keeping` fewer items ran. One admission sets a level's count back to 0.
int32_t FairScheduler::CountStandstill(int32_t keeping) {
   int32_t longest = 0;
   bool isLoaded = false;  // more urgent work has got on, and more of it waits: that goes first
   for (const auto& level : _levels) {
      if (!level) {
         continue;
      }
      const bool hasAdmitted = std::exchange(level->_hasAdmitted, false);
      const bool isActive = (_activeLevels & level->GetBit()) != 0;
      const bool isHeldUp =
            isActive && !hasAdmitted && !isLoaded && HasRoom(*level, _running - keeping);
      isLoaded = isLoaded || (isActive && hasAdmitted);
      level->_standstill = isHeldUp ? level->_standstill + 1 : 0;
      longest = std::max(longest, level->_standstill);
   }
   return longest;
}

}  // namespace Tarvex::System
