// Stand-ins for functions whose folders are still being written; each gives way to the real one.
#include <cstdarg>
#include <cstdio>

#include "tarvex/core/logger.h"

#define WEAK __attribute__((weak))

WEAK int Str_Snprintf(char* out, size_t size, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   const int length = vsnprintf(out, size, format, arguments);
   va_end(arguments);
   return length < static_cast<int>(size) ? length : -1;
}

namespace Tarvex {

WEAK void Detail::PrintXmlNode(Writer*, const Xml::Node*) {}

namespace Service {

WEAK Logger* GetDefaultLoggerSafe() {
   alignas(Logger) static char silent[sizeof(Logger)];
   return reinterpret_cast<Logger*>(silent);
}

WEAK void LogInternal(Logger*, Logger::LogLevel, const char*) {}
WEAK void LogInternal(Logger*, Logger::LogLevel, const char*, const PrintFormatter*, size_t) {}

}  // namespace Service
}  // namespace Tarvex
