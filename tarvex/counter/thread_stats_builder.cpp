/*
 * Counters that the map already has are added up in a short list, _known, whose first _used
 * entries belong to the current scope; other values go to the base class's table. MergeInto adds
 * the used entries straight to their published counters, merges the table into the map, and learns
 * from that merge which names the list can take over for later scopes.
 */
#include "tarvex/counter/thread_stats_builder.h"

#include <algorithm>
#include <utility>

namespace Tarvex::PerfCounter {

namespace {

// They are searched one by one.
constexpr size_t kMaxKnown = 32;

}  // namespace

// Whether it stands for the name below the current path.
bool ThreadStatsBuilder::Is(const Known& known, const std::string& name) const {
   const std::string& path = GetPath();
   // The sizes must add up, so that path and name meet without gap or overlap, and no joined
   // string has to be built: "/A/" and "X" fit "/A/X", as 3 + 1 = 4.
   return known.name.size() == path.size() + name.size() && known.name.ends_with(name) &&
          (path.size() == 1 || known.name.starts_with(path));  // all begin with "/"
}

// Null when it is not known.
ThreadStatsBuilder::Known* ThreadStatsBuilder::Use(const std::string& name) {
   const auto known = std::find_if(_known.begin(), _known.end(),
                                   [&](const Known& known) { return Is(known, name); });
   if (known == _known.end()) {
      return nullptr;
   }
   const auto unused = _known.begin() + _used;
   if (known < unused) {
      return &*known;
   }
   // The swap keeps the used entries together at the front, in the order of their first use in
   // this scope.
   std::swap(*known, *unused);
   ++_used;
   return &*unused;
}

LwAccumulator* ThreadStatsBuilder::Insert(const std::string& name, int64_t value) {
   Known* known;
   if (const auto next = _known.begin() + _used; next != _known.end() && Is(*next, name)) {
      known = &*next;
      ++_used;
   } else if (!(known = Use(name))) {
      return LwStatsBuilderImpl::Insert(name, value);
   }
   known->added->LwCounter::Sample(value);
   return known->added.Get();
}

LwAccumulator* ThreadStatsBuilder::Insert(const std::string& name, int64_t value,
                                          FactoryBase& factory) {
   LeaveToTable(name);
   return LwStatsBuilderImpl::Insert(name, value, factory);
}

LwAccumulator* ThreadStatsBuilder::Insert(const std::string& name, LwAccumulator* accumulator,
                                          FactoryBase& factory) {
   LeaveToTable(name);
   return LwStatsBuilderImpl::Insert(name, accumulator, factory);
}

// Makes the table the only place for this name before the base class files a value there. If the
// name was used in this scope, its sum must move along, or the base would start a second entry.
void ThreadStatsBuilder::LeaveToTable(const std::string& name) {
   const auto known = std::find_if(_known.begin(), _known.end(),
                                   [&](const Known& known) { return Is(known, name); });
   if (known < _known.begin() + _used) {
      FileAside();
   } else if (known != _known.end()) {
      _known.erase(known);
   }
}

void ThreadStatsBuilder::FileAside() const {
   for (; _used > 0; --_used) {
      // The accumulator itself moves, so a pointer that Insert returned earlier still leads to the
      // recorded value.
      Known& known = _known[_used - 1];
      _table.emplace(std::move(known.name), std::move(known.added));
   }
   _known.clear();
}

void ThreadStatsBuilder::MergeInto(PublishedAccumulatorMap* map) {
   // A removed counter may still be held as published, and values added to it would be lost to the
   // map. The table is merged by name instead.
   if (_removals != map->CountRemovals()) {
      FileAside();
   }
   for (; _used > 0; --_used) {
      const Known& known = _known[_used - 1];
      known.published->Sample(known.added->TakeTotal());
   }
   ResetContexts();
   if (!_table.empty()) {
      // Merging may run code that records again.
      const Map recorded = std::exchange(_table, {});
      map->Merge(recorded);
      // If the merge has recorded something new, learning now could put a name into both the list
      // and the table.
      if (_used == 0 && _table.empty()) {
         Learn(recorded, map);
      }
   }
}

void ThreadStatsBuilder::Learn(const Map& merged, PublishedAccumulatorMap* map) {
   // Read before the lookups: a removal that comes during them makes the next MergeInto see a
   // different count and drop the list.
   const uint64_t removals = map->CountRemovals();
   if (std::exchange(_removals, removals) != removals ||
       _known.size() + merged.size() > kMaxKnown) {
      _known.clear();
   }
   // With 30 known and 5 merged names, 35 exceeds 32, so the list starts again with these 5 at
   // most.
   for (const auto& [name, accumulator] : merged) {
      const auto isIt = [&name = name](const Known& known) { return known.name == name; };
      Ref<PublishedAccumulator> published = map->Find(name);
      if (_known.size() < kMaxKnown && published && published->IsCounter() &&
          std::none_of(_known.begin(), _known.end(), isIt)) {
         auto added = MakeRef<LwCounter>();
         added->SetName(name);
         _known.push_back({name, std::move(added), std::move(published)});
      }
   }
}

}  // namespace Tarvex::PerfCounter
