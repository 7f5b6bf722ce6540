#pragma once

#include <cstdint>

#include "tarvex/api.h"

namespace Tarvex {

// Writes a line of the flat layer's log (lib/log/log.h) through the library's loggers. May cut the
// line's newline off in place.
TARVEX_API void BaseLogFunc(int32_t level, char* line);

}  // namespace Tarvex
