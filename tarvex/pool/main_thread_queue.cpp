/*
 * Hands callbacks from any thread to the one in Run, through a list under the object's lock. They
 * are called without the lock, so a callback may itself call Post or Stop.
 */
#include "tarvex/pool/main_thread_queue.h"

#include "tarvex/core/check_callback.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/system/impersonation_end.h"

namespace Tarvex::System {

void MainThreadQueue::Run() {
   while (true) {
      // Made anew in each pass, so what a callback holds is released before the next wait, and
      // outside the lock.
      Functor<void> callback;
      {
         const Synchronized lock(this);
         while (!_stopped && _callbacks.empty()) {
            Wait();
         }
         // Comes before the list is looked at, so callbacks left there are not begun.
         if (_stopped) {
            return;
         }
         callback = std::move(_callbacks.front());
         _callbacks.pop_front();
      }
      const ImpersonationEnd impersonation;
      callback();
   }
}

void MainThreadQueue::Stop() {
   const Synchronized lock(this);
   _stopped = true;
   Broadcast();
}

void MainThreadQueue::Post(const Functor<void>& callback) {
   CheckCallback(callback);
   Functor<void> copy = callback;  // copies what the callback holds, so not under the lock
   const Synchronized lock(this);
   _callbacks.push_back(std::move(copy));
   Signal();
}

void MainThreadQueue::PostItem(WorkItem*&) {
   NOT_IMPLEMENTED();
}

void MainThreadQueue::ScheduleAfter(const Functor<void, ScheduledItem*>&, int64_t,
                                    Ref<ScheduledItem>&) {
   NOT_IMPLEMENTED();
}

void MainThreadQueue::CreateItem(WorkItem*&) {
   NOT_IMPLEMENTED();
}

}  // namespace Tarvex::System
