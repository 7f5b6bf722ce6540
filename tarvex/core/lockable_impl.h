#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "tarvex/core/lockable.h"

namespace Tarvex::System {

// The plain mutex: recursive, and aware of its owner. A value, for members that need no object.
class TARVEX_API TARVEX_CAPABILITY("mutex") MutexValue {
public:
   MutexValue() = default;
   MutexValue(const MutexValue&) = delete;
   MutexValue& operator=(const MutexValue&) = delete;

   void Lock() TARVEX_ACQUIRE();
   void Unlock() TARVEX_RELEASE();
   bool IsLocked() const;

private:
   std::recursive_mutex _mutex;
   std::atomic<const void*> _owner{nullptr};  // identifies the holding thread
   int32_t _depth = 0;
};

class TARVEX_API MutexImpl : public ObjectImpl, public virtual LockableObject {
public:
   void Lock() override TARVEX_ACQUIRE() TARVEX_UNCHECKED_LOCKS { _mutex.Lock(); }
   void Unlock() override TARVEX_RELEASE() TARVEX_UNCHECKED_LOCKS { _mutex.Unlock(); }
   bool IsLocked() const override { return _mutex.IsLocked(); }

private:
   MutexValue _mutex;
};

// The bases that give a class its lock: the object itself, to those who use it and to its fields
// (TARVEX_GUARDED_BY(this)). Each asks the system factory for one when it is made, and forwards to
// it, which is what the check of the locks cannot see.
class TARVEX_API LockableObjectImpl : public ObjectImpl, public virtual LockableObject {
public:
   LockableObjectImpl();

   void Lock() override TARVEX_ACQUIRE() TARVEX_UNCHECKED_LOCKS { _mutex->Lock(); }
   void Unlock() override TARVEX_RELEASE() TARVEX_UNCHECKED_LOCKS { _mutex->Unlock(); }
   bool IsLocked() const override { return _mutex->IsLocked(); }

protected:
   ~LockableObjectImpl() override;

   Ref<LockableObject> _mutex;
};

class TARVEX_API RWLockableObjectImpl : public ObjectImpl, public virtual RWLockableObject {
public:
   RWLockableObjectImpl() : RWLockableObjectImpl(LOCKMODE_DEFAULT) {}
   explicit RWLockableObjectImpl(LockMode mode);

   void ReadLock() override TARVEX_ACQUIRE_SHARED() TARVEX_UNCHECKED_LOCKS { _lock->ReadLock(); }
   void WriteLock() override TARVEX_ACQUIRE() TARVEX_UNCHECKED_LOCKS { _lock->WriteLock(); }
   void Unlock() override TARVEX_RELEASE_ANY() TARVEX_UNCHECKED_LOCKS { _lock->Unlock(); }
   bool UpgradeReadLock() override { return _lock->UpgradeReadLock(); }
   void DowngradeWriteLock() override { _lock->DowngradeWriteLock(); }
   bool IsReadLocked() const override { return _lock->IsReadLocked(); }
   bool IsWriteLocked() const override { return _lock->IsWriteLocked(); }
   bool IsUnlocked() const override { return _lock->IsUnlocked(); }

protected:
   ~RWLockableObjectImpl() override;

   Ref<RWLockableObject> _lock;
};

// Calls OnWriteUnlocked after every write section.
class TARVEX_API RWLockableNotifiedObjectImpl : public RWLockableObjectImpl,
                                                public virtual RWLockableNotifiedObject {
public:
   using RWLockableObjectImpl::RWLockableObjectImpl;

   void Unlock() override TARVEX_RELEASE_ANY();
   void DowngradeWriteLock() override;
   bool HonorsNotificationContract() override { return true; }
};

class TARVEX_API WaitableObjectImpl : public LockableObjectImpl, public virtual WaitableObject {
public:
   WaitableObjectImpl();

   void Wait() override TARVEX_REQUIRES(this) TARVEX_UNCHECKED_LOCKS {
      _condition->Wait(_mutex.Get());
   }
   bool TimedWait(int64_t timeout) override TARVEX_REQUIRES(this) TARVEX_UNCHECKED_LOCKS {
      return _condition->TimedWait(_mutex.Get(), timeout);
   }
   void Signal() override { _condition->Signal(); }
   void Broadcast() override { _condition->Broadcast(); }

protected:
   ~WaitableObjectImpl() override;

