/*
 * Formats counter values and metadata; of its own fields, metadata shows only the name.
 */
#include "tarvex/counter/metadata.h"

namespace Tarvex::PerfCounter {

std::string Value::ToString() const {
   return valid ? std::to_string(value) : "NaN";
}

std::string Metadata::ToString() const {
   return ObjectImpl::ToString() + " _name=" + _name;
}

}  // namespace Tarvex::PerfCounter
