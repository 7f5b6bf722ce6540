#pragma once

#include <cstdint>

#include "tarvex/core/object.h"
#include "tarvex/platform/thread_safety.h"

namespace Tarvex::System {

// An object with its own lock. The lock is recursive.
class TARVEX_API TARVEX_CAPABILITY("mutex") LockableObject : public virtual Object {
public:
   virtual void Lock() TARVEX_ACQUIRE() = 0;
   virtual void Unlock() TARVEX_RELEASE() = 0;
   // Whether the calling thread holds the lock.
   virtual bool IsLocked() const = 0;
};

// An object with a reader-writer lock. The three queries answer for the calling thread.
class TARVEX_API TARVEX_CAPABILITY("mutex") RWLockableObject : public virtual Object {
public:
   enum LockMode : int32_t {
      LOCKMODE_UNFAIR_TLS = 0,  // readers enter while writers wait; a thread may read twice
      LOCKMODE_FAIR_TLS = 1,    // new readers queue behind waiting writers; a thread may read twice
      LOCKMODE_FAIR = 2,        // as FAIR_TLS, but a thread that reads must not read again
      LOCKMODE_DEFAULT = 3,     // FAIR_TLS
   };

   virtual void ReadLock() TARVEX_ACQUIRE_SHARED() = 0;
   virtual void WriteLock() TARVEX_ACQUIRE() = 0;
   // Ends the calling thread's latest hold, of either kind.
   virtual void Unlock() TARVEX_RELEASE_ANY() = 0;
   // Turns the caller's read hold into a write hold. False, with the read hold kept, when another
   // thread is upgrading already.
   virtual bool UpgradeReadLock() = 0;
   virtual void DowngradeWriteLock() = 0;
   virtual bool IsReadLocked() const = 0;
   virtual bool IsWriteLocked() const = 0;
   virtual bool IsUnlocked() const = 0;
};

// Is told after every write section, while the lock is held for reading.
class TARVEX_API RWLockableNotifiedObject : public virtual RWLockableObject {
public:
   virtual void OnWriteUnlocked() = 0;
   virtual bool HonorsNotificationContract() = 0;
};

// An object with a lock and a condition. The caller holds the lock around the waits.
class TARVEX_API WaitableObject : public virtual LockableObject {
public:
   virtual void Wait() TARVEX_REQUIRES(this) = 0;
   // Microseconds, -1 for no limit. True when signalled, false when the time has passed.
   virtual bool TimedWait(int64_t timeout) TARVEX_REQUIRES(this) = 0;
   virtual void Signal() = 0;
   virtual void Broadcast() = 0;
};

// What threads wait on; wakes them in the order in which they came, and never without a signal.
class TARVEX_API Condition : public virtual Object {
public:
   // Releases one level of `mutex`, which the caller holds, while it waits.
   virtual void Wait(LockableObject* mutex) TARVEX_REQUIRES(mutex) = 0;
   virtual bool TimedWait(LockableObject* mutex, int64_t timeout) TARVEX_REQUIRES(mutex) = 0;
   virtual void Signal() = 0;
   virtual void Broadcast() = 0;
};

}  // namespace Tarvex::System
