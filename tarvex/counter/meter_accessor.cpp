/*
 * Reads a meter back from the registry by querying its five counter names and copying the results
 * into the inherited values.
 */
#include "tarvex/counter/meter_accessor.h"

#include "tarvex/core/string_util.h"

namespace Tarvex::PerfCounter {

MeterAccessor::MeterAccessor(Registry* registry, const std::string& name) : _registry(registry) {
   for (const char* counter : CounterNames) {
      _counterNames.push_back(StringUtil::StrCat(name, "/", counter));
   }
}

void MeterAccessor::Refresh() {
   // The names are fixed by the constructor, so one query serves all later refreshes.
   if (!_query) {
      _registry->CreateNamesQuery(_counterNames, _query);
   }
   QueryResults results;
   _query->Execute(results);
   const auto read = [&](Counter counter) {
      const auto entry = results.find(_counterNames[counter]);
      return entry == results.end() ? -1 : entry->second->_value.value;
   };
   // Fills the fields by position, so the order must stay that of MeterValues.
   _values = {read(kTotal), read(kNumSamples), read(kMin), read(kMax), read(kMean)};
}

std::string MeterAccessor::ToString() const {
   return ObjectImpl::ToString() + Meter::ToString();
}

}  // namespace Tarvex::PerfCounter
