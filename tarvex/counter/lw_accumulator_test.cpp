/*
 * Feeds accumulators from tables of start values, samples and merge partners, and compares all
 * they report as one line of text. Such a line covers the order, kind and word of each value
 * besides its number, so adding or reordering values in GetValues breaks the expectations. The end
 * checks that a merge of different kinds throws.
 */
#include "tarvex/counter/lw_accumulator.h"

#include <gtest/gtest.h>

#include <limits>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::PerfCounter;

namespace {

// The ends of the range, where adding one or negating wraps around.
constexpr int64_t kLeast = std::numeric_limits<int64_t>::min();
constexpr int64_t kGreatest = std::numeric_limits<int64_t>::max();

// The values as "word=number", and their kinds' numbers in front of them.
std::string Text(LwAccumulator& accumulator) {
   DescribedValues values;
   // The "/N/" this leads to is three characters long, which is what substr(3) cuts off below.
   accumulator.SetName("/N");
   accumulator.GetValues(values);
   std::string text;
   for (const auto& [metadata, value] : values) {
      EXPECT_TRUE(metadata->_name.starts_with("/N/"));
      EXPECT_TRUE(value.valid);
      // A value named "/N/min" of kind 1 with the number -2 becomes "1:min=-2".
      text += (text.empty() ? "" : " ") + std::to_string(metadata->_kind) + ":" +
              metadata->_name.substr(3) + "=" + std::to_string(value.value);
   }
   return text;
}

// Returns the base type, so that one table can hold counters and both sorts of meters.
template <typename Kind, typename... Arguments>
Ref<LwAccumulator> Make(Arguments... arguments) {
   return Ref<LwAccumulator>(new Kind(arguments...));
}

// Means are truncated toward zero: -1 and -2 give -3 / 2 = -1. Of six samples, the default history
// of 4 drops 1 and 2 and keeps 3 to 6, while the mean still covers all: 21 / 6 = 3.
TEST(LwAccumulator, FoldsSamples) {
   const struct {
      Ref<LwAccumulator> accumulator;
      std::vector<int64_t> samples;
      const char* expected;
   } cases[] = {
         {Make<LwCounter>(), {}, "0:total=0"},
         {Make<LwCounter>(5), {1, -2}, "0:total=4"},
         {Make<LwCounter>(kGreatest), {1}, "0:total=-9223372036854775808"},
         {Make<LwMeterAccumulator>(), {}, "0:total=0 0:numSamples=0 1:min=0 1:max=0 1:mean=0"},
         {Make<LwMeterAccumulator>(), {7}, "0:total=7 0:numSamples=1 1:min=7 1:max=7 1:mean=7"},
         {Make<LwMeterAccumulator>(),
          {-1, -2},
          "0:total=-3 0:numSamples=2 1:min=-2 1:max=-1 1:mean=-1"},
         // The first sample replaces the start values.
         {Make<LwMeterAccumulator>(0, 0, 1, 100),
          {50},
          "0:total=50 0:numSamples=1 1:min=50 1:max=50 1:mean=50"},
         {Make<LwMeterAccumulator>(kLeast, -1, 0, 0),
          {},
          "0:total=-9223372036854775808 0:numSamples=-1 1:min=0 1:max=0 "
          "1:mean=-9223372036854775808"},
         {Make<LwHistoryMeterAccumulator>(),
          {1, 2, 3, 4, 5, 6},
          "0:total=21 0:numSamples=6 1:min=1 1:max=6 1:mean=3 "
          "1:HIST_0=3 1:HIST_1=4 1:HIST_2=5 1:HIST_3=6"},
         {Make<LwHistoryMeterAccumulator>(10, 2, 4, 6, 1),
          {},
          "0:total=10 0:numSamples=2 1:min=4 1:max=6 1:mean=5"},
         {Make<LwHistoryMeterAccumulator>(10, 2, 4, 6, 0),
          {2},
          "0:total=12 0:numSamples=3 1:min=2 1:max=6 1:mean=4"},
   };
   for (const auto& test : cases) {
      // Rows without samples show what the constructor alone sets up.
      for (const int64_t sample : test.samples) {
         test.accumulator->Sample(sample);
      }
      EXPECT_EQ(Text(*test.accumulator), test.expected);
   }
}

// Totals and sample counts add up and the mean is worked out anew: 12 over 2 and 9 over 1 give 21
// / 3 = 7, not the average of the means 6 and 9.
TEST(LwAccumulator, MergesItsOwnKind) {
   const struct {
      Ref<LwAccumulator> target;
      Ref<LwAccumulator> other;
      const char* expected;
   } cases[] = {
         {Make<LwCounter>(3), Make<LwCounter>(4), "0:total=7"},
         {Make<LwMeterAccumulator>(12, 2, 5, 7), Make<LwMeterAccumulator>(9, 1, 9, 9),
          "0:total=21 0:numSamples=3 1:min=5 1:max=9 1:mean=7"},
         {Make<LwMeterAccumulator>(), Make<LwHistoryMeterAccumulator>(10, 2, 4, 6, 4),
          "0:total=10 0:numSamples=2 1:min=4 1:max=6 1:mean=5"},
         {Make<LwMeterAccumulator>(12, 2, 5, 7), Make<LwMeterAccumulator>(),
          "0:total=12 0:numSamples=2 1:min=0 1:max=7 1:mean=6"},
   };
   for (const auto& test : cases) {
      test.target->Merge(test.other.Get());
      EXPECT_EQ(Text(*test.target), test.expected);
   }

   const auto counter = Make<LwCounter>(3);
   const auto meter = Make<LwMeterAccumulator>(1, 1, 1, 1);
   // Neither class derives from the other, so the cast fails both ways.
   EXPECT_THROW(counter->Merge(meter.Get()), TypeMismatchException);
   EXPECT_THROW(meter->Merge(counter.Get()), TypeMismatchException);
   // The failed merge must not have touched the total.
   EXPECT_EQ(Text(*counter), "0:total=3");
}

}  // namespace
