#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "tarvex/pool/waiting_items.h"

namespace Tarvex::System {

class PriorityInfo;

// Items that have one holder, in order. Needs no memory of its own, so that nothing fails while a
// lock is held.
class WorkItemList {
public:
   bool IsEmpty() const { return !_first; }
   int32_t GetSize() const { return _size; }
   void Append(WorkItem* item) {
      item->next.store(nullptr, std::memory_order_relaxed);
      if (_first) {
         _last->next.store(item, std::memory_order_relaxed);
      } else {
         _first = item;
      }
      _last = item;
      ++_size;
   }
   // Null when the list is empty.
   WorkItem* TakeFirst() {
      WorkItem* const item = _first;
      if (item) {
         _first = item->next.load(std::memory_order_relaxed);
         --_size;
      }
      return item;
   }

private:
   WorkItem* _first = nullptr;
   WorkItem* _last = nullptr;  // when there is one
   int32_t _size = 0;
};

// Admitted items that no worker has taken yet.
class ReadyItems {
public:
   bool IsEmpty() const { return _steps.IsEmpty() && _others.IsEmpty(); }
   int32_t GetSize() const { return _steps.GetSize() + _others.GetSize(); }
   bool HasSteps() const { return !_steps.IsEmpty(); }
   void Append(WorkItem* item, bool isStep) { (isStep ? _steps : _others).Append(item); }
   // Null when there is none. Steps go first.
   WorkItem* TakeStep() { return _steps.TakeFirst(); }
   WorkItem* TakeFirst() { return (_steps.IsEmpty() ? _others : _steps).TakeFirst(); }

private:
   WorkItemList _steps;
   WorkItemList _others;
};

// What the scheduler knows of one work queue. Changes under the scheduler's lock only, but for what
// posting threads do with `waiting`. Its memory serves one queue after another and is never freed,
// since a thread that has posted a queue's last item may still be at it when the queue has gone.
struct QueueSchedule {
   using ReadySet =
         std::multiset<QueueSchedule*, bool (*)(const QueueSchedule*, const QueueSchedule*)>;

   PriorityInfo* level = nullptr;
   bool serial = false;
   int32_t itemWeight = 1;
   // Of the items admitted and not completed; -1: the queue became ready with none.
   int32_t runningWeight = 0;
   uint32_t emptyMark = 0;  // the execution count when the waiting items last ran out
   uint64_t executionCount = 0;

   bool isReady = false;
   ReadySet::iterator position;  // while the queue is ready
   // Held while it is not, so that becoming ready needs no memory.
   ReadySet::node_type readyNode{};

   QueueSchedule* nextNoticed = nullptr;  // see WorkDispatcher
   WaitingItems waiting;
};

// Decides which posted items may run, and when. Pure logic without threads, locks or log lines: its
// user calls it under one lock, which a thread may need while it writes the log. The rules:
// - a more urgent level (0 to 25) is always served before a less urgent one;
// - within a level, the ready queue with the least running weight goes first, and of queues with
//   equal weight the one that has been ready longest;
// - an item may run while the running ones and the threads reserved for more urgent levels stay
//   below the maximum. Reservations leave two threads, or one where there are fewer than four;
// - an item may always run while nothing as urgent runs. So whatever less urgent work does, more
//   urgent work goes on;
// - the library's own steps go before all levels, which don't know them: nothing is reserved for
//   them, and they are nothing as urgent;
// - an item that waits in a call of the library is not running, and runs again without asking;
// - a serial queue has at most one item admitted.
class FairScheduler {
public:
   static constexpr int32_t kLevels = 26;
   static constexpr int32_t kLongTasks = 16;  // the level of tasks that may take their time
   static constexpr int32_t kSteps = -1;      // the library's own steps

   explicit FairScheduler(int32_t reservationRatio);
   ~FairScheduler();

   // The first queue of a priority makes its level, which stays. Or for kSteps.
   QueueSchedule& AddQueue(int32_t priority, bool serial, int32_t itemWeight);
   // All its items must have been completed.
   void RemoveQueue(QueueSchedule& queue) { _unusedQueues.push_back(&queue); }
   int32_t GetLevelCount() const { return _levelCount; }
   void SetMaxThreads(int32_t maxThreads) {
      _maxThreads = maxThreads;
      _maxReserve = std::max(maxThreads - (maxThreads < 4 ? 1 : 2), 0);
   }

