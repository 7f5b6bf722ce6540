/*
 * Keeps separate client and server settings, constant-initialized so that they can be used even
 * during static initialization.
 */
#include "tarvex/stream/keep_alive.h"

namespace Tarvex::Service {

TcpKeepAliveSettings& GetClientKeepAliveSettings() {
   static constinit TcpKeepAliveSettings settings;
   return settings;
}

TcpKeepAliveSettings& GetServerKeepAliveSettings() {
   static constinit TcpKeepAliveSettings settings;
   return settings;
}

}  // namespace Tarvex::Service
