#pragma once

#include <cstdarg>

#include "tarvex/api.h"

// What every folder may say, down to the lowest: lib/log defines both. Formats are those of
// lib/string/format.h. A message begins with the name of the reporting function, a colon and a
// blank, and ends with a newline.
TARVEX_API void Log(const char* format, ...);
TARVEX_API void Warning(const char* format, ...);

// The end of the process for impossible states: writes a core dump, logs the message with a back
// trace and exits with code 255. The application layer defines both functions.
[[noreturn]] TARVEX_API void Panic(const char* format, ...) __attribute__((format(printf, 1, 2)));

namespace Tarvex {
[[noreturn]] TARVEX_API void Vpanic(const char* format, va_list arguments);
}
