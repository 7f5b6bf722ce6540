#pragma once

#include <cstdint>
#include <string>

#include "tarvex/api.h"

namespace Tarvex::System {

TARVEX_API int64_t GetProcessID();
TARVEX_API std::string GetCurrentWorkingDirectory();
TARVEX_API void SetCurrentWorkingDirectory(const std::string& path);
// Microseconds; below 1000 it only gives up the rest of the time slice. Negative values return at
// once.
TARVEX_API void UncheckedSleep(int64_t microseconds);
TARVEX_API bool IsStdoutDiscarded();

}  // namespace Tarvex::System
