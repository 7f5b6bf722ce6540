/*
 * Gathers samples under a lock and supplies the resulting values for the counters it has
 * published. The constructor describes all five counters, Publish offers the visible ones with
 * this object as their source, and CollectValues finds each requested counter among the
 * descriptions. Visibility has to be settled before Publish, as SetCounterVisible throws once the
 * meter is published.
 */
#include "tarvex/counter/meter_accumulator.h"

#include <algorithm>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/report/panic.h"

namespace Tarvex::PerfCounter {

using System::Synchronized;

// An empty Value holds -1, which Metadata takes for no bound.
MeterAccumulator::MeterAccumulator(Registry* registry, const std::string& name)
      : MeterAccumulator(registry, name, Value(true, 0), Value(), Value()) {}

MeterAccumulator::MeterAccumulator(Registry* registry, const std::string& name, Value initial,
                                   Value lower, Value upper)
      : Meter(initial.value),
        _registry(registry),
        _name(name),
        _lock(MakeRef<System::LockableObjectImpl>()) {
   const auto describe = [&](Counter counter, uint32_t kind, int64_t from, int64_t to) {
      _descriptions[counter].metadata =
            MakeRef<Metadata>(StringUtil::StrCat(name, "/", CounterNames[counter]), kind, from, to);
   };
   // The total gets no upper bound, as it can pass that of a single sample: two samples of 80 make
   // 160 where the limit is 100.
   describe(kTotal, kAccumulating, lower.value, -1);
   describe(kNumSamples, kAccumulating, 0, -1);
   describe(kMin, kLevel, lower.value, upper.value);
   describe(kMax, kLevel, lower.value, upper.value);
   describe(kMean, kLevel, lower.value, upper.value);
}

void MeterAccumulator::Sample(int64_t sample) {
   const Synchronized lock(_lock);
   _values.Sample(sample);
}

void MeterAccumulator::Publish() {
   std::vector<Ref<Metadata>> counters;
   for (const auto& description : _descriptions) {
      if (description.visible) {
         counters.push_back(description.metadata);
      }
   }
   _publication.Publish(_registry.Get(), counters, this);
}

void MeterAccumulator::SetCounterVisible(Counter counter, bool visible) {
   if (IsPublished()) {
      throw InvalidStateException();
   }
   if (counter < kTotal || counter > kMean) {
      NOT_REACHED();
   }
   _descriptions[counter].visible = visible;
}

void MeterAccumulator::CollectValues(const std::vector<Ref<Metadata>>& counters,
                                     std::vector<Value>& values) {
   // Held over the whole loop, so that all values returned together stem from the same samples.
   const Synchronized lock(_lock);
   const auto numbers = _values.InOrder();
   for (const auto& counter : counters) {
      const auto found =
            std::find_if(_descriptions.begin(), _descriptions.end(),
                         [&](const auto& description) { return description.metadata == counter; });
      if (found == _descriptions.end()) {
         // Values of the counters before the unknown one have been appended by then.
         throw InvalidArgumentException(counter->_name);
      }
      // The position among the descriptions is the Counter number, which is also the order of
      // InOrder: kMax is found at 3 and reads numbers[3].
      values.emplace_back(true, numbers[found - _descriptions.begin()]);
   }
}

std::string MeterAccumulator::ToString() const {
   const Synchronized lock(_lock);
   return ObjectImpl::ToString() + Meter::ToString();
}

}  // namespace Tarvex::PerfCounter
