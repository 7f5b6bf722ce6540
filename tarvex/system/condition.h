/*
 * A condition variable that queues its waiting threads and takes the mutex again before a wait
 * returns, signalled or not.
 */
#pragma once

#include "tarvex/core/lockable.h"
#include "tarvex/lib/lock/event_wait_queue.h"

namespace Tarvex::System {

class ConditionWin32 : public ObjectImpl, public virtual Condition {
public:
   // A negative time-out sets no limit.
   void Wait(LockableObject* mutex) override TARVEX_REQUIRES(mutex) { TimedWait(mutex, -1); }
   bool TimedWait(LockableObject* mutex, int64_t timeout) override TARVEX_REQUIRES(mutex);
   void Signal() override { _waiting.Signal(); }
   void Broadcast() override { _waiting.Broadcast(); }

private:
   EventWaitQueue _waiting;
};

}  // namespace Tarvex::System
