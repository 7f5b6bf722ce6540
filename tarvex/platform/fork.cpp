#include "tarvex/platform/fork.h"

#include <pthread.h>

#include <atomic>
#include <mutex>
#include <new>

#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

// All objects that have to be told. Its own lock is held during a fork.
class ForkRegistry {
public:
   static void Add(ForkAware* object) {
      static std::once_flag installed;
      std::call_once(installed, [] { pthread_atfork(Prepare, EndInParent, EndInChild); });
      const std::lock_guard hold(sMutex);
      object->_next = sFirst;
      if (sFirst) {
         sFirst->_previous = object;
      }
      sFirst = object;
   }

   static void Remove(ForkAware* object) {
      const std::lock_guard hold(sMutex);
      (object->_previous ? object->_previous->_next : sFirst) = object->_next;
      if (object->_next) {
         object->_next->_previous = object->_previous;
      }
   }

   static int32_t GetCount() { return sCount.load(std::memory_order_relaxed); }

private:
   template <typename Function>
   static void ForAll(Function function) {
      for (ForkAware* object = sFirst; object; object = object->_next) {
         function(object);
      }
   }

   static void Prepare() {
      constexpr int32_t kMilliseconds = 100;
      sMutex.lock();
      int32_t left = kMilliseconds;
      ForAll([&](ForkAware* object) {
         while (!(object->_isHeld = object->TryHoldForFork()) && left > 0) {
            Sleep(std::chrono::milliseconds(1));
            --left;
         }
      });
   }

   static void EndInParent() {
      ForAll([](ForkAware* object) {
         if (object->_isHeld) {
            object->ReleaseAfterFork();
         }
      });
      sMutex.unlock();
   }

   static void EndInChild() {
      ++sCount;
      ForAll([](ForkAware* object) { object->ResetInForkedChild(object->_isHeld); });
      new (&sMutex) std::mutex;  // its owner has another id now
   }

   static constinit std::mutex sMutex;
   static constinit ForkAware* sFirst;
   static constinit std::atomic<int32_t> sCount;
};

constinit std::mutex ForkRegistry::sMutex;
constinit ForkAware* ForkRegistry::sFirst = nullptr;
constinit std::atomic<int32_t> ForkRegistry::sCount{0};

int32_t CountForks() {
   return ForkRegistry::GetCount();
}

ForkAware::ForkAware() {
   ForkRegistry::Add(this);
}

ForkAware::~ForkAware() {
   ForkRegistry::Remove(this);
}

}  // namespace Tarvex::Platform
