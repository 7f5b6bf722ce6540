/*
 * Keeps a table of named accumulators in step with a registry while threads add, merge, remove and
 * clear. The lock covers the table alone, and publishing and withdrawing happen after its release,
 * so another thread may change the table in between. Add and Merge therefore insert first, publish
 * second and then check that the entry is still there. What fails to publish or merge is logged,
 * and the caller sees no exception of that kind.
 */
#include "tarvex/counter/published_accumulator_map.h"

#include <atomic>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/counter/publish_once.h"

namespace Tarvex::PerfCounter {

using Service::LogDefault;
using Service::Logger;
using System::Synchronized;

namespace {

// True only when the name was given back to the registry, on which Remove depends before it drops
// the entry.
bool UnpublishOrLog(const std::string& name, PublishedAccumulator* accumulator) {
   try {
      accumulator->Unpublish();
      return true;
   } catch (const Exception& error) {
      LogDefault(Logger::kWarning, "While un-publishing ctr %1: %2", name, &error);
      return false;
   }
}

}  // namespace

PublishedAccumulatorMap::PublishedAccumulatorMap(Registry* registry) : _registry(registry) {
   System::GetSystemFactorySafe()->CreateSimpleMutex(_lock);
}

Ref<PublishedAccumulator> PublishedAccumulatorMap::Add(const std::string& name,
                                                       FactoryBase& factory) {
   if (auto existing = Find(name)) {
      return existing;
   }
   Ref<LwAccumulator> accumulator;
   factory.Create(accumulator);
   accumulator->SetName(name);
   const auto added = MakeRef<PublishedAccumulator>(accumulator.Get());
   {
      const Synchronized lock(_lock);
      // Another thread may have added the name since Find above. Then its accumulator is returned
      // and the one made here is dropped.
      const auto [entry, isNew] = _table.try_emplace(name, added);
      if (!isNew) {
         return entry->second;
      }
   }
   try {
      PublishEntry(name, added.Get());
   } catch (const Exception& error) {
      LogDefault(Logger::kWarning, "While publishing ctr %1: %2", name, &error);
   }
   return added;
}

Ref<PublishedAccumulator> PublishedAccumulatorMap::Find(const std::string& name) const {
   const Synchronized lock(_lock);
   const auto entry = _table.find(name);
   return entry == _table.end() ? nullptr : entry->second;
}

// Publishes what has just been put into the table.
void PublishedAccumulatorMap::PublishEntry(const std::string& name,
                                           PublishedAccumulator* accumulator) {
   accumulator->Publish(_registry);
   // Clear may have taken it out before it was published: then nobody else would withdraw it.
   if (Find(name) != accumulator) {
      // Withdraw and not Unpublish, since Clear may have got there first and an empty slot is no
      // error here.
      accumulator->Withdraw();
   }
}

void PublishedAccumulatorMap::EraseEntry(const std::string& name,
                                         PublishedAccumulator* accumulator) {
   const Synchronized lock(_lock);
   const auto entry = _table.find(name);
   // By now the name may belong to a newer accumulator, which has to stay.
   if (entry != _table.end() && entry->second == accumulator) {
      _table.erase(entry);
      _removals.fetch_add(1, std::memory_order_release);
   }
}

// Entries leave the table only when their names are free in the registry again, so that whoever
// adds one anew can publish it.
void PublishedAccumulatorMap::Remove(const std::string& name) {
   const auto accumulator = Find(name);
   if (accumulator && UnpublishOrLog(name, accumulator.Get())) {
      EraseEntry(name, accumulator.Get());
   }
}

void PublishedAccumulatorMap::Clear() {
   Table entries;
   {
      const Synchronized lock(_lock);
      // The copy allows the registry to be called without the lock, and its references keep the
      // accumulators alive once they are erased.
      entries = _table;
   }
   for (const auto& [name, accumulator] : entries) {
      // The result is ignored: unlike Remove, this also drops entries that were not published.
      UnpublishOrLog(name, accumulator.Get());
      EraseEntry(name, accumulator.Get());
      // Another thread may have been about to publish it.
      accumulator->Withdraw();
   }
}

void PublishedAccumulatorMap::Merge(const LwStatsBuilderImpl::Map& recorded) {
   struct Step {
      // Refers to the key in the recorded map, which must stay unchanged until the steps are done.
      const std::string& name;
      LwAccumulator* source;
      Ref<PublishedAccumulator> target;
      bool isNew;
   };
   std::vector<Step> steps;
   steps.reserve(recorded.size());
   {
      const Synchronized lock(_lock);
      for (const auto& [name, accumulator] : recorded) {
         auto entry = _table.find(name);
         const bool isNew = entry == _table.end();
         if (isNew) {
            entry = _table.emplace(name, MakeRef<PublishedAccumulator>(accumulator.Get())).first;
         }
         steps.push_back({name, accumulator.Get(), entry->second, isNew});
      }
   }
   for (const Step& step : steps) {
      try {
         // A new entry wraps the recorded accumulator itself and so has its samples already.
         // Merging as well would count them twice.
         if (step.isNew) {
            PublishEntry(step.name, step.target.Get());
         } else {
            step.target->Merge(step.source);
         }
      } catch (const Exception& error) {
         // Caught per step, so that one failure does not keep the remaining names from being
         // merged.
         LogDefault(Logger::kWarning, "While merging %1: %2", step.name, &error);
      }
   }
}

PublishedAccumulatorMap* GetPublishedAccumulatorMap() {
   static constinit std::atomic<PublishedAccumulatorMap*> map{nullptr};
   return PublishOnce(map, [] { return MakeRef<PublishedAccumulatorMap>(GetCounterRegistry()); });
}

}  // namespace Tarvex::PerfCounter
