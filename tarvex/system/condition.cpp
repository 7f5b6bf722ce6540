#include "tarvex/system/condition.h"

namespace Tarvex::System {

// The check of the locks cannot see that the wait has given the mutex up.
bool ConditionWin32::TimedWait(LockableObject* mutex, int64_t timeout) TARVEX_UNCHECKED_LOCKS {
   // The thread is in the queue before the mutex is free, so that a signal which follows the
   // caller's check finds it.
   struct BothLocks {
      std::mutex& guard;
      LockableObject* mutex;

      void lock() { guard.lock(); }
      void unlock() TARVEX_UNCHECKED_LOCKS {
         guard.unlock();
         mutex->Unlock();
      }
   };
   BothLocks locks{_guard, mutex};
   locks.lock();
   // The system waits in whole milliseconds.
   const bool signalled =
         _waiting.Wait(locks, std::chrono::milliseconds(timeout < 0 ? -1 : timeout / 1000));
   _guard.unlock();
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
