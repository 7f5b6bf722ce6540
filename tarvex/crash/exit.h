#pragma once

#include <cstdint>
#include <functional>

#include "tarvex/api.h"

namespace Tarvex::System {

// The last call before the process ends. May be set once; AlreadyExistsException after that.
TARVEX_API void SetExitHandler(const std::function<void()>& handler);
TARVEX_API void SetPellumExitHandler(void (*handler)());
// Calls the exit handler, flushes standard output and error, and ends the process with the code,
// without static destructors: pool threads may still run. When a thread panics meanwhile, the panic
// comes to its end first, and the code is 255.
[[noreturn]] TARVEX_API void QuickExit(int32_t code);
// For std::set_new_handler: an allocation that fails is a panic. The panic itself gets by without
// what it cannot have, and other threads that run out of memory wait for its end.
TARVEX_API void OutOfMemoryHandler();
// Room for a host's own hooks, zero at load. The library does not use it.
TARVEX_API void* DllMainHookRoot();

}  // namespace Tarvex::System
