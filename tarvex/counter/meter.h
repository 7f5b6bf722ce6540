#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::PerfCounter {

// Sums of years may pass the limits of the type: they wrap.
constexpr int64_t WrappingAdd(int64_t first, int64_t second) {
   return static_cast<int64_t>(static_cast<uint64_t>(first) + static_cast<uint64_t>(second));
}

// The summary of a stream of samples.
struct TARVEX_API MeterValues {
   void Sample(int64_t sample) {
      numSamples = WrappingAdd(numSamples, 1);
      total = WrappingAdd(total, sample);
      if (numSamples == 1) {
         min = max = mean = sample;
      } else {
         min = std::min(min, sample);
         max = std::max(max, sample);
         UpdateMean();
      }
   }
   void Merge(const MeterValues& other);
   void UpdateMean();
   // In the order of Meter::CounterNames.
   std::array<int64_t, 5> InOrder() const { return {total, numSamples, min, max, mean}; }
   bool operator==(const MeterValues&) const = default;

   int64_t total = 0;
   int64_t numSamples = 0;
   int64_t min = 0;
   int64_t max = 0;
   int64_t mean = 0;
};

// The values of a meter, for classes that fill them. Not synchronised.
class TARVEX_API Meter : public virtual Object {
public:
   enum Counter : int32_t { kTotal = 0, kNumSamples = 1, kMin = 2, kMax = 3, kMean = 4 };
   // What follows the meter's name and "/" in the names of its counters.
   static constexpr const char* CounterNames[] = {"total", "numSamples", "min", "max", "mean"};

   Meter() = default;
   explicit Meter(int64_t initial) : _values{initial, 0, initial, initial, initial} {}

   int64_t GetTotal() const { return _values.total; }
   int64_t GetNumSamples() const { return _values.numSamples; }
   int64_t GetMin() const { return _values.min; }
   int64_t GetMax() const { return _values.max; }
   int64_t GetMean() const { return _values.mean; }

   bool Equals(const Meter* other) const { return _values == other->_values; }
   std::string ToString() const override;

protected:
   ~Meter() = default;

   MeterValues _values;
};

}  // namespace Tarvex::PerfCounter
