#pragma once

#include <set>
#include <string>
#include <utility>
#include <vector>

#include "tarvex/core/lockable.h"
#include "tarvex/logging/log_manager.h"

namespace Tarvex::Service {

class LogManagerImpl final : public LogManager {
public:
   // Made on first use and never destroyed.
   static LogManagerImpl& Get();

   void SetLogLevel(const std::string& name, const std::string& levelName, bool prefix) override;
   void Configure(Config* config) override;
   // Of all loggers that there are, but the quiet ones. Those to come are not concerned.
   void SetLevelOfAll(Logger::LogLevel level);
   void RemoveLogLevel(const std::string& name, bool prefix) override;
   std::vector<std::pair<std::string, std::string>> GetLogLevels(
         const std::string& prefix) override;

   // Every logger registers itself while it lives, and gets the level that is set for its name,
   // else that of its parent.
   void RegisterLogger(Logger* logger, const Logger* parent);
   // False when it is not registered.
   bool UnregisterLogger(Logger* logger);

private:
   struct Setting {
      std::string name;
      bool prefix;
      Logger::LogLevel level;
   };

   LogManagerImpl();

   Ref<System::LockableObject> _mutex;
   // By name and then by address: thousands may have one name, and each is to leave at once.
   std::set<std::pair<std::string, Logger*>> _loggers TARVEX_GUARDED_BY(_mutex);
   std::vector<Setting> _settings TARVEX_GUARDED_BY(_mutex);  // later ones decide
};

}  // namespace Tarvex::Service
