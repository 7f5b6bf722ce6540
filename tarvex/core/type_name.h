#pragma once

#include <string>
#include <typeinfo>

namespace Tarvex {

// The name of a class as its source spells it.
std::string GetTypeName(const std::type_info& type);

}  // namespace Tarvex
