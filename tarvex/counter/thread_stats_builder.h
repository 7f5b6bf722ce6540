#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "tarvex/counter/published_accumulator_map.h"

namespace Tarvex::PerfCounter {

// What one thread records for one map, scope after scope. Counters that the map has already are
// counted aside and then added to it, with neither a table nor a lock.
class ThreadStatsBuilder final : public LwStatsBuilderImpl {
public:
   LwAccumulator* Insert(const std::string& name, LwAccumulator* accumulator,
                         FactoryBase& factory) override;
   LwAccumulator* Insert(const std::string& name, int64_t value) override;
   LwAccumulator* Insert(const std::string& name, int64_t value, FactoryBase& factory) override;

   // Merges into the map, always the same one, what was recorded, and begins anew.
   void MergeInto(PublishedAccumulatorMap* map);

private:
   // A counter of the map, and what this scope adds to it.
   struct Known {
      std::string name;
      Ref<LwCounter> added;
      Ref<PublishedAccumulator> published;
   };

   void FileAside() const override;
   bool Is(const Known& known, const std::string& name) const;
   Known* Use(const std::string& name);
   void LeaveToTable(const std::string& name);
   void Learn(const Map& merged, PublishedAccumulatorMap* map);

   // No name is also in the table. Those used in this scope come first, and the others in the order
   // in which they were used before: a thread mostly records the same names in the same order, and
   // so finds the next one at once.
   mutable std::vector<Known> _known;
   mutable size_t _used = 0;
   uint64_t _removals = 0;  // from the map, before its counters became known
};

}  // namespace Tarvex::PerfCounter
