#pragma once

#include "tarvex/core/logger.h"
#include "tarvex/core/work_queue.h"
#include "tarvex/pool/fair_scheduler.h"

namespace Tarvex::System {

class ThreadPoolFair;

// A queue of the fair pool. Its items hold it, and it holds its pool.
class WorkQueueImpl : public ObjectImpl, public virtual WorkQueue {
public:
   // A null completion queue means the queue itself.
   WorkQueueImpl(const WorkQueueSpec& spec, bool serial, WorkQueue* completionQueue,
                 ThreadPoolFair* pool, Service::Logger* logger);

   // Apart from the constructor, which runs under the pool's lock.
   void LogCreated() const;
   ThreadPoolFair* GetPool() const { return _pool.Get(); }
   bool IsForSteps() const { return _schedule.level->GetLevel() == FairScheduler::kSteps; }

   std::string ToString() const override;

   std::string GetName() override { return _name; }
   void PostItem(WorkItem*& item) override;
   void Post(const Functor<void>& callback) override;
   void ScheduleAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                      Ref<ScheduledItem>& out) override;
   void GetCompletionQueue(Ref<WorkQueue>& out) override;
   void CreateItem(WorkItem*& out) override;
   void GetStats(PerfCounter::LwStatsBuilder& builder) override;

protected:
   ~WorkQueueImpl() override;

private:
   const std::string _name;
   const Ref<WorkQueue> _completionQueue;
   const Ref<ThreadPoolFair> _pool;
   const Ref<Service::Logger> _logger;
   QueueSchedule& _schedule;
};

}  // namespace Tarvex::System
