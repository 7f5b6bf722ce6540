#pragma once

#include <cstddef>

namespace Tarvex::Platform {

// Fills the buffer from the system's cryptographic generator. False, with the last error set, when
// it has none to give. Safe to call from any thread.
bool FillRandom(void* buffer, size_t size);

}  // namespace Tarvex::Platform
