/*
 * Swaps a registration into and out of a slot that the mutex guards, so that the registry is
 * called without the mutex. Publish fills the slot, Withdraw empties it, and Unpublish turns an
 * empty one into an exception.
 */
#include "tarvex/counter/publication.h"

#include "tarvex/core/exception.h"

namespace Tarvex::PerfCounter {

void Publication::Publish(Registry* registry, const std::vector<Ref<Metadata>>& counters,
                          GroupPublisher* publisher) {
   if (IsPublished()) {
      throw InvalidStateException();
   }
   Ref<RegistryItem> registration;
   registry->RegisterGroup(counters, publisher, registration);
   const Platform::MutexLock lock(_mutex);
   _registration.Swap(registration);
}

bool Publication::Withdraw() {
   Ref<RegistryItem> registration;
   {
      const Platform::MutexLock lock(_mutex);
      // When several threads withdraw at once, one gets the registration and the others find null.
      _registration.Swap(registration);
   }
   if (!registration) {
      return false;
   }
   registration->Unregister();
   return true;
}

void Publication::Unpublish() {
   if (!Withdraw()) {
      throw InvalidStateException();
   }
}

bool Publication::IsPublished() const {
   const Platform::MutexLock lock(_mutex);
   return static_cast<bool>(_registration);
}

}  // namespace Tarvex::PerfCounter
