#pragma once

#include <cstdint>
#include <vector>

#include "tarvex/counter/registry.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::PerfCounter {

// One registered group. Stands between the queries, which call its publisher without any lock, and
// the end of the registration, which must wait for them.
class RegistryPublisher : public ObjectImpl {
public:
   RegistryPublisher(const std::vector<Ref<Metadata>>& counters, GroupPublisher* groupPublisher)
         : _counters(counters), _groupPublisher(groupPublisher) {}

   // Set by the registry before others see the group.
   uint32_t GetId() const { return _id; }
   void SetId(uint32_t id) { _id = id; }
   const std::vector<Ref<Metadata>>& GetCounters() const { return _counters; }

   // False, with no value added, once the group is closed.
   bool CollectValues(const std::vector<Ref<Metadata>>& counters, std::vector<Value>& values);
   // Lets no further call begin, waits for those in progress and releases the publisher. Within a
   // publisher's call it does not wait, since that call could be waited for in turn.
   void Close();

private:
   class Call;

   uint32_t _id = 0;
   const std::vector<Ref<Metadata>> _counters;
   Platform::Mutex _mutex;
   Platform::ConditionVariable _idle;
   int32_t _calls TARVEX_GUARDED_BY(_mutex) = 0;
   Ref<GroupPublisher> _groupPublisher TARVEX_GUARDED_BY(_mutex);  // null when closed
};

}  // namespace Tarvex::PerfCounter
