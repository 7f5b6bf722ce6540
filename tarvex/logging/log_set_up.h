#pragma once

#include "tarvex/core/config.h"

namespace Tarvex::Service {

// Gives the default logger the writers and levels that the configuration's "log" names, and what
// has been logged so far. Settings that cannot be read, and logs that cannot be written, are
// reported in the log; a bad "log/name" throws.
void SetUpLogging(Config* config);

// Sends the flat layer's log to BaseLogFunc, unless the configuration says otherwise. In
// log_bridge.cpp.
void ConnectFlatLog(Config::View* root);

// For a start that has failed: without a log yet, what has been logged goes to standard error, and
// so does all that follows.
void LogToErrorOutput();

}  // namespace Tarvex::Service
