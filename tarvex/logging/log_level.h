/*
 * Declares the lookup that turns a log level into its name.
 */
#pragma once

#include <string>

#include "tarvex/core/logger.h"

namespace Tarvex::Service {

const std::string& GetLogLevelName(Logger::LogLevel level);

}  // namespace Tarvex::Service
