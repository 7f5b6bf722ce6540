#pragma once

#include <vector>

#include "tarvex/counter/registry.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::PerfCounter {

// The place of a publisher in a registry: either none or one registration. Any thread may call it.
class TARVEX_API Publication {
public:
   // InvalidStateException when there is a registration already.
   void Publish(Registry* registry, const std::vector<Ref<Metadata>>& counters,
                GroupPublisher* publisher);
   // False when there is none. The publisher may be gone when it returns.
   bool Withdraw();
   // As Withdraw, but throws InvalidStateException when there is none.
   void Unpublish();
   bool IsPublished() const;

private:
   mutable Platform::Mutex _mutex;
   Ref<RegistryItem> _registration TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::PerfCounter