   Ref<Condition> _condition;
};

// Holds a lock for a scope.
class TARVEX_SCOPED_CAPABILITY Synchronized {
public:
   struct ValueAt {
      const void* address;
   };

   // Taking a lock does not change what the object says, so const operations may do it.
   explicit Synchronized(const LockableObject* object) TARVEX_ACQUIRE(object)
         : _held(const_cast<LockableObject*>(object)), _stripe(false) {
      static_cast<LockableObject*>(_held)->Lock();
   }
   template <typename T>
   explicit Synchronized(const Ref<T>& object) TARVEX_ACQUIRE(object)
         : Synchronized(object.Get()) {}
   // Makes access to a wide value atomic.
   explicit Synchronized(ValueAt value) : _held(AtomicGuard::Lock(value.address)), _stripe(true) {}
   Synchronized(const Synchronized&) = delete;
   Synchronized& operator=(const Synchronized&) = delete;
   ~Synchronized() TARVEX_RELEASE() {
      if (_stripe) {
         AtomicGuard::Unlock(_held);
      } else {
         static_cast<LockableObject*>(_held)->Unlock();
      }
   }

private:
   void* _held;
   bool _stripe;
};

// Hold a MutexValue or a reader-writer lock for a scope.
class TARVEX_SCOPED_CAPABILITY MutexHolder {
public:
   explicit MutexHolder(MutexValue& mutex) TARVEX_ACQUIRE(mutex) : _mutex(mutex) { _mutex.Lock(); }
   MutexHolder(const MutexHolder&) = delete;
   MutexHolder& operator=(const MutexHolder&) = delete;
   ~MutexHolder() TARVEX_RELEASE() { _mutex.Unlock(); }

private:
   MutexValue& _mutex;
};

class TARVEX_SCOPED_CAPABILITY ReadHolder {
public:
   explicit ReadHolder(const RWLockableObject* object) TARVEX_ACQUIRE_SHARED(object)
         : _object(const_cast<RWLockableObject*>(object)) {
      _object->ReadLock();
   }
   ReadHolder(const ReadHolder&) = delete;
   ReadHolder& operator=(const ReadHolder&) = delete;
   ~ReadHolder() TARVEX_RELEASE() { _object->Unlock(); }

private:
   RWLockableObject* _object;
};

class TARVEX_SCOPED_CAPABILITY WriteHolder {
public:
   explicit WriteHolder(const RWLockableObject* object) TARVEX_ACQUIRE(object)
         : _object(const_cast<RWLockableObject*>(object)) {
      _object->WriteLock();
   }
   WriteHolder(const WriteHolder&) = delete;
   WriteHolder& operator=(const WriteHolder&) = delete;
   ~WriteHolder() TARVEX_RELEASE() { _object->Unlock(); }

private:
   RWLockableObject* _object;
};

// Locks a set of objects without deadlock: all threads take them in the order of their addresses.
// Takes no references. Fill it, lock it, unlock it; then it is empty again.
class TARVEX_API MultiSynchronized {
public:
   MultiSynchronized() { _objects.reserve(10); }
   MultiSynchronized(const MultiSynchronized&) = delete;
   MultiSynchronized& operator=(const MultiSynchronized&) = delete;
   ~MultiSynchronized();

   void AddLockable(LockableObject* object) { _objects.push_back(object); }
   void Lock();
   void Unlock();

private:
   std::vector<LockableObject*> _objects;
   bool _locked = false;
};

class TARVEX_API MultiReadWriteSynchronized {
public:
   MultiReadWriteSynchronized() { _objects.reserve(10); }
   MultiReadWriteSynchronized(const MultiReadWriteSynchronized&) = delete;
   MultiReadWriteSynchronized& operator=(const MultiReadWriteSynchronized&) = delete;
   ~MultiReadWriteSynchronized();

   void AddLockable(RWLockableObject* object) { _objects.push_back(object); }
   void WriteLock();
   void Unlock();

private:
   std::vector<RWLockableObject*> _objects;
   bool _locked = false;
};

}  // namespace Tarvex::System
