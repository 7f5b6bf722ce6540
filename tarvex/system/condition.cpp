#include "tarvex/system/condition.h"

namespace Tarvex::System {

bool ConditionWin32::TimedWait(LockableObject* mutex, int64_t timeout) {
   // The system waits in whole milliseconds.
   const int64_t limit = timeout < 0 ? -1 : timeout / 1000 * 1000;

   // In the queue before the mutex is free: a signal that follows the caller's check finds it.
   EventWaitQueue::Waiter self;
   {
      std::lock_guard lock(_guard);
      _waiting.Append(&self);
   }
   mutex->Unlock();
   self.event.Wait(limit);
   bool signalled;
   {
      std::lock_guard lock(_guard);
      signalled = _waiting.Finish(&self);
   }
   mutex->Lock();
   return signalled;
}

void ConditionWin32::Signal() {
   std::lock_guard lock(_guard);
   _waiting.Signal();
}

void ConditionWin32::Broadcast() {
   std::lock_guard lock(_guard);
   _waiting.Broadcast();
}

}  // namespace Tarvex::System
