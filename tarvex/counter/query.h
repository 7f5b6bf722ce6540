#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "tarvex/counter/metadata.h"

namespace Tarvex::PerfCounter {

class TARVEX_API QueryResult : public ObjectImpl {
public:
   QueryResult(Ref<Metadata> metadata, Value value)
         : _metadata(std::move(metadata)), _value(value) {}

   std::string ToString() const override;

   const Ref<Metadata> _metadata;  // null when the query does not include it
   const Value _value;
};

using QueryResults = std::map<std::string, Ref<QueryResult>>;

// Selects counters and collects their values. It follows the registry: counters that are registered
// later are found by the next run. One thread at a time; different queries run in parallel.
class TARVEX_API Query : public virtual Object {
public:
   enum QueryOption : int32_t {
      IncludeMetadata = 0,  // results refer to their counters' descriptions
      FetchValues = 1,      // publishers are asked; otherwise all values are empty
   };

   // Both options are on at first. InvalidArgumentException for any other number.
   virtual bool GetOption(int32_t option) = 0;
   virtual void SetOption(int32_t option, bool value) = 0;
   // Adds a result for each counter selected, by name; an entry that is there already stays. What a
   // publisher throws ends the run. InvalidArgumentException for a regular expression that takes
   // too long.
   virtual void Execute(QueryResults& results) = 0;
};

}  // namespace Tarvex::PerfCounter
