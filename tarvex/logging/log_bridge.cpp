/*
 * Carries lines from the flat layer's log into the library's loggers. ConnectFlatLog registers
 * BaseLogFunc as an output if the setting allows it. For each line, BaseLogFunc then picks a
 * logger by the text, maps the level, cuts a final newline and logs. Loggers found through the
 * route table are made on first use and shared by all threads from then on.
 */
#include "tarvex/logging/log_bridge.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <string_view>

#include "tarvex/core/logger.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/host/product_state.h"
#include "tarvex/lib/log/log.h"
#include "tarvex/logging/log_set_up.h"
#include "tarvex/system/thread.h"

namespace Tarvex {

using Service::Logger;

namespace {

Logger::LogLevel MapLevel(int32_t level) {
   switch (level) {
      case kLogPanic:
         return Logger::kPanic;
      case kLogError:
         return Logger::kError;
      case kLogWarning:
         return Logger::kWarning;
      case kLogVerbose:
         return Logger::kVerbose;
      case kLogTrivia:
         return Logger::kTrivia;
      default:
         // Levels past the last known one become trivia. Other values without a case, such as
         // those between two known levels, become info.
         return level > kLogTrivia ? Logger::kTrivia : Logger::kInfo;
   }
}

constexpr std::string_view kFileLibrary = "Platterlib";
constexpr uint32_t kProductWithFileLibrary = 2;

// Lines that begin so go to the logger of that name, made when the first one comes. Those without
// a name are dropped: they repeat by the thousand and say nothing.
struct Route {
   std::string_view prefix;
   const char* loggerName;
   StaticAtomicRef<Logger> logger;
};
// The first match wins, and the empty prefix matches any line, so it must stay last. A null name
// marks lines to drop.
constinit Route routes[] = {
      {"PLATTERLIB-", kFileLibrary.data(), {}},
      {"OvhdMem busMem PGAR is 2 level with", nullptr, {}},
      {"OvhdMem busMem PGAR is 1 level with", nullptr, {}},
      {"", "Libs", {}},
};

bool ContainsAny(std::string_view line, std::initializer_list<std::string_view> texts) {
   return std::any_of(texts.begin(), texts.end(),
                      [line](std::string_view text) { return line.find(text) != line.npos; });
}

// Null for a line that is dropped.
Ref<Logger> FindLogger(std::string_view line) {
   // Comes before the table, so a line that starts with "PLATTERLIB-" but names a ".quillet" file
   // goes to "unit".
   if (ContainsAny(line, {".quillet", ".cfg"})) {
      return Service::CreateLogger("unit");
   }
   for (Route& route : routes) {
      if (line.starts_with(route.prefix)) {
         Ref<Logger> logger = route.logger.Read();
         if (!logger && route.loggerName) {
            // Two threads may both find the route empty and make a logger. Reading it again gives
            // both the one that was stored.
            route.logger.SetIfEmpty(Service::CreateLogger(route.loggerName).Get());
            logger = route.logger.Read();
         }
         return logger;
      }
   }
   return nullptr;
}

// Lower case first, so "FAILED" matches "fail". The spaces around "not" keep words such as
// "another" from matching.
bool TellsOfFailure(std::string_view line) {
   return ContainsAny(StringUtil::ToLower(std::string(line)),
                      {"fail", "error", "incorrect ", "cannot ", " not "});
}

}  // namespace

void BaseLogFunc(int32_t flatLevel, char* line) {
   // A thread that ends has no loggers any more.
   if (!System::ThreadIsAttached()) {
      return;
   }
   try {
      const Ref<Logger> logger = FindLogger(line);
      if (!logger) {
         return;
      }
      Logger::LogLevel level = MapLevel(flatLevel);
      // On this product, the file library's lines drop to trivia whatever level they came with,
      // unless their text speaks of a failure.
      if (logger->GetSubsystemName() == kFileLibrary &&
          ProductState_IsProduct(kProductWithFileLibrary) && !TellsOfFailure(line)) {
         level = Logger::kTrivia;
      }
      const size_t length = strlen(line);
      if (length > 0 && line[length - 1] == '\n') {
         line[length - 1] = 0;
      }
      // The line is passed as an argument and not as the format, so a "%1" within it is printed as
      // it stands.
      LogTo(logger.Get(), level, "%1", line);
   } catch (...) {
      // Whoever logs cannot help it.
   }
}

namespace Service {

void ConnectFlatLog(Config::View* root) {
   if (ReadSetting(root, "tarvex/handleAshlarLogging", true)) {
      // Padded to five digits: build 42 gives "build-00042".
      const std::string build =
            ASPrint("build-%1", PrintFormatter(ProductState_GetBuildNumber(), "%05u"));
      Log_SetIdentity(ProductState_GetName(), ProductState_GetVersion(), build.c_str(),
                      ProductState_GetBuildType());
      // If registering fails, control falls through, so the log shows both the failure and the
      // closing "WILL NOT" line.
      if (Log_RegisterCustomOutput(0, BaseLogFunc, kLogInfo)) {
         LogDefault(Logger::kInfo, "The ashlar/lib logs WILL be handled by TarVex");
         return;
      }
      LogDefault(Logger::kInfo, "Log Facility initialization failed!");
   }
   LogDefault(Logger::kInfo, "The ashlar/lib logs WILL NOT be handled by TarVex");
}

}  // namespace Service
}  // namespace Tarvex
