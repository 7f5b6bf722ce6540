#pragma once

#include <string>
#include <typeinfo>

#include "tarvex/api.h"

namespace Tarvex {

// The name of a class as its source spells it.
TARVEX_API std::string GetTypeName(const std::type_info& type);

}  // namespace Tarvex
