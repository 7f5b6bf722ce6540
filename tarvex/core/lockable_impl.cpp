/*
 * Implements a mutex that knows its holder, base classes that forward to a lock from the system
 * factory, and sets that are locked together. The constructors fetch the lock or condition that
 * the header's inline methods call later. Write sections of the notified lock end by way of a read
 * hold, under which OnWriteUnlocked runs. The sets sort their objects by address, lock them
 * forwards and unlock them backwards.
 */
#include "tarvex/core/lockable_impl.h"

#include <algorithm>
#include <functional>

#include "tarvex/core/system_factory.h"

namespace Tarvex::System {

namespace {

// An address that no two living threads share.
const void* ThisThreadMark() {
   static thread_local char mark;
   return &mark;
}

}  // namespace

void MutexValue::Lock() {
   _mutex.lock();
   // Depth and owner change only while the mutex is held, so the depth needs no atomic.
   ++_depth;
   _owner.store(ThisThreadMark(), std::memory_order_relaxed);
}

void MutexValue::Unlock() {
   if (--_depth == 0) {
      // Cleared before the mutex is released; afterwards it could wipe the mark of the next
      // holder.
      _owner.store(nullptr, std::memory_order_relaxed);
   }
   _mutex.unlock();
}

bool MutexValue::IsLocked() const {
   // Relaxed order is enough, because a thread's mark is stored by that thread alone.
   return _owner.load(std::memory_order_relaxed) == ThisThreadMark();
}

LockableObjectImpl::LockableObjectImpl() {
   GetSystemFactorySafe()->CreateSimpleMutex(_mutex);
}

LockableObjectImpl::~LockableObjectImpl() = default;

RWLockableObjectImpl::RWLockableObjectImpl(LockMode mode) {
   GetSystemFactorySafe()->CreateRWLock(mode, _lock);
}

RWLockableObjectImpl::~RWLockableObjectImpl() = default;

void RWLockableNotifiedObjectImpl::Unlock() {
   // The hold ends on every way out, also when the notification throws.
   struct Release {
      RWLockableObject* lock;
      ~Release() { lock->Unlock(); }
   };
   const Release release{_lock.Get()};
   // A read hold that the writer has taken as well ends first, and the write section goes on.
   if (_lock->IsWriteLocked() && !_lock->IsReadLocked()) {
      _lock->DowngradeWriteLock();
      OnWriteUnlocked();
   }
}

void RWLockableNotifiedObjectImpl::DowngradeWriteLock() {
   _lock->DowngradeWriteLock();
   OnWriteUnlocked();
}

WaitableObjectImpl::WaitableObjectImpl() {
   GetSystemFactorySafe()->CreateCondition(_condition);
}

WaitableObjectImpl::~WaitableObjectImpl() {
   _condition.Reset();
}

namespace {

// The check of the locks does not know sets of them.
template <typename T>
void LockInOrder(std::vector<T*>& objects, void (T::*lock)()) TARVEX_UNCHECKED_LOCKS {
   std::sort(objects.begin(), objects.end(), std::less<T*>());
   for (size_t i = 0; i < objects.size(); ++i) {
      try {
         (objects[i]->*lock)();
      } catch (...) {
         // If the third lock throws, i is 2, and objects 1 and 0 are unlocked. The caller's
         // _locked stays false, so its destructor unlocks nothing more.
         while (i > 0) {
            objects[--i]->Unlock();
         }
         throw;
      }
   }
}

template <typename T>
void UnlockInReverse(std::vector<T*>& objects) TARVEX_UNCHECKED_LOCKS {
   for (auto object = objects.rbegin(); object != objects.rend(); ++object) {
      (*object)->Unlock();
   }
   objects.clear();
}

}  // namespace

MultiSynchronized::~MultiSynchronized() {
   if (_locked) {
      Unlock();
   }
}

void MultiSynchronized::Lock() {
   LockInOrder(_objects, &LockableObject::Lock);
   _locked = true;
}

void MultiSynchronized::Unlock() {
   // Cleared first, so that the destructor does not unlock again when an Unlock throws.
   _locked = false;
   UnlockInReverse(_objects);
}

MultiReadWriteSynchronized::~MultiReadWriteSynchronized() {
   if (_locked) {
      Unlock();
   }
}

void MultiReadWriteSynchronized::WriteLock() {
   LockInOrder(_objects, &RWLockableObject::WriteLock);
   _locked = true;
}

void MultiReadWriteSynchronized::Unlock() {
   _locked = false;
   UnlockInReverse(_objects);
}

}  // namespace Tarvex::System
