/*
 * Tests the map for lookup by name, merging of builders, scopes of threads, and races between
 * adding and removing. Values are read back through a names query, so the checks see what the
 * registry hands out and not just what the table holds. The fixture gives each test a fresh map
 * and registry and clears the map at the end, because its entries would otherwise stay registered.
 * Only one test also uses the map of the process.
 */
#include "tarvex/counter/published_accumulator_map.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "tarvex/core/exception.h"
#include "tarvex/counter/registry_impl.h"

using namespace Tarvex;
using namespace Tarvex::PerfCounter;

namespace {

using TlsScope = PublishedAccumulatorMap::TlsScope;

class PublishedAccumulators : public testing::Test {
protected:
   ~PublishedAccumulators() override { _map->Clear(); }

   // What a query finds under the name, or -1.
   int64_t Published(const std::string& name) { return Published(name, _registry.Get()); }
   static int64_t Published(const std::string& name, Registry* registry) {
      Ref<Query> query;
      registry->CreateNamesQuery({name}, query);
      QueryResults results;
      query->Execute(results);
      return results.empty() ? -1 : results.begin()->second->_value.value;
   }

   Ref<Registry> _registry = MakeRef<RegistryImpl>();
   Ref<PublishedAccumulatorMap> _map = MakeRef<PublishedAccumulatorMap>(_registry.Get());
   Factory<LwCounter> _counters;
   Factory<LwMeterAccumulator> _meters;
};

TEST_F(PublishedAccumulators, AreFoundByNameAndPublished) {
   const auto added = _map->Add("/Requests", _meters);
   added->Sample(4);
   // The name is there already, so this factory is not used and the meter comes back.
   EXPECT_EQ(_map->Add("/Requests", _counters), added);
   EXPECT_EQ(_map->Find("/Requests"), added);
   EXPECT_FALSE(_map->Find("/Else"));
   EXPECT_EQ(Published("/Requests/max"), 4);

   EXPECT_THROW(added->Publish(_registry.Get()), InvalidStateException);
   added->Unpublish();
   EXPECT_EQ(Published("/Requests/max"), -1);
   EXPECT_THROW(added->Unpublish(), InvalidStateException);
   // Remove drops only what it can unpublish, so the accumulator has to be published again first.
   added->Publish(_registry.Get());

   _map->Remove("/Requests");
   // The second call finds no entry and does nothing.
   _map->Remove("/Requests");
   EXPECT_FALSE(_map->Find("/Requests"));
   EXPECT_EQ(Published("/Requests/max"), -1);
   // Neither the table nor the registry refers to it any more; the one reference left is the local
   // one.
   EXPECT_EQ(added->GetRefCount(), 1);
}

TEST_F(PublishedAccumulators, WorkWhenTheirNameCannotBePublished) {
   const auto unnamed = _map->Add("no path", _counters);
   EXPECT_FALSE(unnamed->IsPublished());
   LwStatsBuilderImpl builder;
   builder.Insert("Taken", 1);
   _map->Merge(builder);
   // Unpublishing fails, so the entry stays. Clear below takes it out regardless.
   _map->Remove("no path");
   EXPECT_EQ(_map->Find("no path"), unnamed);
   _map->Clear();
   EXPECT_FALSE(_map->Find("no path"));
   EXPECT_FALSE(_map->Find("/Taken"));
   EXPECT_EQ(Published("/Taken/total"), -1);
}

TEST_F(PublishedAccumulators, MergeWhatABuilderHolds) {
   Factory<LwHistoryMeterAccumulator> histories;
   for (int i = 0; i < 3; ++i) {
      LwStatsBuilderImpl builder;
      // The builder puts a "/" in front, so "Count" is published as "/Count/total".
      builder.Insert("Count", 2);
      // The first round creates a counter, into which the meters of the later rounds cannot be
      // merged.
      builder.Insert("Changing", 1, i == 0 ? static_cast<FactoryBase&>(_counters) : _meters);
      builder.Insert("History", 5, histories);
      builder.Insert("Meter", i, _meters);
      _map->Merge(builder);
   }
   // Three rounds of 2 make 6, and the largest of the samples 0, 1 and 2 is 2.
   EXPECT_EQ(Published("/Count/total"), 6);
   EXPECT_EQ(Published("/Meter/max"), 2);
   // Those that do not fit are left out.
   EXPECT_EQ(Published("/Changing/total"), 1);
   // The first history meter is taken over with its 5. The other two are refused, so the total is
   // not 15.
   EXPECT_EQ(Published("/History/total"), 5);
}

TEST_F(PublishedAccumulators, GetWhatThreadsRecordWhenTheOutermostScopeEnds) {
   std::thread([&] {
      TlsScope outer;
      {
         TlsScope inner;
         _map->GetTlsMapBuilder().Insert("X", 1);
      }
      // The inner scope has ended but the outer one has not, so nothing is merged yet.
      EXPECT_FALSE(_map->Find("/X"));
      _map->GetTlsMapBuilder().Insert("X", 1);
   }).join();
   EXPECT_EQ(Published("/X/total"), 2);

   const auto second = MakeRef<PublishedAccumulatorMap>(_registry.Get());
   {
      TlsScope scope;
      _map->GetTlsMapBuilder().Insert("X", 1);
      second->GetTlsMapBuilder().Insert("Y", 1);
   }
   { TlsScope nothingRecorded; }
   // One scope serves both maps: "/X" goes from 2 to 3, and "/Y" reaches the second map.
   EXPECT_EQ(Published("/X/total"), 3);
   EXPECT_EQ(Published("/Y/total"), 1);
   // The fixture clears only its own map.
   second->Clear();
}

TEST_F(PublishedAccumulators, LoseNothingBetweenThreads) {
   constexpr int kThreads = 4;
   constexpr int kScopes = 500;
   // Threads remember counters of the map of the process.
   for (const auto& [map, registry] :
        {std::pair(_map.Get(), _registry.Get()),
         std::pair(GetPublishedAccumulatorMap(), GetCounterRegistry())}) {
      std::atomic<int> running{kThreads};
      std::vector<std::thread> threads;
      for (int i = 0; i < kThreads; ++i) {
         threads.emplace_back([&, map = map] {
            for (int round = 0; round < kScopes; ++round) {
               TlsScope scope;
               map->GetTlsMapBuilder().Insert("Recorded", 1);
               map->GetTlsMapBuilder().Insert("Fleeting", 1);
               map->Add("/Direct", _meters)->Sample(round);
            }
            --running;
         });
      }
      while (running > 0) {
         Published("/Recorded/total", registry);
         // Each removal changes the count by which threads tell whether a remembered entry is
         // still there. "/Recorded" must not lose a sample when they look it up again.
         map->Remove("/Fleeting");
      }
      for (auto& thread : threads) {
         thread.join();
      }
      // 4 threads with 500 scopes each make 2000. The rounds run from 0 to 499, hence the maximum
      // below.
      EXPECT_EQ(Published("/Recorded/total", registry), kThreads * kScopes);
      EXPECT_EQ(Published("/Direct/numSamples", registry), kThreads * kScopes);
      EXPECT_EQ(Published("/Direct/max", registry), kScopes - 1);
      // The map of the process outlives the test, so its entries have to go here.
      map->Clear();
   }
}

// Whatever other threads are adding then, nothing stays behind in the registry.
TEST_F(PublishedAccumulators, ClearWhileOthersAdd) {
   std::atomic<bool> stop{false};
   std::vector<std::thread> threads;
   for (int i = 0; i < 3; ++i) {
      threads.emplace_back([&] {
         while (!stop) {
            _map->Add("/A", _counters);
            // Ends with each pass and merges "/B", so that Clear races with Merge as well as with
            // Add.
            TlsScope scope;
            _map->GetTlsMapBuilder().Insert("B", 1);
         }
      });
   }
   for (int i = 0; i < 500; ++i) {
      _map->Clear();
   }
   stop = true;
   for (auto& thread : threads) {
      thread.join();
   }
   // Entries may have been added after the last Clear of the loop. With the threads joined, this
   // one is final.
   _map->Clear();
   std::vector<std::string> names;
   _registry->ListCounters("/", names);
   EXPECT_EQ(names, std::vector<std::string>());
}

}  // namespace
