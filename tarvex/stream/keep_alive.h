#pragma once

#include <cstdint>

#include "tarvex/api.h"

namespace Tarvex::Service {

// Keep-alive of TCP connections. Times are in microseconds. Start-up sets both, before other
// threads read them.
struct TcpKeepAliveSettings {
   bool isEnabled = false;
   int64_t idleTime = 0;
   int64_t probeTime = 0;
   int32_t probeCount = 0;
};
TARVEX_API TcpKeepAliveSettings& GetClientKeepAliveSettings();
TARVEX_API TcpKeepAliveSettings& GetServerKeepAliveSettings();

}  // namespace Tarvex::Service
