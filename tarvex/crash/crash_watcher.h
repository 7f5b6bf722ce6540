#pragma once

#include <string>

#include "tarvex/api.h"

namespace Tarvex::System {

// Starts a program that watches this process from outside. Its arguments are this process's id, the
// folder of the core dumps and that of the logs. A watcher that does not start, or ends before this
// process, is logged as a warning. Always returns false.
TARVEX_API bool StartCrashWatcher(const std::string& watcherPath, const std::string& dumpPath,
                                  const std::string& logPath);

}  // namespace Tarvex::System
