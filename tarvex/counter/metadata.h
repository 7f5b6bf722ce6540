#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::PerfCounter {

// The value of a counter; empty until it is given a number.
struct TARVEX_API Value {
   Value() = default;
   Value(bool isValid, int64_t number) : valid(isValid), value(number) {}

   // "NaN" when empty.
   std::string ToString() const;

   bool valid = false;
   int64_t value = -1;
};

inline constexpr uint32_t kAccumulating = 0;  // totals and sample counts
inline constexpr uint32_t kLevel = 1;         // minimum, maximum, mean, single samples

// Describes one counter. Never changes, so any thread may read it.
class TARVEX_API Metadata : public ObjectImpl {
public:
   Metadata(const std::string& name, uint32_t kind) : _name(name), _kind(kind) {}
   // A bound of -1 means none.
   Metadata(const std::string& name, uint32_t kind, int64_t lower, int64_t upper)
         : _name(name), _kind(kind), _lowerBound(true, lower), _upperBound(true, upper) {}

   std::string ToString() const override;

   const std::string _name;  // the full name, as in "/ThreadPool/Tarvex/BusyThreads/total"
   const uint32_t _kind;
   const Value _lowerBound;
   const Value _upperBound;
};

}  // namespace Tarvex::PerfCounter
