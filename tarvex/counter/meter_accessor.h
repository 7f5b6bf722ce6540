#pragma once

#include <string>
#include <vector>

#include "tarvex/counter/meter.h"
#include "tarvex/counter/registry.h"

namespace Tarvex::PerfCounter {

// Reads a published meter by its name. One thread at a time.
class TARVEX_API MeterAccessor : public ObjectImpl, public virtual Meter {
public:
   MeterAccessor(Registry* registry, const std::string& name);

   // Takes over the current values; -1 for those that are not published.
   void Refresh();
   std::string ToString() const override;

private:
   const Ref<Registry> _registry;
   std::vector<std::string> _counterNames;  // in the order of Meter::CounterNames
   Ref<Query> _query;                       // made by the first refresh
};

}  // namespace Tarvex::PerfCounter
