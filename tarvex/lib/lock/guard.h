#pragma once

#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/platform/thread_safety.h"

// Holds a lock of the flat layer for the length of a scope.
template <class Lock, void (*Acquire)(Lock*), void (*Release)(Lock*)>
class TARVEX_SCOPED_CAPABILITY MXUserGuard {
public:
   explicit MXUserGuard(Lock* lock) TARVEX_ACQUIRE(lock) : _lock(lock) { Acquire(lock); }
   ~MXUserGuard() TARVEX_RELEASE() { Release(_lock); }
   MXUserGuard(const MXUserGuard&) = delete;
   MXUserGuard& operator=(const MXUserGuard&) = delete;

private:
   Lock* const _lock;
};

class TARVEX_SCOPED_CAPABILITY MXUserReadGuard {
public:
   explicit MXUserReadGuard(MXUserRWLock* lock) TARVEX_ACQUIRE_SHARED(lock) : _lock(lock) {
      MXUser_AcquireForRead(lock);
   }
   ~MXUserReadGuard() TARVEX_RELEASE() { MXUser_ReleaseRWLock(_lock); }
   MXUserReadGuard(const MXUserReadGuard&) = delete;
   MXUserReadGuard& operator=(const MXUserReadGuard&) = delete;

private:
   MXUserRWLock* const _lock;
};

using MXUserExclGuard = MXUserGuard<MXUserExclLock, MXUser_AcquireExclLock, MXUser_ReleaseExclLock>;
using MXUserRecGuard = MXUserGuard<MXUserRecLock, MXUser_AcquireRecLock, MXUser_ReleaseRecLock>;
using MXUserWriteGuard = MXUserGuard<MXUserRWLock, MXUser_AcquireForWrite, MXUser_ReleaseRWLock>;
