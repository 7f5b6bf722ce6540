#pragma once

#include <atomic>
#include <list>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/work_queue.h"
#include "tarvex/system/thread.h"

namespace Tarvex::System {

// One watched handle. Firing and cancelling exclude each other.
class PollableItem : public ObjectImpl {
public:
   PollableItem(uint32_t handle, int32_t kind, WorkQueue* queue, const Functor<void>& callback)
         : _entry{static_cast<int32_t>(handle), kind}, _queue(queue), _callback(callback) {}

   const WaitEntry& GetEntry() const { return _entry; }
   bool HasFired() const { return _fired; }
   // True for the one that comes first.
   bool Fire() { return _fired.IfEqualWrite(false, true); }
   void Post() { _queue->Post(_callback); }

private:
   const WaitEntry _entry;
   const Ref<WorkQueue> _queue;
   const Functor<void> _callback;
   Atomic<bool> _fired;
};

// The handles that one poll thread watches. Any thread may add and cancel.
class PollContainer : public WaitableObjectImpl {
public:
   explicit PollContainer(ThreadControl* control);

   // False when the container is full or stopped.
   bool Add(PollableItem* item);
   // True when the item will not run, and its handle is no longer waited on.
   bool Cancel(PollableItem* item);
   void Stop();
   // The poll thread's work until Stop.
   void Run();

private:
   std::vector<Ref<PollableItem>> TakeSnapshot(std::vector<WaitEntry>& entries);
   void Fire(PollableItem* item);

   const Ref<ThreadControl> _control;
   int32_t _waitHandle = 0;  // wakes the poll thread
   int32_t _signalHandle = 0;
   std::list<Ref<PollableItem>> _items;
   int32_t _pending = 0;  // items that have neither fired nor been cancelled
   uint64_t _passes = 0;  // how often the poll thread has left its wait
   bool _stopped = false;
};

}  // namespace Tarvex::System
