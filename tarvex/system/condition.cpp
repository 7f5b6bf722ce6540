#include "tarvex/system/condition.h"

namespace Tarvex::System {

// The check of the locks cannot see that the wait has given the mutex up.
bool ConditionWin32::TimedWait(LockableObject* mutex, int64_t timeout) TARVEX_UNCHECKED_LOCKS {
   // The system waits in whole milliseconds.
   const std::chrono::milliseconds time(timeout < 0 ? -1 : timeout / 1000);
   const bool signalled =
         _waiting.Wait([mutex]() TARVEX_UNCHECKED_LOCKS { mutex->Unlock(); }, time);
   mutex->Lock();
   return signalled;
}

}  // namespace Tarvex::System
