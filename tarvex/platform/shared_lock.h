#pragma once

#include <pthread.h>

#include "tarvex/platform/thread_safety.h"

// A reader-writer lock without owners. A waiting writer goes before new readers, so that a stream
// of readers cannot keep it out; in return no thread may take the lock twice.
namespace Tarvex::Platform {

class TARVEX_CAPABILITY("mutex") SharedLock {
public:
   SharedLock() = default;
   ~SharedLock() { pthread_rwlock_destroy(&_lock); }
   SharedLock(const SharedLock&) = delete;
   SharedLock& operator=(const SharedLock&) = delete;

   void AcquireShared() TARVEX_ACQUIRE_SHARED() { pthread_rwlock_rdlock(&_lock); }
   void AcquireExclusive() TARVEX_ACQUIRE() { pthread_rwlock_wrlock(&_lock); }
   bool TryAcquireShared() TARVEX_TRY_ACQUIRE_SHARED(true) {
      return pthread_rwlock_tryrdlock(&_lock) == 0;
   }
   bool TryAcquireExclusive() TARVEX_TRY_ACQUIRE(true) {
      return pthread_rwlock_trywrlock(&_lock) == 0;
   }
   void Release() TARVEX_RELEASE_ANY() { pthread_rwlock_unlock(&_lock); }

private:
   pthread_rwlock_t _lock = PTHREAD_RWLOCK_WRITER_NONRECURSIVE_INITIALIZER_NP;
};

}  // namespace Tarvex::Platform
