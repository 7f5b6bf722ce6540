#pragma once

#include <string>

#include "tarvex/core/exception.h"

// The ends that lower folders call. Their bodies stand in crash/exit.cpp, with the other ways to
// end a process.
namespace Tarvex {

// For impossible states and fatal conditions: leaves a core dump, logs the message or exception
// with a back trace, calls the exit handler and ends the process with code 255.
[[noreturn]] TARVEX_API void PanicExit(const char* message);
[[noreturn]] TARVEX_API void PanicExit(const std::string& message);
[[noreturn]] TARVEX_API void PanicExit(const Throwable& exception);

namespace System {

// Calls the exit handler and ends the process with code 255.
[[noreturn]] TARVEX_API void TerminateAfterExitHook();

}  // namespace System
}  // namespace Tarvex
