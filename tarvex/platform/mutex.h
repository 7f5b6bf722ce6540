#pragma once

#include <condition_variable>
#include <mutex>

#include "tarvex/platform/deadline.h"
#include "tarvex/platform/thread_safety.h"

// The mutex for a class's own fields. The fields name it, and so do private functions that need it;
// `make lint` refuses code that forgets it:
//
//    class Mailbox {
//    public:
//       void Put(Letter letter) {
//          const Platform::MutexLock lock(_mutex);
//          _letters.push_back(std::move(letter));
//          _filled.NotifyOne();
//       }
//       Letter Take() {
//          const Platform::MutexLock lock(_mutex);
//          while (_letters.empty()) {
//             _filled.Wait(_mutex);
//          }
//          return TakeFirst();
//       }
//
//    private:
//       Letter TakeFirst() TARVEX_REQUIRES(_mutex);
//
//       Platform::Mutex _mutex;
//       Platform::ConditionVariable _filled;
//       std::deque<Letter> _letters TARVEX_GUARDED_BY(_mutex);
//    };
//
// Objects that others lock derive from System::LockableObjectImpl instead.
namespace Tarvex::Platform {

// Not recursive. Constant-initialised, and never destroyed in static storage, so that it serves
// before main and until the process ends.
class TARVEX_CAPABILITY("mutex") Mutex {
public:
   constexpr Mutex() = default;
   Mutex(const Mutex&) = delete;
   Mutex& operator=(const Mutex&) = delete;

   void Lock() TARVEX_ACQUIRE() { _mutex.lock(); }
   bool TryLock() TARVEX_TRY_ACQUIRE(true) { return _mutex.try_lock(); }
   void Unlock() TARVEX_RELEASE() { _mutex.unlock(); }

private:
   friend class ConditionVariable;

   std::mutex _mutex;
};

// Holds a mutex for a scope.
class TARVEX_SCOPED_CAPABILITY MutexLock {
public:
   explicit MutexLock(Mutex& mutex) TARVEX_ACQUIRE(mutex) : _mutex(mutex) { _mutex.Lock(); }
   MutexLock(const MutexLock&) = delete;
   MutexLock& operator=(const MutexLock&) = delete;
   ~MutexLock() TARVEX_RELEASE() { _mutex.Unlock(); }

private:
   Mutex& _mutex;
};

// What threads wait on for a change of guarded fields. A wait gives the mutex up while it sleeps,
// and may end without a notification: wait in a loop that tests the fields.
class ConditionVariable {
public:
   void Wait(Mutex& mutex) TARVEX_REQUIRES(mutex) {
      std::unique_lock hold(mutex._mutex, std::adopt_lock);
      _condition.wait(hold);
      hold.release();
   }
   // False when the time has come.
   bool WaitUntil(Mutex& mutex, const Deadline& deadline) TARVEX_REQUIRES(mutex) {
      std::unique_lock hold(mutex._mutex, std::adopt_lock);
      const bool notified =
            _condition.wait_until(hold, deadline.GetEnd()) == std::cv_status::no_timeout;
      hold.release();
      return notified;
   }
   void NotifyOne() { _condition.notify_one(); }
   void NotifyAll() { _condition.notify_all(); }

private:
   std::condition_variable _condition;
};

}  // namespace Tarvex::Platform
