#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::PerfCounter {

class FactoryBase;
class LwAccumulator;

// Collects named values under a path. Belongs to one thread at a time.
class TARVEX_API LwStatsBuilder {
public:
   // Appends the part "name='value'" to the current path.
   virtual void Push(const std::string& name, const std::string& value) = 0;
   virtual void Push(const std::string& name) = 0;
   virtual void Pop() = 0;
   // Opens a new, empty path on top of the current one.
   virtual void PushContext() = 0;
   virtual void PopContext() = 0;
   virtual std::string GetContext() = 0;
   virtual LwAccumulator* Insert(const std::string& name, LwAccumulator* accumulator,
                                 FactoryBase& factory) = 0;
   // Adds the value to the counter of that name.
   virtual LwAccumulator* Insert(const std::string& name, int64_t value) = 0;
   virtual LwAccumulator* Insert(const std::string& name, int64_t value, FactoryBase& factory) = 0;

protected:
   ~LwStatsBuilder() = default;
};

// Implemented by every object that reports statistics.
class TARVEX_API LwStatsProvider {
public:
   // Inserts the object's values; pops exactly what it pushed.
   virtual void GetStats(LwStatsBuilder& builder) = 0;

protected:
   ~LwStatsProvider() = default;
};

}  // namespace Tarvex::PerfCounter
