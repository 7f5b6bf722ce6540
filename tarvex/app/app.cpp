#include "tarvex/core/app.h"

namespace Tarvex::Service {

// These live until the process ends: threads may still log and connect then.

DebugConfig& GetDebugConfig() {
   static DebugConfig* const config = new DebugConfig;
   return *config;
}

TcpKeepAliveSettings& GetClientKeepAliveSettings() {
   static constinit TcpKeepAliveSettings settings;
   return settings;
}

TcpKeepAliveSettings& GetServerKeepAliveSettings() {
   static constinit TcpKeepAliveSettings settings;
   return settings;
}

}  // namespace Tarvex::Service
