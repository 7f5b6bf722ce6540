#pragma once

#include <array>
#include <map>
#include <typeinfo>

#include "tarvex/core/stream.h"
#include "tarvex/http/client/connection_spec.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Http {

// The ends of the connection made last for each spec. Keeps no spec alive; entries of those that
// have gone are dropped a few at a time.
class BindingCache {
public:
   // Remembers what the connection tells.
   void Store(ConnectionSpec* spec, System::Stream* connection);
   // Both are null when nothing is known.
   void Find(ConnectionSpec* spec, const std::type_info& kind, Ref<System::BindingInfo>& local,
             Ref<System::BindingInfo>& peer);

private:
   struct Pair {
      Ref<System::BindingInfo> local;
      Ref<System::BindingInfo> peer;
   };
   using Pairs = std::array<Pair, 3>;  // TCP, pipe, TLS

   struct Entry {
      Ref<WeakLink> spec;
      Pairs pairs;
   };
   using EntryMap = std::map<ConnectionSpec*, Entry>;

   void Purge(ConnectionSpec* stored) TARVEX_REQUIRES(_mutex);

   Platform::Mutex _mutex;
   EntryMap _entries TARVEX_GUARDED_BY(_mutex);
   ConnectionSpec* _purgeNext TARVEX_GUARDED_BY(_mutex) = nullptr;
};

}  // namespace Tarvex::Http
