#pragma once

#include <string>
#include <utility>
#include <vector>

#include "tarvex/core/config.h"
#include "tarvex/core/logger.h"

namespace Tarvex::Service {

// Sets the levels of loggers by name and remembers each setting, so that loggers made later get it,
// too. Any thread may call it.
class TARVEX_API LogManager {
public:
   // Exists from the moment the library is loaded.
   static LogManager* sInstance;

   // With `prefix`, for every logger whose name begins with the name, except those that are quiet.
   // A text that is no level name changes nothing.
   virtual void SetLogLevel(const std::string& name, const std::string& levelName, bool prefix) = 0;
   // Applies each "level" node of the configuration: its "logName", "logLevel" and "prefix".
   virtual void Configure(Config* config) = 0;
   // Forgets a setting. The loggers keep their levels.
   virtual void RemoveLogLevel(const std::string& name, bool prefix) = 0;
   // The loggers whose names begin with the prefix and the names of their levels, sorted.
   virtual std::vector<std::pair<std::string, std::string>> GetLogLevels(
         const std::string& prefix) = 0;

protected:
   ~LogManager() = default;
};

}  // namespace Tarvex::Service
