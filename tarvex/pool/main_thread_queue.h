#pragma once

#include <deque>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/work_queue.h"

namespace Tarvex::System {

// Runs its callbacks one after another on the thread that calls Run. Only Post adds work.
class MainThreadQueue : public WaitableObjectImpl, public virtual WorkQueue {
public:
   explicit MainThreadQueue(WorkQueue* completionQueue) : _completionQueue(completionQueue) {}

   // Until Stop. An exception of a callback leaves it.
   void Run();
   // Callbacks that have not begun do not run.
   void Stop();

   std::string GetName() override { return "mainThreadQueue"; }
   void PostItem(WorkItem*& item) override;
   void Post(const Functor<void>& callback) override;
   void ScheduleAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                      Ref<ScheduledItem>& out) override;
   void GetCompletionQueue(Ref<WorkQueue>& out) override { out = _completionQueue; }
   void CreateItem(WorkItem*& out) override;
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

private:
   const Ref<WorkQueue> _completionQueue;
   std::deque<Functor<void>> _callbacks TARVEX_GUARDED_BY(this);
   bool _stopped TARVEX_GUARDED_BY(this) = false;
};

}  // namespace Tarvex::System
