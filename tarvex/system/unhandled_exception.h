#pragma once

#include "tarvex/core/logger.h"

namespace Tarvex::System {

// For the last handler on a thread, within its catch clause: logs the exception at panic level,
// with its back trace if it has one. `where` begins the line.
void LogUnhandledException(Service::Logger* logger, const char* where);

}  // namespace Tarvex::System
