#pragma once

#include <atomic>
#include <string>
#include <unordered_map>

#include "tarvex/core/lockable.h"
#include "tarvex/counter/published_accumulator.h"
#include "tarvex/counter/stats_builder.h"

namespace Tarvex::PerfCounter {

// Published accumulators by name, fed by any thread. Code that records often does so without locks:
//
//    PublishedAccumulatorMap::TlsScope scope;  // the thread pool has one around every work item
//    GetPublishedAccumulatorMap()->GetTlsMapBuilder().Insert("Requests", 1);
//
// What a thread has recorded is merged into the map when its outermost scope ends.
class TARVEX_API PublishedAccumulatorMap : public ObjectImpl {
public:
   // Takes no reference on the registry, which must outlive the map. A map that goes unpublishes
   // nothing: call Clear first.
   explicit PublishedAccumulatorMap(Registry* registry);

   // The accumulator of that name; the factory makes it when there is none. The name is the path of
   // its counters, as in "/Server/Files" for "/Server/Files/total". One that cannot be published,
   // because it lacks the first "/" or a counter's name is taken, works all the same.
   Ref<PublishedAccumulator> Add(const std::string& name, FactoryBase& factory);
   // Null when there is none.
   Ref<PublishedAccumulator> Find(const std::string& name) const;
   // Keeps an accumulator that is not published.
   void Remove(const std::string& name);
   void Clear();
   // Takes over the builder's accumulators under names that are new, and merges the others. Drop or
   // reset the builder afterwards. What cannot be merged is logged and left out.
   void Merge(const LwStatsBuilderImpl& builder) { Merge(builder.GetMap()); }

   // The calling thread's builder for this map. What is recorded outside of a scope is merged after
   // the thread's next scope.
   LwStatsBuilderImpl& GetTlsMapBuilder();

   // A scope of the calling thread. Scopes nest. One in which nothing is recorded costs next to
   // nothing.
   class TARVEX_API TlsScope {
   public:
      TlsScope();
      TlsScope(const TlsScope&) = delete;
      TlsScope& operator=(const TlsScope&) = delete;
      ~TlsScope();
   };

private:
   friend class ThreadStatsBuilder;

   using Table = std::unordered_map<std::string, Ref<PublishedAccumulator>>;

   void Merge(const LwStatsBuilderImpl::Map& recorded);
   // How many entries have left the table. While it stays the same, an entry that was found is
   // still there.
   uint64_t CountRemovals() const { return _removals.load(std::memory_order_acquire); }
   void PublishEntry(const std::string& name, PublishedAccumulator* accumulator);
   void EraseEntry(const std::string& name, PublishedAccumulator* accumulator);

   Table _table TARVEX_GUARDED_BY(_lock);
   std::atomic<uint64_t> _removals{0};
   Registry* const _registry;
   // Neither accumulators nor the registry are called under it.
   Ref<System::LockableObject> _lock;
};

// The map of the process, bound to the registry of the process. It is never destroyed.
TARVEX_API PublishedAccumulatorMap* GetPublishedAccumulatorMap();

}  // namespace Tarvex::PerfCounter
