#pragma once

#include <cstdint>

namespace Tarvex::Platform {

// Stores the calling thread's return addresses, innermost first, and returns their number, at most
// `limit`. Allocates nothing.
int32_t CaptureStack(void** frames, int32_t limit);

}  // namespace Tarvex::Platform