   // Items have been posted to a queue that was not watched. The first joins `out` if it may run at
   // once. Harmless when there are none.
   void OnPosted(QueueSchedule& queue, ReadyItems& out);
   // An admitted item of the queue has run.
   void OnCompleted(QueueSchedule& queue);
   // An admitted item of the queue waits for what others do, or has done so.
   void OnWaitBegun(QueueSchedule& queue);
   void OnWaitEnded(QueueSchedule& queue);
   // Appends the waiting items that may run now.
   void Admit(ReadyItems& out);
   // Whether items are left that may not run now, though their queues would let them.
   bool HasRefused() const { return _activeLevels != 0; }
   // Those whose places have been given away.
   int32_t GetReplaced() const { return _replaced; }
   // For whoever asks again and again while `keeping` items wait that keep their places. Answers
   // for how many questions in a row, with this one, a level has had none of its items admitted,
   // though one would have been without those that wait.
   int32_t CountStandstill(int32_t keeping);

private:
   friend class PriorityInfo;

   PriorityInfo* GetLevel(int32_t priority);
   PriorityInfo& GetFirst(uint32_t levels) const;
   bool HasRoom(PriorityInfo& level, int32_t running);
   bool MayAdmit(PriorityInfo& level);
   // False when the queue has no item to take.
   bool AdmitFirst(QueueSchedule& queue, ReadyItems& out);
   // Makes the queue ready or not, after its items or its running weight have changed.
   void Settle(QueueSchedule& queue);
   int32_t GetReserve(PriorityInfo& level);
   void ChangeRunning(PriorityInfo& level, int32_t change);

   const int32_t _reservationRatio;
   std::deque<QueueSchedule> _queues;
   std::vector<QueueSchedule*> _unusedQueues;
   const std::unique_ptr<PriorityInfo> _steps;
   std::array<std::unique_ptr<PriorityInfo>, kLevels> _levels;
   int32_t _firstLevel = kLevels;  // the most urgent one that exists
   int32_t _levelCount = 0;
   // A bit for each level.
   uint32_t _activeLevels = 0;   // those with a ready queue
   uint32_t _runningLevels = 0;  // those with an item that runs
   int32_t _validThrough = 0;    // the reservations cached in the levels up to this one are valid
   int32_t _running = 0;         // items admitted and not completed, without those that wait
   int32_t _replaced = 0;
   int32_t _maxThreads = 0;
   int32_t _maxReserve = 0;
};

// One priority level.
class PriorityInfo {
public:
   PriorityInfo(FairScheduler& scheduler, int32_t level, PriorityInfo* previous,
                PriorityInfo* next);

   int32_t GetLevel() const { return _level; }

private:
   friend class FairScheduler;

   void Insert(QueueSchedule& queue);
   void Remove(QueueSchedule& queue);
   // After the running weight of a ready queue has changed.
   void Reposition(QueueSchedule& queue);
   void ChangePhase(int32_t change);
   bool IsForSteps() const { return _level == FairScheduler::kSteps; }
   bool HasRunning() const { return _phase != 0 || _extra != 0; }
   uint32_t GetBit() const { return 1u << (_level + 1); }
   // Those of this level and of all that go before it.
   uint32_t GetBitsThrough() const { return 2 * GetBit() - 1; }

   FairScheduler& _scheduler;
   const int32_t _level;
   // The items running at this level are ratio * _extra + _phase.
   int32_t _phase = 0;
   int32_t _extra = 0;
   int32_t _above = 0;         // cached: threads reserved for the more urgent levels
   bool _hasAdmitted = false;  // since CountStandstill came last
   int32_t _standstill = 0;
   PriorityInfo* _previous;  // the next more urgent level that exists
   PriorityInfo* _next;
   QueueSchedule::ReadySet _readyQueues;
};

}  // namespace Tarvex::System
