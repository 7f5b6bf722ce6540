#pragma once

#include <cstdint>

namespace Tarvex::Platform {

// Stores the calling thread's return addresses, innermost first, and returns their number, at most
// `limit`. Cheap enough for every exception. It follows the frame pointers, so that the stack ends
// where code without them has called: some system libraries, and hosts built without them.
int32_t CaptureStack(void** frames, int32_t limit);

// The same through all code, for a hundred times the price. Every address stands behind the
// instruction that ran, also where a signal has interrupted a function and no call has.
int32_t UnwindStack(void** frames, int32_t limit);

// The first capture of a thread allocates. After this call none does, so that a thread that is set
// up with it can capture inside a crash.
void PrepareStackCapture();

// Whether an address lies just below the calling thread's stack, where a stack that overflows runs
// into. For a thread that has called PrepareStackCapture.
bool IsBelowStack(const void* address);

}  // namespace Tarvex::Platform
