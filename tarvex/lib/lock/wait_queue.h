#pragma once

#include <chrono>

#include "tarvex/platform/event.h"

namespace Tarvex::System {

// Threads that wait for their turn, first in, first out. It has no lock of its own: every call is
// made with the lock held that guards the queue, and a wait gives that lock up while it sleeps.
// Nobody wakes without a signal. The lock is any type with lock() and unlock().
class EventWaitQueue {
public:
   EventWaitQueue() = default;
   EventWaitQueue(const EventWaitQueue&) = delete;
   EventWaitQueue& operator=(const EventWaitQueue&) = delete;

   // Negative for no limit. False when the time has passed without a signal.
   template <typename Lock>
   bool Wait(Lock& lock, std::chrono::microseconds timeout) {
      Waiter self;
      Append(&self);
      lock.unlock();
      self.event.Wait(timeout);
      lock.lock();
      // A signal that came after the time had passed counts, or it would be lost.
      const bool signalled = !self.queued;
      if (!signalled) {
         Remove(&self);
      }
      return signalled;
   }

   // Wakes the thread that has waited longest, if any.
   void Signal() {
      if (_first) {
         Release();
      }
   }

   void Broadcast() {
      while (_first) {
         Release();
      }
   }

private:
   // Lives on the waiting thread's stack.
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

   void Release() {
      Waiter* waiter = _first;
      Remove(waiter);
      waiter->event.Set();
   }

   Waiter* _first = nullptr;
   Waiter* _last = nullptr;
};

}  // namespace Tarvex::System
