/*
 * One ThreadStatsBuilder lives through 1000 scopes, while a plain builder is made for each; both
 * get the same random actions and merge into maps of their own. The published values must agree
 * after each scope, and now and then the unmerged ones are compared too. The seed is fixed, so the
 * sequence of actions is the same in each run.
 */
#include "tarvex/counter/thread_stats_builder.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "tarvex/core/exception.h"
#include "tarvex/counter/registry_impl.h"

using namespace Tarvex;
using namespace Tarvex::PerfCounter;

namespace {

using Values = std::map<std::string, int64_t>;

struct PublishedMap {
   // This body runs before the members are destroyed, so the map is cleared while the registry
   // still exists.
   ~PublishedMap() { map->Clear(); }

   Values GetPublished() const {
      Ref<Query> query;
      registry->CreateRegexQuery("^/", true, query);
      QueryResults results;
      query->Execute(results);
      Values values;
      for (const auto& [name, result] : results) {
         values[name] = result->_value.value;
      }
      return values;
   }

   // Declared before map, whose initializer uses it.
   const Ref<Registry> registry = MakeRef<RegistryImpl>();
   const Ref<PublishedAccumulatorMap> map = MakeRef<PublishedAccumulatorMap>(registry.Get());
};

Values GetRecorded(const LwStatsBuilderImpl& builder) {
   DescribedValues described;
   for (const auto& [name, accumulator] : builder.GetMap()) {
      EXPECT_EQ(accumulator->GetName(), name);
      accumulator->GetValues(described);
   }
   Values values;
   for (const auto& [metadata, value] : described) {
      values[metadata->_name] = value.value;
   }
   return values;
}

// What it remembers of earlier scopes shows nowhere: it does what a new builder for each scope
// does.
TEST(ThreadStatsBuilder, RecordsLikeANewBuilderInEachScope) {
   std::mt19937 random(1);
   const auto oneIn = [&](uint32_t number) { return random() % number == 0; };
   const PublishedMap ours, expected;
   Factory<LwCounter> counters;
   Factory<LwMeterAccumulator> meters;
   ThreadStatsBuilder builder;
   for (int scope = 0; scope < 1000; ++scope) {
      LwStatsBuilderImpl plain;
      const auto both = [&](auto&& action) {
         action(static_cast<LwStatsBuilder&>(builder));
         action(plain);
      };
      const uint32_t first = random() % 40;
      for (uint32_t i = 0; i < 6; ++i) {
         // The 40 names are more than the builder remembers, and the 6 neighbours from first on
         // make repeats likely. With first 38 and an offset of 5, 43 % 40 gives N3.
         const std::string name = "N" + std::to_string((first + random() % 6) % 40);
         const int64_t value = random() % 100;
         if (oneIn(20)) {
            both([&](auto& to) { to.Insert(name, value, counters); });
         } else if (oneIn(20)) {
            const auto counter = MakeRef<LwCounter>(value);
            both([&](auto& to) {
               try {
                  to.Insert(name, counter.Get(), counters);
               } catch (const TypeMismatchException&) {  // there is a meter
               }
            });
         } else if (oneIn(200)) {
            both([&](auto& to) { to.Insert(name, value, meters); });
         } else {
            // Sampling through the returned pointer shows that it leads to the recorded entry: for
            // a counter, a value of 5 adds 6.
            both([&](auto& to) { to.Insert(name, value)->Sample(1); });
         }
         if (oneIn(20)) {
            // Nothing pops this path; MergeInto has to return to "/" by itself.
            both([&](auto& to) { to.Push("Path"); });
         }
         if (oneIn(50)) {
            // A look in mid-scope must include the counters kept aside, and recording goes on
            // after it.
            ASSERT_EQ(GetRecorded(builder), GetRecorded(plain));
         }
      }
      if (oneIn(50)) {
         const std::string name = "/N" + std::to_string(first);
         // The builder may still know the removed counter and must not go on adding to it.
         ours.map->Remove(name);
         expected.map->Remove(name);
      }
      builder.MergeInto(ours.map.Get());
      expected.map->Merge(plain);
      ASSERT_EQ(builder.GetContext(), "/");
      ASSERT_EQ(ours.GetPublished(), expected.GetPublished()) << scope;
   }
}

}  // namespace
