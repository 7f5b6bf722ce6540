#pragma once

#include <atomic>
#include <vector>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/work_queue.h"
#include "tarvex/system/thread.h"

namespace Tarvex::System {

// A handle and the work item that waits for it. The first of those who fire and cancel it gets the
// work item.
class PollableItem : public ObjectImpl {
public:
   PollableItem(uint32_t handle, int32_t kind, WorkItem* work)
         : _entry{static_cast<int32_t>(handle), kind}, _work(work) {}

   const WaitEntry& GetEntry() const { return _entry; }
   bool IsDone() const { return !_work.load(); }
   // Has the work run. Does nothing when the item is done.
   void Fire();
   // The work will not run; a worker destroys it. False when the item is done.
   bool Cancel();

protected:
   ~PollableItem() override;

private:
   const WaitEntry _entry;
   std::atomic<WorkItem*> _work;
};

// The handles that one poll thread watches. Any thread may add and cancel. Nothing of a caller runs
// on the poll thread, or is destroyed there: it may cancel another item of the container, and wait
// for ever.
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

protected:
   ~PollContainer() override;

private:
   std::vector<Ref<PollableItem>> TakeSnapshot(std::vector<WaitEntry>& entries);
   void DropBroken(const std::vector<Ref<PollableItem>>& items);

   const Ref<ThreadControl> _control;
   int32_t _waitHandle = 0;  // wakes the poll thread
   int32_t _signalHandle = 0;
   std::vector<Ref<PollableItem>> _items TARVEX_GUARDED_BY(this);
   uint64_t _passes TARVEX_GUARDED_BY(this) = 0;  // how often the poll thread has left its wait
   bool _stopped TARVEX_GUARDED_BY(this) = false;
};

}  // namespace Tarvex::System
