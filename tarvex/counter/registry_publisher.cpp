/*
 * Counts the calls into a group's publisher under a mutex but runs them without it, so that
 * closing the group can cut off new calls and wait for the running ones.
 */
#include "tarvex/counter/registry_publisher.h"

#include "tarvex/lib/report/wait_scope.h"

namespace Tarvex::PerfCounter {

namespace {

// How many publishers' calls are on the thread's stack.
thread_local int32_t callDepth = 0;

}  // namespace

class RegistryPublisher::Call {
public:
   explicit Call(RegistryPublisher& group) : _group(group) {
      const Platform::MutexLock lock(_group._mutex);
      _publisher = _group._groupPublisher;
      if (_publisher) {
         ++_group._calls;
         ++callDepth;
      }
   }
   Call(const Call&) = delete;
   Call& operator=(const Call&) = delete;
   ~Call() {
      if (!_publisher) {
         return;
      }
      // Released while the call still counts, so that a Close that has waited finds no reference
      // left here. callDepth still covers a publisher's destructor that ends another registration.
      _publisher.Reset();
      --callDepth;
      const Platform::MutexLock lock(_group._mutex);
      if (--_group._calls == 0) {
         _group._idle.NotifyAll();
      }
   }

   GroupPublisher* GetPublisher() const { return _publisher.Get(); }

private:
   RegistryPublisher& _group;
   Ref<GroupPublisher> _publisher;
};

bool RegistryPublisher::CollectValues(const std::vector<Ref<Metadata>>& counters,
                                      std::vector<Value>& values) {
   const Call call(*this);
   if (!call.GetPublisher()) {
      return false;
   }
   call.GetPublisher()->CollectValues(counters, values);
   return true;
}

void RegistryPublisher::Close() {
   // Declared before the lock, so that the publisher is released after the mutex is given up.
   Ref<GroupPublisher> released;
   const WaitScope wait;
   const Platform::MutexLock lock(_mutex);
   released.Swap(_groupPublisher);
   while (callDepth == 0 && _calls > 0) {
      _idle.Wait(_mutex);
   }
}

}  // namespace Tarvex::PerfCounter
