#pragma once

#include <chrono>
#include <mutex>

#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/event.h"

namespace Tarvex::System {

// Threads that wait for a signal, first in, first out: what condition variables stand on. Nobody
// wakes without a signal.
class EventWaitQueue {
public:
   EventWaitQueue() = default;
   EventWaitQueue(const EventWaitQueue&) = delete;
   EventWaitQueue& operator=(const EventWaitQueue&) = delete;

   // `release` gives up the lock under which the caller has tested his condition. The thread is in
   // the queue by then, so that a signal which follows the test finds it. Negative for no limit.
   // False when the time has passed without a signal.
   template <typename Release>
   bool Wait(const Release& release, std::chrono::milliseconds timeout) {
      Waiter self;
      {
         const std::lock_guard hold(_guard);
         Append(&self);
      }
      release();
      {
         const WaitScope wait;
         self.event.Wait(timeout);
      }
      const std::lock_guard hold(_guard);
      // A signal that came after the time had passed counts, or it would be lost.
      const bool signalled = !self.queued;
      if (!signalled) {
         Remove(&self);
      }
      return signalled;
   }

   // Wakes the thread that has waited longest, if any.
   void Signal() {
      const std::lock_guard hold(_guard);
      if (_first) {
         Wake();
      }
   }

   void Broadcast() {
      const std::lock_guard hold(_guard);
      while (_first) {
         Wake();
      }
   }

private:
   // Lives on the waiting thread's stack, and may be gone once it is neither queued nor guarded.
   struct Waiter {
      Platform::Event event;
      Waiter* previous = nullptr;
      Waiter* next = nullptr;
      bool queued = false;
   };

   void Append(Waiter* waiter) {
      waiter->queued = true;
      waiter->previous = _last;
      (_last ? _last->next : _first) = waiter;
      _last = waiter;
   }

   void Remove(Waiter* waiter) {
      (waiter->previous ? waiter->previous->next : _first) = waiter->next;
      (waiter->next ? waiter->next->previous : _last) = waiter->previous;
      waiter->queued = false;
   }

   void Wake() {
      Waiter* waiter = _first;
      Remove(waiter);
      waiter->event.Set();
   }

   std::mutex _guard;
   Waiter* _first = nullptr;
   Waiter* _last = nullptr;
};

}  // namespace Tarvex::System
