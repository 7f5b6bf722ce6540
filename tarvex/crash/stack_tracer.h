#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/logger.h"

namespace Tarvex::Service {

// Logs when a scope is entered and left, and how long it took, indented by the thread's nesting.
// Costs next to nothing while tracing is off.
class TARVEX_API StackTracer {
public:
   explicit StackTracer(const char* name);
   // A copy logs an exit of its own.
   StackTracer(const StackTracer&) = default;
   StackTracer& operator=(const StackTracer&) = default;
   ~StackTracer();

   static void CreateLogger();
   static void DestroyLogger();

private:
   void StartLog(Logger* logger, uint64_t depth) const;
   void EndLog(Logger* logger, uint64_t depth) const;

   int64_t _threadId = 0;
   int64_t _startTime = 0;
   std::string _name;
   Ref<Logger> _logger;  // null when tracing was off
};

TARVEX_API void EnableStackTracing();
// Scopes that are open then still log their exit.
TARVEX_API void DisableStackTracing();

}  // namespace Tarvex::Service
