/*
 * Samples a meter and reads it back by name through a registry, then checks which bounds a query
 * reports for it. Each test makes its own registry, so the names of one cannot clash with those of
 * another. The first test publishes twice, because visibility may change only in between. Both end
 * with Unpublish, which takes the meter out of the registry again.
 */
#include <gtest/gtest.h>

#include "tarvex/core/exception.h"
#include "tarvex/counter/meter_accessor.h"
#include "tarvex/counter/meter_accumulator.h"
#include "tarvex/counter/registry_impl.h"

using namespace Tarvex;
using namespace Tarvex::PerfCounter;

namespace {

TEST(Meter, IsPublishedAndReadByName) {
   const auto registry = MakeRef<RegistryImpl>();
   const auto meter = MakeRef<MeterAccumulator>(registry.Get(), "/App/Requests");
   const auto reader = MakeRef<MeterAccessor>(registry.Get(), "/App/Requests");
   const auto read = [&] {
      reader->Refresh();
      return reader->Meter::ToString();
   };
   // Nothing has the name yet, so the reader shows -1 throughout.
   EXPECT_EQ(read(), " total=-1 numSamples=-1 min=-1 max=-1 mean=-1");

   meter->Publish();
   for (const int64_t sample : {9, 4, 8}) {
      meter->Sample(sample);
   }
   // 9 + 4 + 8 is 21, and 21 / 3 gives the mean of 7.
   EXPECT_EQ(read(), " total=21 numSamples=3 min=4 max=9 mean=7");
   EXPECT_TRUE(reader->Equals(meter.Get()));
   EXPECT_TRUE(meter->ToString().ends_with("] total=21 numSamples=3 min=4 max=9 mean=7"));

   EXPECT_THROW(meter->Publish(), InvalidStateException);
   EXPECT_THROW(meter->SetCounterVisible(Meter::kMin, false), InvalidStateException);
   meter->Unpublish();
   EXPECT_THROW(meter->Unpublish(), InvalidStateException);
   meter->SetCounterVisible(Meter::kMin, false);
   meter->Publish();
   std::vector<std::string> names;
   registry->ListCounters("/App/Requests/", names);
   EXPECT_EQ(names.size(), 4u);
   // The values outlast Unpublish; only min, which is no longer registered, reads as -1.
   EXPECT_EQ(read(), " total=21 numSamples=3 min=-1 max=9 mean=7");
   meter->Unpublish();
}

TEST(Meter, DeclaresItsBounds) {
   const auto registry = MakeRef<RegistryImpl>();
   const auto meter = MakeRef<MeterAccumulator>(registry.Get(), "/M", Value(true, 5),
                                                Value(true, 2), Value(true, 8));
   // Without a sample, all but numSamples show the initial value.
   EXPECT_EQ(meter->Meter::ToString(), " total=5 numSamples=0 min=5 max=5 mean=5");
   meter->Publish();
   Ref<Query> query;
   registry->CreateRegexQuery("", true, query);
   QueryResults results;
   query->Execute(results);
   std::string bounds;
   for (const auto& [name, result] : results) {
      const Metadata& metadata = *result->_metadata;
      bounds += name + " " + std::to_string(metadata._kind) + " " +
                metadata._lowerBound.ToString() + " " + metadata._upperBound.ToString() + "\n";
   }
   // Here -1 stands for no bound: total has the lower bound but no upper one, and numSamples
   // starts at 0 whatever the meter's bounds are.
   EXPECT_EQ(bounds,
             "/M/max 1 2 8\n/M/mean 1 2 8\n/M/min 1 2 8\n/M/numSamples 0 0 -1\n/M/total 0 2 -1\n");

   std::vector<Value> values;
   // This description is refused although its name is that of a published counter.
   EXPECT_THROW(meter->CollectValues({MakeRef<Metadata>("/M/max", kLevel)}, values),
                InvalidArgumentException);
   meter->Unpublish();
}

}  // namespace
