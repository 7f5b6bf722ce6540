/*
 * Works out the mean of a sample summary, merges two summaries and prints one.
 */
#include "tarvex/counter/meter.h"

#include "tarvex/core/print_formatter.h"

namespace Tarvex::PerfCounter {

void MeterValues::UpdateMean() {
   if (numSamples == 0) {
      mean = 0;
   } else if (numSamples == -1) {
      // The least number has no negative: dividing it would trap.
      mean = static_cast<int64_t>(-static_cast<uint64_t>(total));
   } else {
      // Truncates toward zero: -3 over 2 samples gives -1.
      mean = total / numSamples;
   }
}

void MeterValues::Merge(const MeterValues& other) {
   total = WrappingAdd(total, other.total);
   // The 0 of a target without samples is no real minimum and must not win over a 4.
   if (numSamples == 0 || other.min < min) {
      min = other.min;
   }
   if (numSamples == 0 || other.max > max) {
      max = other.max;
   }
   // Changed only now, since both tests above need the old count.
   numSamples = WrappingAdd(numSamples, other.numSamples);
   if (numSamples > 0) {
      UpdateMean();
   }
}

std::string Meter::ToString() const {
   return ASPrint(" total=%1 numSamples=%2 min=%3 max=%4 mean=%5", _values.total,
                  _values.numSamples, _values.min, _values.max, _values.mean);
}

}  // namespace Tarvex::PerfCounter
