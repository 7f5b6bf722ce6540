#pragma once

#include "tarvex/lib/lock/mx_user.h"

// Holds a lock of the flat layer for the length of a scope.
template <class Lock, void (*Acquire)(Lock*), void (*Release)(Lock*)>
class MXUserGuard {
public:
   explicit MXUserGuard(Lock* lock) : _lock(lock) { Acquire(lock); }
   ~MXUserGuard() { Release(_lock); }
   MXUserGuard(const MXUserGuard&) = delete;
   MXUserGuard& operator=(const MXUserGuard&) = delete;

private:
   Lock* const _lock;
};

using MXUserExclGuard = MXUserGuard<MXUserExclLock, MXUser_AcquireExclLock, MXUser_ReleaseExclLock>;
using MXUserRecGuard = MXUserGuard<MXUserRecLock, MXUser_AcquireRecLock, MXUser_ReleaseRecLock>;
using MXUserReadGuard = MXUserGuard<MXUserRWLock, MXUser_AcquireForRead, MXUser_ReleaseRWLock>;
using MXUserWriteGuard = MXUserGuard<MXUserRWLock, MXUser_AcquireForWrite, MXUser_ReleaseRWLock>;
