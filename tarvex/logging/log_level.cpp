/*
 * Translates between log levels and their names through one table. The position of a name is the
 * number of its level, so the table must keep the order of the enum.
 */
#include "tarvex/logging/log_level.h"

#include <algorithm>
#include <array>

namespace Tarvex::Service {

namespace {

using LevelNames = std::array<std::string, 8>;

// Never destroyed: threads may log while the process ends.
const LevelNames& GetLevelNames() {
   static const LevelNames& names =
         *new LevelNames{"none", "quiet", "panic", "error", "warning", "info", "verbose", "trivia"};
   return names;
}

}  // namespace

const std::string& GetLogLevelName(Logger::LogLevel level) {
   // Clamped so that a level out of range still gets a name: 9 gives "trivia".
   return GetLevelNames()[std::clamp<int32_t>(level, Logger::kNone, Logger::kTrivia)];
}

bool GetLogLevelByName(const std::string& name, Logger::LogLevel& level) {
   const LevelNames& names = GetLevelNames();
   const auto found = std::find(names.begin(), names.end(), name);
   // The level is left untouched here; ToLogLevel relies on that to keep its default.
   if (found == names.end()) {
      return false;
   }
   level = static_cast<Logger::LogLevel>(found - names.begin());
   return true;
}

Logger::LogLevel ToLogLevel(const std::string& name, Logger::LogLevel defaultLevel,
                            const char* where) {
   Logger::LogLevel level = defaultLevel;
   // An empty name means the default and is not reported. Neither is a wrong one when where is
   // null.
   if (!GetLogLevelByName(name, level) && !name.empty() && where) {
      LogDefault(Logger::kError, "Invalid log level '%1' in '%2', defaulting to '%3'", name, where,
                 GetLogLevelName(defaultLevel));
   }
   return level;
}

}  // namespace Tarvex::Service
