#pragma once

#include <pthread.h>

// A reader-writer lock without owners. A waiting writer goes before new readers, so that a stream
// of readers cannot keep it out; in return no thread may take the lock twice.
namespace Tarvex::Platform {

class SharedLock {
public:
   SharedLock() = default;
   ~SharedLock() { pthread_rwlock_destroy(&_lock); }
   SharedLock(const SharedLock&) = delete;
   SharedLock& operator=(const SharedLock&) = delete;

   void AcquireShared() { pthread_rwlock_rdlock(&_lock); }
   void AcquireExclusive() { pthread_rwlock_wrlock(&_lock); }
   bool TryAcquireShared() { return pthread_rwlock_tryrdlock(&_lock) == 0; }
   bool TryAcquireExclusive() { return pthread_rwlock_trywrlock(&_lock) == 0; }
   void Release() { pthread_rwlock_unlock(&_lock); }

private:
   pthread_rwlock_t _lock = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
};

}  // namespace Tarvex::Platform
