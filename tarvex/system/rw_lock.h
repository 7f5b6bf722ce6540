#pragma once

#include "tarvex/core/lockable.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/system/core_rw_lock.h"
#include "tarvex/system/rw_lock_holds.h"

namespace Tarvex::System {

// The fairness of a lock, and nothing that knows the readers: a thread that reads must not read
// again, and cannot be told whether it reads unless it writes.
template <bool kFair>
class PlainRWLock {
public:
   void ReadLock() { _core.ReadLock(); }
   void WriteLock() { _core.WriteLock(); }
   void Unlock() { _core.IsWriter() ? _core.WriteUnlock() : _core.ReadUnlock(); }
   bool UpgradeReadLock() { return _core.Upgrade(); }
   void DowngradeWriteLock() { _core.Downgrade(); }
   bool IsReadLocked() const {
      if (!_core.IsWriter()) {
         NOT_IMPLEMENTED();
      }
      return false;
   }
   bool IsWriteLocked() const { return _core.IsWriter(); }
   [[noreturn]] bool IsUnlocked() const { NOT_IMPLEMENTED(); }

protected:
   CoreRWLock _core{kFair};
};

using FairRWLockImpl = PlainRWLock<true>;
using UnfairRWLockImpl = PlainRWLock<false>;

// Counts each thread's read holds in the thread itself, so that a thread which reads may read again
// without waiting. The writer may read as well; that costs it nothing.
template <typename Impl>
class RWLockWithTls : public Impl {
public:
   void ReadLock() {
      RWLockHolds& holds = RWLockHolds::OfThisThread();
      if (RWLockHolds::Entry* entry = holds.Find(this)) {
         ++entry->count;
         return;
      }
      RWLockHolds::Entry* entry = holds.Add(this);
      if (!this->_core.IsWriter()) [[likely]] {
         entry->slot = this->_core.ReadLock(&holds.Slots());
      }
   }

   void Unlock() {
      RWLockHolds& holds = RWLockHolds::OfThisThread();
      RWLockHolds::Entry* entry = holds.Find(this);
      if (!entry) {
         // A hold that this thread does not have would end another's.
         VERIFY(this->_core.IsWriter());
         this->_core.WriteUnlock();
      } else if (--entry->count == 0) {
         ReaderSlots::Slot* slot = entry->slot;
         holds.Remove(entry);
         if (slot || !this->_core.IsWriter()) [[likely]] {
            this->_core.ReadUnlock(slot);
         }
      }
   }

   // All read holds of the thread become the one write hold.
   bool UpgradeReadLock() {
      RWLockHolds& holds = RWLockHolds::OfThisThread();
      RWLockHolds::Entry* entry = holds.Find(this);
      VERIFY(entry);
      if (!this->_core.Upgrade(entry->slot)) {
         return false;
      }
      holds.Remove(entry);
      return true;
   }

   // Reads that the writer has taken meanwhile stay, and each ends with its own Unlock.
   void DowngradeWriteLock() {
      RWLockHolds& holds = RWLockHolds::OfThisThread();
      if (RWLockHolds::Entry* entry = holds.Find(this)) {
         ++entry->count;
      } else {
         holds.Add(this);
      }
      this->_core.Downgrade();
   }

   bool IsReadLocked() const { return RWLockHolds::OfThisThread().Find(this) != nullptr; }
   bool IsUnlocked() const { return !IsReadLocked() && !this->_core.IsWriter(); }
};

// Makes a lock implementation an object.
template <typename Impl>
class RWLockObjImpl : public ObjectImpl, public virtual RWLockableObject {
public:
   void ReadLock() override { _impl.ReadLock(); }
   void WriteLock() override { _impl.WriteLock(); }
   void Unlock() override { _impl.Unlock(); }
   bool UpgradeReadLock() override { return _impl.UpgradeReadLock(); }
   void DowngradeWriteLock() override { _impl.DowngradeWriteLock(); }
   bool IsReadLocked() const override { return _impl.IsReadLocked(); }
   bool IsWriteLocked() const override { return _impl.IsWriteLocked(); }
   bool IsUnlocked() const override { return _impl.IsUnlocked(); }

private:
   Impl _impl;
};

}  // namespace Tarvex::System
