/*
 * Lets threads share one accumulator and answers requests for its values. A plain counter takes
 * samples and the totals of other counters without the lock; the other kinds, and all reading of
 * values, go through it. Publish registers the descriptions that GetValues yields at that moment,
 * and CollectValues later matches fresh values to them by name.
 */
#include "tarvex/counter/published_accumulator.h"

#include <algorithm>
#include <typeinfo>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/system_factory.h"

namespace Tarvex::PerfCounter {

using System::Synchronized;

PublishedAccumulator::PublishedAccumulator(LwAccumulator* accumulator)
      : _accumulator(accumulator),
        // Not what derives from it, which may do more.
        _counter(typeid(*accumulator) == typeid(LwCounter) ? static_cast<LwCounter*>(accumulator)
                                                           : nullptr) {
   SetName(accumulator->GetName());
   System::GetSystemFactorySafe()->CreateSimpleMutex(_lock);
}

void PublishedAccumulator::SampleLocked(int64_t sample) {
   const Synchronized lock(_lock);
   _accumulator->Sample(sample);
}

void PublishedAccumulator::GetValues(DescribedValues& values) {
   const Synchronized lock(_lock);
   _accumulator->GetValues(values);
}

void PublishedAccumulator::Merge(LwAccumulator* other) {
   // A history meter cannot merge and would end the process, which a component that only records
   // per thread could not foresee.
   if (dynamic_cast<LwHistoryMeterAccumulator*>(_accumulator.Get())) {
      throw NotSupportedException();
   }
   // Merging a counter amounts to one sample of its total: 4 merged into 2 gives 6. Any other
   // source takes the locked path below.
   if (const auto* const counter = _counter ? dynamic_cast<LwCounter*>(other) : nullptr) {
      _counter->SampleShared(counter->GetTotal());
      return;
   }
   const Synchronized lock(_lock);
   _accumulator->Merge(other);
}

void PublishedAccumulator::Publish(Registry* registry) {
   DescribedValues values;
   GetValues(values);
   std::vector<Ref<Metadata>> counters;
   counters.reserve(values.size());
   for (const auto& [metadata, value] : values) {
      counters.push_back(metadata);
   }
   _publication.Publish(registry, counters, this);
}

void PublishedAccumulator::CollectValues(const std::vector<Ref<Metadata>>& counters,
                                         std::vector<Value>& values) {
   DescribedValues current;
   GetValues(current);
   // Pushes one value per requested counter, in the same order, because a query pairs them by
   // index. A name that is not found gets an empty value, or those after it would shift.
   for (const auto& counter : counters) {
      const auto found = std::find_if(current.begin(), current.end(), [&](const auto& value) {
         return value.first->_name == counter->_name;
      });
      values.push_back(found == current.end() ? Value() : found->second);
   }
}

}  // namespace Tarvex::PerfCounter
