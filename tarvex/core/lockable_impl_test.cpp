/*
 * Tests the lock classes by what they leave behind: a text of lock and unlock events, a count of
 * notifications, and the answers of the lock queries. Second threads come in where ownership
 * matters or where a leftover hold would show.
 */
#include "tarvex/core/lockable_impl.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

// Locks nothing; it logs its letter in lower case on Lock and in upper case on Unlock, so 'b'
// gives "bB".
class Recorder : public ObjectImpl, public virtual LockableObject {
public:
   Recorder(std::string& log, char name) : _log(log), _name(name) {}
   void Lock() override { _log += _name; }
   void Unlock() override { _log += static_cast<char>(_name - 'a' + 'A'); }
   bool IsLocked() const override { return false; }

private:
   std::string& _log;
   char _name;
};

class Notified : public RWLockableNotifiedObjectImpl {
public:
   using RWLockableNotifiedObjectImpl::RWLockableNotifiedObjectImpl;
   int notified = 0;
   bool fail = false;
   bool knowsReaders = true;
   void OnWriteUnlocked() override {
      ++notified;
      EXPECT_FALSE(IsWriteLocked());
      // The write hold has become a read hold by now; the LOCKMODE_FAIR test switches this half of
      // the check off.
      EXPECT_TRUE(!knowsReaders || IsReadLocked());
      if (fail) {
         throw std::runtime_error("notification failed");
      }
   }
};

}  // namespace

TEST(MultiSynchronized, LocksByAddressAndUnlocksInReverse) {
   std::string log;
   std::vector<Ref<Recorder>> objects;
   for (char name : {'a', 'b', 'c'}) {
      objects.push_back(MakeRef<Recorder>(log, name));
   }
   std::vector<LockableObject*> sorted;
   for (auto& object : objects) {
      sorted.push_back(object.Get());
   }
   std::sort(sorted.begin(), sorted.end());
   std::string expected;
   for (auto* object : sorted) {
      object->Lock();
   }
   for (auto object = sorted.rbegin(); object != sorted.rend(); ++object) {
      (*object)->Unlock();
   }
   // Also empties the log for the set. With addresses in the order a, b, c, expected is now
   // "abcCBA".
   expected.swap(log);
   {
      MultiSynchronized set;
      // Added out of order and not unlocked by hand, so the log matches only if Lock sorts and the
      // destructor unlocks.
      set.AddLockable(sorted[1]);
      set.AddLockable(sorted[0]);
      set.AddLockable(sorted[2]);
      set.Lock();
   }
   EXPECT_EQ(log, expected);
   MultiSynchronized set;
   set.AddLockable(sorted[0]);
   set.Lock();
   set.Unlock();
   log.clear();
   set.Lock();
   EXPECT_EQ(log, "");
}

TEST(NotifiedLock, ReleasesItsHoldAlsoWhenTheNotificationThrows) {
   Ref<Notified> object(new Notified);
   object->ReadLock();
   object->Unlock();
   EXPECT_EQ(object->notified, 0);
   object->WriteLock();
   object->Unlock();
   EXPECT_EQ(object->notified, 1);
   object->fail = true;
   object->WriteLock();
   EXPECT_THROW(object->Unlock(), std::runtime_error);
   EXPECT_TRUE(object->IsUnlocked());
   // A hold left by the throwing Unlock would block this thread for good. The count reaches 3
   // because the failed notification was counted before it threw.
   std::thread([&] {
      object->fail = false;
      object->WriteLock();
      object->Unlock();
   }).join();
   EXPECT_EQ(object->notified, 3);
}

TEST(NotifiedLock, GoesOnWritingWhenAReadInsideEnds) {
   Ref<Notified> object(new Notified);
   object->WriteLock();
   object->ReadLock();
   object->Unlock();
   EXPECT_TRUE(object->IsWriteLocked());
   EXPECT_EQ(object->notified, 0);
   object->Unlock();
   EXPECT_TRUE(object->IsUnlocked());
   EXPECT_EQ(object->notified, 1);

   Ref<Notified> plain(new Notified(RWLockableObject::LOCKMODE_FAIR));
   plain->knowsReaders = false;
   plain->WriteLock();
   plain->Unlock();
   EXPECT_FALSE(plain->IsWriteLocked());
   EXPECT_EQ(plain->notified, 1);
}

TEST(MutexValue, KnowsItsOwner) {
   MutexValue mutex;
   mutex.Lock();
   mutex.Lock();
   mutex.Unlock();
   EXPECT_TRUE(mutex.IsLocked());
   std::thread([&] { EXPECT_FALSE(mutex.IsLocked()); }).join();
   mutex.Unlock();
   EXPECT_FALSE(mutex.IsLocked());
}

TEST(WaitableObject, WakesAWaiterAndTimesOutWithoutASignal) {
   Ref<WaitableObjectImpl> object(new WaitableObjectImpl);
   bool ready = false;
   std::thread waiter([&] {
      Synchronized lock(object);
      // If the other thread came first, ready is already true and no wait starts; otherwise Wait
      // gives up the lock so that the other thread can enter.
      while (!ready) {
         object->Wait();
      }
   });
   {
      Synchronized lock(object);
      // The 2000 microseconds pass without a signal, since Signal is called only further down.
      EXPECT_FALSE(object->TimedWait(2000));
      ready = true;
      object->Signal();
   }
   waiter.join();
}
