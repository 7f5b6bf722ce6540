#pragma once

#include <cstdarg>

#include "tarvex/api.h"

// The end of the process for impossible states: writes a core dump, logs the message with a back
// trace and exits with code 255. The application layer defines both functions.
[[noreturn]] TARVEX_API void Panic(const char* format, ...) __attribute__((format(printf, 1, 2)));

namespace Tarvex {
[[noreturn]] TARVEX_API void Vpanic(const char* format, va_list arguments);
}

#define NOT_REACHED() Panic("NOT_REACHED %s:%d\n", __FILE_NAME__, __LINE__)
#define NOT_IMPLEMENTED() Panic("NOT_IMPLEMENTED %s:%d\n", __FILE_NAME__, __LINE__)
#define VERIFY(condition)                                  \
   do {                                                    \
      if (!(condition)) [[unlikely]] {                     \
         Panic("VERIFY %s:%d\n", __FILE_NAME__, __LINE__); \
      }                                                    \
   } while (0)
