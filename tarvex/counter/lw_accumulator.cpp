/*
 * Writes the state of counters and meters out as named values and folds one accumulator into
 * another. The history meter lists the five values of its base first and its kept samples after
 * them. A supported merge casts its argument before it changes anything, so a mismatch leaves the
 * target as it was.
 */
#include "tarvex/counter/lw_accumulator.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/report/panic.h"

namespace Tarvex::PerfCounter {

namespace {

template <typename Kind>
const Kind& As(const LwAccumulator* accumulator) {
   const auto* same = dynamic_cast<const Kind*>(accumulator);
   if (!same) {
      ThrowTypeMismatchException(typeid(Kind), typeid(*accumulator));
   }
   return *same;
}

void Append(DescribedValues& values, const std::string& name, uint32_t kind, int64_t value) {
   values.emplace_back(MakeRef<Metadata>(name, kind), Value(true, value));
}

}  // namespace

void LwCounter::GetValues(DescribedValues& values) {
   Append(values, GetName() + "/total", kAccumulating, GetTotal());
}

void LwCounter::Merge(LwAccumulator* other) {
   Sample(As<LwCounter>(other).GetTotal());
}

LwMeterAccumulator::LwMeterAccumulator(int64_t total, int64_t numSamples, int64_t min, int64_t max)
      : _values{total, numSamples, min, max, 0} {
   // The 0 above only fills the place of the mean, which follows from the rest: a total of 10 over
   // 2 samples gives 5.
   _values.UpdateMean();
}

void LwMeterAccumulator::GetValues(DescribedValues& values) {
   const auto numbers = _values.InOrder();
   for (size_t i = 0; i < numbers.size(); ++i) {
      // Indices 0 and 1, the total and the sample count, accumulate; 2 to 4 are levels.
      Append(values, StringUtil::StrCat(GetName(), "/", Meter::CounterNames[i]),
             i <= Meter::kNumSamples ? kAccumulating : kLevel, numbers[i]);
   }
}

void LwMeterAccumulator::Merge(LwAccumulator* other) {
   _values.Merge(As<LwMeterAccumulator>(other)._values);
}

void LwHistoryMeterAccumulator::Sample(int64_t sample) {
   LwMeterAccumulator::Sample(sample);
   // With a limit of 0 the size test below would hold for an empty deque, where pop_front is
   // undefined.
   if (_maxHistory == 0) {
      return;
   }
   if (_history.size() >= _maxHistory) {
      _history.pop_front();
   }
   _history.push_back(sample);
}

void LwHistoryMeterAccumulator::GetValues(DescribedValues& values) {
   LwMeterAccumulator::GetValues(values);
   for (size_t i = 0; i < _history.size(); ++i) {
      Append(values, ASPrint("%1/HIST_%2", GetName(), i), kLevel, _history[i]);
   }
}

void LwHistoryMeterAccumulator::Merge(LwAccumulator*) {
   NOT_REACHED();
}

}  // namespace Tarvex::PerfCounter
