/*
 * Keeps, by spec, the two ends of its last connection for each kind of binding. Store asks the
 * connection without the lock and holds it only to put the entry in and purge; Find copies the
 * references under the lock. A spec's address is just a key here: whether the spec still lives is
 * asked of the weak link.
 */
#include "tarvex/http/client/binding_cache.h"

#include "tarvex/lib/report/panic.h"

namespace Tarvex::Http {

namespace {

// In the order of Pairs: an index here is an index there.
const std::type_info* const kKinds[] = {&typeid(System::TCPBindingInfo),
                                        &typeid(System::NamedPipeBindingInfo),
                                        &typeid(System::SSLBindingInfo)};

size_t GetIndexOf(const std::type_info& kind) {
   for (size_t i = 0; i < std::size(kKinds); ++i) {
      if (*kKinds[i] == kind) {
         return i;
      }
   }
   NOT_IMPLEMENTED();
}

}  // namespace

void BindingCache::Store(ConnectionSpec* spec, System::Stream* connection) {
   Entry entry;
   spec->GetLink(entry.spec);
   for (size_t i = 0; i < entry.pairs.size(); ++i) {
      try {
         connection->GetNativeObject(*kKinds[i], entry.pairs[i].local, entry.pairs[i].peer);
      } catch (const NotSupportedException&) {
         // A stream of a kind that has none.
      }
   }
   const Platform::MutexLock lock(_mutex);
   // The old entry goes into `entry`, which was declared before the lock and so is released after
   // it.
   std::swap(_entries[spec], entry);
   Purge(spec);
}

void BindingCache::Purge(ConnectionSpec* stored) {
   // Expired entries don't count, so one call can drop many. With living entries at 10, 20 and 30,
   // 20 just stored and 30 next, it passes 30 and 10, comes to 20 and leaves 30 as the next.
   constexpr int kMaxLiving = 2;
   auto next = _entries.lower_bound(_purgeNext);
   for (int living = 0; living < kMaxLiving;) {
      if (next == _entries.end()) {
         next = _entries.begin();
      }
      if (next->first == stored) {
         break;
      }
      if (next->second.spec->IsExpired()) {
         next = _entries.erase(next);
      } else {
         ++living;
         ++next;
      }
   }
   // Past the entry just stored, or the purge would end there for ever.
   if (next != _entries.end() && next->first == stored) {
      ++next;
   }
   _purgeNext = next == _entries.end() ? nullptr : next->first;
}

void BindingCache::Find(ConnectionSpec* spec, const std::type_info& kind,
                        Ref<System::BindingInfo>& local, Ref<System::BindingInfo>& peer) {
   const size_t index = GetIndexOf(kind);
   Pair found;
   {
      const Platform::MutexLock lock(_mutex);
      const auto entry = _entries.find(spec);
      // Another spec may have stood at the same address.
      if (entry != _entries.end() && !entry->second.spec->IsExpired()) {
         found = entry->second.pairs[index];
      }
   }
   local = found.local;
   peer = found.peer;
}

}  // namespace Tarvex::Http
