#include "tarvex/core/app.h"

namespace Tarvex::Service {

// These live until the process ends: threads may still log and connect then.

DebugConfig& GetDebugConfig() {
   static DebugConfig* const config = new DebugConfig;
   return *config;
}

}  // namespace Tarvex::Service
