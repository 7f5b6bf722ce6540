/*
 * Turns callbacks into work items and hands them to the pool, at once or through a timer. When
 * they run is decided by the schedule, which the constructor adds to the pool's scheduler and the
 * destructor takes out. Both do so under the dispatcher's lock, as does the reading of the
 * counters, while log lines and statistics are written after it is released.
 */
#include "tarvex/pool/work_queue_impl.h"

#include <algorithm>

#include "tarvex/core/check_callback.h"
#include "tarvex/pool/scheduled_timer.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

WorkQueueImpl::WorkQueueImpl(const WorkQueueSpec& spec, bool serial, WorkQueue* completionQueue,
                             ThreadPoolFair* pool, Logger* logger)
      : _name(spec.name),
        _completionQueue(completionQueue),
        _pool(pool),
        _logger(logger->CreateLogger(ASPrint("WorkQueue.%1", spec.name))),
        _schedule(pool->GetDispatcher().RunLocked([&](FairScheduler& scheduler) -> QueueSchedule& {
           // The last member to be set, so a throw while the logger is made leaves no queue behind
           // in the scheduler.
           return scheduler.AddQueue(spec.priority, serial, spec.itemWeight);
        })) {}

void WorkQueueImpl::LogCreated() const {
   LogTo(_logger.Get(), Logger::kInfo, "Created: %1", ToString());
}

WorkQueueImpl::~WorkQueueImpl() {
   _pool->GetDispatcher().RunLocked(
         [this](FairScheduler& scheduler) { scheduler.RemoveQueue(_schedule); });
   LogTo(_logger.Get(), Logger::kInfo, "Destructed");
}

std::string WorkQueueImpl::ToString() const {
   return ASPrint("WorkQueue.%1, type = %2, priority = %3 , itemWeight = %4", _name,
                  _schedule.serial ? "serial" : "fair", _schedule.level->GetLevel(),
                  _schedule.itemWeight);
}

void WorkQueueImpl::PostItem(WorkItem*& item) {
   // Empties the caller's pointer first, since the item may have run and been freed before Enqueue
   // returns.
   _pool->Enqueue(std::exchange(item, nullptr));
}

void WorkQueueImpl::Post(const Functor<void>& callback) {
   CheckCallback(callback);
   ThreadPoolFair* const pool = _pool.Get();  // the queue may be gone as soon as the item is posted
   UniqueFunction<void()> copy(callback);     // may fail, so first
   WorkItem* const item = NewWorkItem(this, &_schedule);
   item->callback = std::move(copy);
   pool->Enqueue(item);
}

void WorkQueueImpl::CreateItem(WorkItem*& out) {
   out = NewWorkItem(this, &_schedule);
}

void WorkQueueImpl::ScheduleAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                                  Ref<ScheduledItem>& out) {
   CheckCallback(callback);
   if (delay < 0) {
      throw InvalidArgumentException();
   }
   // Made only after both checks, as nothing here would free it if one of them threw.
   WorkItem* item = nullptr;
   CreateItem(item);
   ScheduledTimer::Start(_pool->GetTimers(), item, callback, delay, out);
}

void WorkQueueImpl::GetCompletionQueue(Ref<WorkQueue>& out) {
   // The member stays null in this case, since a reference to itself would keep the queue alive
   // forever.
   out = _completionQueue ? _completionQueue : Ref<WorkQueue>(this);
}

void WorkQueueImpl::GetStats(PerfCounter::LwStatsBuilder& builder) {
   struct Values {
      int64_t size, concurrency, recent, total;
   };
   // The unsigned 32-bit difference stays right when the count wraps: a mark of 4294967290 and a
   // count of 4 give 10 recent items.
   const Values values = _pool->GetDispatcher().RunLocked([this](FairScheduler&) -> Values {
      const auto executed = static_cast<uint32_t>(_schedule.executionCount);
      return {_schedule.waiting.GetSize(), std::max(_schedule.runningWeight, 0),
              static_cast<uint32_t>(executed - _schedule.emptyMark), executed};
   });
   builder.Push("ThreadPool/Tarvex/WorkQueue/" + _name);
   builder.Insert("QueueSize", values.size);
   builder.Insert("CurrentConcurrency", values.concurrency);
   builder.Insert("ExecutionCount", values.recent);
   builder.Insert("TotalExecutionCount", values.total);
   builder.Pop();
}

}  // namespace Tarvex::System
