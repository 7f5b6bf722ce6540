/*
 * Limits how many pieces of work run on the thread pool at the same time. Post starts a piece or
 * queues it; Start gives it a turn, whose release calls End, and End passes the turn to the
 * longest waiting piece or gives it back. The count and the queue change under one mutex.
 */
#include "tarvex/soap/thread_turns.h"

#include <algorithm>

#include "tarvex/core/thread_pool.h"

namespace Tarvex::Soap {

using Platform::MutexLock;

void ThreadTurns::Post(const Work& work) {
   const int32_t limit = _limit();
   {
      const MutexLock lock(_mutex);
      if (_running >= limit) {
         _waiting.push_back({work, Service::GetOpId()});
         return;
      }
      ++_running;
   }
   Start(work);
}

void ThreadTurns::Start(const Work& work) {
   // The pointer serves for its deleter, which runs when the last copy is gone; the Ref in it
   // keeps this object alive until then.
   const std::shared_ptr<void> turn(this, [self = Ref<ThreadTurns>(this)](void*) { self->End(); });
   System::GetThreadPoolOrApps()->PostLongTask([work, turn] { work(turn); });
}

void ThreadTurns::End() {
   Waiting next;
   {
      const MutexLock lock(_mutex);
      // The count falls when nobody waits; a turn that is passed on leaves it as it is.
      if (_waiting.empty()) {
         --_running;
         return;
      }
      next = std::move(_waiting.front());
      _waiting.pop_front();
   }
   const Service::OpIdScope opId(next.opId);
   Start(next.work);
}

ThreadTurns* GetThreadTurns() {
   // Never released: requests may run until the process ends.
   static ThreadTurns* const turns = [] {
      const auto limit = [] {
         System::ThreadLimits limits;
         System::GetThreadPoolOrApps()->GetThreadLimits(limits);
         // Of 100 workers 33 may run such work, and of 2 still one, since 2 / 3 is 0.
         return std::max(limits.TaskMax / 3, 1);
      };
      auto* const created = new ThreadTurns(limit);
      created->IncRef();
      return created;
   }();
   return turns;
}

}  // namespace Tarvex::Soap
