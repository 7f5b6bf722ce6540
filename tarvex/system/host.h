#pragma once

#include <string>

#include "tarvex/api.h"

namespace Tarvex::System {

// Empty when the host does not say.
TARVEX_API std::string GetHostName();
TARVEX_API std::string GetHostUuid();
TARVEX_API std::string GetCanonicalPath(const std::string& path);

}  // namespace Tarvex::System
