// Stand-ins for functions whose folders are still being written; each gives way to the real one.
#include "tarvex/core/logger.h"

#define WEAK __attribute__((weak))

namespace Tarvex {

namespace Service {

WEAK Logger* GetDefaultLoggerSafe() {
   alignas(Logger) static char silent[sizeof(Logger)];
   return reinterpret_cast<Logger*>(silent);
}

WEAK const char* GetLogComponentName() {
   return "-";
}

WEAK void LogInternal(Logger*, Logger::LogLevel, const char*) {}
WEAK void LogInternal(Logger*, Logger::LogLevel, const char*, const PrintFormatter*, size_t) {}

}  // namespace Service
}  // namespace Tarvex
