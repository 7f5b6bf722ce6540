#pragma once

#include <string>

#include "tarvex/core/logger.h"

namespace Tarvex::System {

// The level of a warning about a server that others want to reach through this process: they can
// cause it as often as they like, so it is verbose when the same peer had the same fault within the
// last minute. `fault` is any text of its own.
Service::Logger::LogLevel GetPeerWarningLevel(const char* fault, const std::string& peer);

}  // namespace Tarvex::System
