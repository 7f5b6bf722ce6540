/*
 * Keeps the named queues of a fair pool, passes work to the built-in ones, and turns a watched
 * handle into a work item that runs when the handle is ready. The maps, the poll containers and
 * the main thread queue are shared between threads and reached under the pool's own lock. A queue
 * can name as its completion queue only itself or one that exists already. In a watch, the caller
 * gets its handle before a poll container gets the item, because the callback may run from then
 * on.
 */
#include <algorithm>
#include <memory>

#include "tarvex/core/check_callback.h"
#include "tarvex/pool/pool_thread.h"
#include "tarvex/pool/scheduled_item.h"
#include "tarvex/pool/step_queue.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/pool/work_item.h"
#include "tarvex/pool/work_queue_impl.h"

// The queues of the pool and the handles that it watches.
namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

void ThreadPoolFair::CreateFairWorkQueue(const WorkQueueSpec& spec, Ref<WorkQueue>& out) {
   CreateQueue(spec, false, out);
}

void ThreadPoolFair::CreateSerialWorkQueue(const WorkQueueSpec& spec, Ref<WorkQueue>& out) {
   CreateQueue(spec, true, out);
}

// Both kinds of queue are made here. One lock covers the lookup, the construction and the
// insertion, so of two threads that use the same name only one succeeds. `out` is assigned at the
// very end, and an exception leaves it as it was.
void ThreadPoolFair::CreateQueue(const WorkQueueSpec& spec, bool serial, Ref<WorkQueue>& out) {
   // A weight below 1 would let a serial queue run two items at once.
   if (spec.name.empty() || spec.priority < 0 || spec.priority >= FairScheduler::kLevels ||
       spec.itemWeight < 1) {
      throw InvalidArgumentException();
   }
   Ref<WorkQueueImpl> queue;
   bool levelIsNew = false;
   {
      const Synchronized lock(this);
      if (!_queues.contains(spec.name)) {
         // Resolved before anything is built, so a bad completion queue throws while the pool is
         // still unchanged.
         const Ref<WorkQueue> completionQueue = ResolveCompletionQueue(spec);
         const int32_t levels = _dispatcher.GetStats().levels;
         queue = new WorkQueueImpl(spec, serial, completionQueue.Get(), this, _logger.Get());
         levelIsNew = _dispatcher.GetStats().levels != levels;
         _queues.emplace(spec.name, queue);
      }
   }
   // No lock is held while a line is logged: a thread that writes the log may come to need it.
   if (!queue) {
      LogTo(_logger.Get(), Logger::kError, "Queue creation failed. Queue[%1] already exists.",
            spec.name);
      throw AlreadyExistsException("Queue : " + spec.name);
   }
   if (levelIsNew) {
      LogTo(_logger.Get(), Logger::kInfo, "Priority level %1 is now active.", spec.priority);
   }
   queue->LogCreated();
   out = queue;
}

// Reads `_queues`, so the caller holds the lock. Null stands for the queue itself. Without a name
// the priority decides: 4 to 8 complete on `_ioCompletionQueue`, 9 to 16 on `_ioQueue`, higher
// numbers on `_longTaskQueue`, while 0 to 3 have to name a queue.
Ref<WorkQueue> ThreadPoolFair::ResolveCompletionQueue(const WorkQueueSpec& spec) {
   if (spec.completionQueue == spec.name) {
      return nullptr;
   }
   if (!spec.completionQueue.empty()) {
      const auto found = _queues.find(spec.completionQueue);
      if (found == _queues.end()) {
         throw InvalidArgumentException("Completion queue does not exist");
      }
      return found->second;
   }
   if (spec.priority < 4) {
      throw InvalidArgumentException("Completion queue not specified for high priority queue.");
   }
   return spec.priority <= 8 ? _ioCompletionQueue : spec.priority <= 16 ? _ioQueue : _longTaskQueue;
}

void ThreadPoolFair::GetWorkQueue(const std::string& name, Ref<WorkQueue>& out) {
   Ref<WorkQueue> queue;
   {
      const Synchronized lock(this);
      if (const auto found = _queues.find(name); found != _queues.end()) {
         queue = found->second;
      }
   }
   out = queue;  // releases what it held, without the lock
}

// Takes away only the pool's entry: the queue in `out` still accepts and runs work, and its name
// is free again. An unknown name gives null.
void ThreadPoolFair::RemoveWorkQueue(const std::string& name, Ref<WorkQueue>& out) {
   Ref<WorkQueue> removed;
   {
      const Synchronized lock(this);
      if (const auto found = _queues.find(name); found != _queues.end()) {
         removed = found->second;
         _queues.erase(found);
      }
   }
   LogTo(_logger.Get(), Logger::kInfo,
         removed ? "Work queue %1 removed." : "Queue removal failed. Queue[%1] does not exists.",
         name);
   out = removed;
}

// Throws on a thread that is not enlisted. An enlisted thread that has no current queue gets the
// long task queue.
WorkQueue* ThreadPoolFair::GetCurrentWorkQueue() {
   if (!IsEnlisted()) {
      throw WrongThreadException();
   }
   WorkQueue* const queue = poolThread.currentWorkQueue;
   // What a step makes for a host gets no first place.
   return !queue ? _longTaskQueue.Get() : IsStepQueue(queue) ? _ioQueue.Get() : queue;
}

void ThreadPoolFair::PostLongTask(const Functor<void>& callback) {
   _longTaskQueue->Post(callback);
}

