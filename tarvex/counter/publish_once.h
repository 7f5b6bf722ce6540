#pragma once

#include <atomic>

#include "tarvex/core/object.h"

namespace Tarvex::PerfCounter {

// The object in the slot. The first caller makes it; when several do, one object stays. It is never
// destroyed, since threads may use it until the process ends.
template <typename T, typename Make>
T* PublishOnce(std::atomic<T*>& slot, Make make) {
   if (T* published = slot.load(std::memory_order_acquire)) {
      return published;
   }
   const auto made = make();
   made->IncRef();
   T* published = nullptr;
   if (slot.compare_exchange_strong(published, made.Get())) {
      return made.Get();
   }
   made->DecRef();
   return published;
}

}  // namespace Tarvex::PerfCounter