void ThreadPoolFair::PostCompletion(Exception* exception, int32_t count,
                                    const Functor<void, Exception*, int32_t>& callback) {
   // Owned from the first line on, so the exception is freed even if the callback is refused. The
   // item shares it, and the callback must not keep the pointer beyond its own run.
   const std::shared_ptr<Exception> error(exception);
   CheckCallback(callback);
   _ioQueue->Post([error, count, callback] { callback(error.get(), count); });
}

void ThreadPoolFair::ScheduleLongTaskAfter(const Functor<void, ScheduledItem*>& callback,
                                           int64_t delay, Ref<ScheduledItem>& out) {
   _longTaskQueue->ScheduleAfter(callback, delay, out);
}

void ThreadPoolFair::ScheduleIoAfter(const Functor<void, ScheduledItem*>& callback, int64_t delay,
                                     Ref<ScheduledItem>& out) {
   _ioQueue->ScheduleAfter(callback, delay, out);
}

// The cancel function has to exist before a container is chosen, so it shares a place that
// AddToContainer fills later. If that stays null because the pool has stopped, Cancel answers
// true, as the callback will not run.
void ThreadPoolFair::Watch(const Functor<void>& callback, uint32_t handle, int32_t kind,
                           WorkQueue* queue, Ref<ScheduledItem>& out) {
   CheckCallback(callback);
   WorkItem* work = nullptr;
   queue->CreateItem(work);
   work->callback = callback;
   const Ref<PollableItem> item(new PollableItem(handle, kind, work));
   const auto container = std::make_shared<Ref<PollContainer>>();
   // First, since the callback may run before this call returns, and use `out` itself.
   out = new CancellableItem(
         [container, item] { return *container ? (*container)->Cancel(item.Get()) : true; });
   AddToContainer(item.Get(), *container);
}

// Sets `container` before the item can fire. Once the pool has stopped, the handle is not watched,
// and `container` stays null.
void ThreadPoolFair::AddToContainer(PollableItem* item, Ref<PollContainer>& container) {
   const Synchronized lock(this);
   if (_stopped) {
      return;
   }
   for (const auto& known : _pollContainers) {
      // Set before Add, since the item may fire as soon as it is added. A container that refuses
      // is overwritten by the next one tried.
      container = known;
      if (known->Add(item)) {
         return;
      }
   }
   container = new PollContainer(_threadControl.Get());
   // Added before the thread starts, so RunPoll has something to watch. The container joins
   // `_pollContainers` only after the start, so a failed one never gets further items.
   container->Add(item);
   try {
      StartThread([this, container] { RunPoll(container.Get()); });
   } catch (...) {
      container->Stop();  // or whoever cancels the item would wait for the thread
      throw;
   }
   _pollContainers.push_back(container);
}

void ThreadPoolFair::WaitOnHandle(const Functor<void>& callback, uint32_t handle,
                                  Ref<ScheduledItem>& out) {
   Watch(callback, handle, 0, _longTaskQueue.Get(), out);
}

void ThreadPoolFair::WaitOnHandleKind1(const Functor<void>& callback, uint32_t handle,
                                       Ref<ScheduledItem>& out) {
   Watch(callback, handle, 1, _longTaskQueue.Get(), out);
}

void ThreadPoolFair::WaitOnHandleKind2(const Functor<void>& callback, uint32_t handle,
                                       Ref<ScheduledItem>& out) {
   Watch(callback, handle, 2, _longTaskQueue.Get(), out);
}

void ThreadPoolFair::WaitOnHandleKind1Completion(const Functor<void, Exception*, int32_t>& callback,
                                                 uint32_t handle, Ref<ScheduledItem>& out) {
   // Checked here as well, since the lambda around an empty callback is not empty itself and would
   // pass the check in Watch.
   CheckCallback(callback);
   Watch([callback] { callback(nullptr, 0); }, handle, 1, _ioQueue.Get(), out);
}

void ThreadPoolFair::WaitOnHandleKind2Completion(const Functor<void, Exception*, int32_t>& callback,
                                                 uint32_t handle, Ref<ScheduledItem>& out) {
   CheckCallback(callback);
   Watch([callback] { callback(nullptr, 0); }, handle, 2, _ioQueue.Get(), out);
}

WorkQueue* ThreadPoolFair::GetMainThreadQueue() {
   const Synchronized lock(this);
   return _mainThreadQueue.Get();
}

void ThreadPoolFair::RunMainThreadQueue() {
   const Ref<MainThreadQueue> queue(new MainThreadQueue(_ioQueue.Get()));
   {
      const Synchronized lock(this);
      // Checked under the same lock as the assignment, so no queue is set in a pool that has
      // stopped, and the host's call returns instead of blocking.
      if (_stopped) {
         return;
      }
      _mainThreadQueue = queue;
   }
   LogTo(_logger.Get(), Logger::kInfo, "Main thread queue created.");
   EnlistThread();
   const ScopeGuard leave([this] { DelistThread(); });
   queue->Run();
}

// A pool of another type has no step queue, so its I/O queue serves.
WorkQueue* GetStepQueue(ThreadPool* pool) {
   auto* const own = dynamic_cast<ThreadPoolFair*>(pool);
   return own ? own->GetStepQueue() : pool->GetIoQueue();
}

bool IsStepQueue(const WorkQueue* queue) {
   const auto* const own = dynamic_cast<const WorkQueueImpl*>(queue);
   return own && own->IsForSteps();
}

}  // namespace Tarvex::System
