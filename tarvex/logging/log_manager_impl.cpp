/*
 * Keeps the registered loggers and the level settings under one mutex. A new setting is stored and
 * applied at once to the loggers that are there; RegisterLogger replays the stored settings on a
 * newcomer, so both orders of events give a logger its level. Configure feeds settings from a
 * configuration through the same SetLogLevel.
 */
#include "tarvex/logging/log_manager_impl.h"

#include <algorithm>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/system_factory.h"

namespace Tarvex::Service {

using System::Synchronized;

// Constant initialization comes before any dynamic one, so it cannot overwrite the pointer that
// the constructor stores.
constinit LogManager* LogManager::sInstance = nullptr;

LogManagerImpl& LogManagerImpl::Get() {
   static LogManagerImpl& manager = *new LogManagerImpl;
   return manager;
}

LogManagerImpl::LogManagerImpl() {
   System::GetSystemFactorySafe()->CreateSimpleMutex(_mutex);
   sInstance = this;
}

void LogManagerImpl::SetLogLevel(const std::string& name, const std::string& levelName,
                                 bool prefix) {
   Logger::LogLevel level;
   if (!GetLogLevelByName(levelName, level)) {
      return;
   }
   const Synchronized hold(_mutex);
   if (prefix) {
      // The new prefix goes last and covers these names, so the old settings could decide nothing
      // more. Setting "MgrNet" drops "MgrNet" and "MgrNet.Client" but keeps "Mgr" and the exact
      // settings.
      std::erase_if(_settings, [&](const Setting& setting) {
         return setting.prefix && setting.name.starts_with(name);
      });
      _settings.push_back({name, true, level});
      for (const auto& [loggerName, logger] : _loggers) {
         // A logger with an exact setting is changed here too; the exact setting wins only when a
         // logger registers.
         if (loggerName.starts_with(name) && logger->GetLevel() != Logger::kQuiet) {
            logger->SetLevel(level);
         }
      }
   } else {
      const auto known = std::find_if(
            _settings.begin(), _settings.end(),
            [&](const Setting& setting) { return !setting.prefix && setting.name == name; });
      if (known != _settings.end()) {
         known->level = level;
      } else {
         _settings.push_back({name, false, level});
      }
      // The null address sorts before the real ones, so the walk starts at the first logger of
      // this name. Quiet loggers are not spared here.
      for (auto entry = _loggers.lower_bound({name, nullptr});
           entry != _loggers.end() && entry->first == name; ++entry) {
         entry->second->SetLevel(level);
      }
   }
}

void LogManagerImpl::SetLevelOfAll(Logger::LogLevel level) {
   const Synchronized hold(_mutex);
   for (const auto& [name, logger] : _loggers) {
      if (logger->GetLevel() != Logger::kQuiet) {
         logger->SetLevel(level);
      }
   }
}

void LogManagerImpl::Configure(Config* config) {
   if (!config) {
      return;
   }
   Ref<Config::View> root;
   config->GetRootView(root);
   std::vector<std::string> nodes;
   root->GetChildren("", "level", nodes);
   for (const std::string& node : nodes) {
      const auto name = FindSetting<std::string>(root.Get(), node + "/logName");
      const auto level = FindSetting<std::string>(root.Get(), node + "/logLevel");
      if (name && level) {
         const bool prefix = ReadSetting(root.Get(), node + "/prefix", false);
         // Parsed here just for the warning. SetLogLevel parses the text again and ignores a bad
         // one.
         if (Logger::LogLevel known; !GetLogLevelByName(*level, known)) {
            LogDefault(Logger::kWarning, "The setting %1/logLevel of '%2' is no log level: '%3'",
                       node, *name, *level);
         }
         SetLogLevel(*name, *level, prefix);
      }
   }
}

void LogManagerImpl::RemoveLogLevel(const std::string& name, bool prefix) {
   const Synchronized hold(_mutex);
   const auto found = std::find_if(_settings.begin(), _settings.end(), [&](const Setting& setting) {
      return setting.prefix == prefix && setting.name == name;
   });
   // One match at most: SetLogLevel updates an exact setting in place and erases an equal prefix
   // before it adds one.
   if (found != _settings.end()) {
      _settings.erase(found);
   }
}

std::vector<std::pair<std::string, std::string>> LogManagerImpl::GetLogLevels(
      const std::string& prefix) {
   std::vector<std::pair<std::string, std::string>> levels;
   {
      const Synchronized hold(_mutex);
      for (const auto& [name, logger] : _loggers) {
         if (name.starts_with(prefix)) {
            levels.emplace_back(name, logger->GetLevelByName());
         }
      }
   }
   // The set orders equal names by address. Sorting the pairs orders them by level name instead,
   // so the result does not depend on addresses.
   std::sort(levels.begin(), levels.end());
   return levels;
}

void LogManagerImpl::RegisterLogger(Logger* logger, const Logger* parent) {
   const std::string& name = logger->GetSubsystemName();
   const Synchronized hold(_mutex);
   if (parent) {
      // Whoever changes the levels of all finds this logger, or has changed its parent's before.
      logger->SetLevel(parent->GetLevel());
   }
   _loggers.emplace(name, logger);
   // Runs under the same lock as the insertion, so a concurrent SetLogLevel has either stored its
   // setting already or will find the logger. With the prefixes "Mgr" at error and then "MgrNet"
   // at warning, "MgrNet.Client" ends at warning.
   for (const Setting& setting : _settings) {
      if (setting.prefix && name.starts_with(setting.name)) {
         logger->SetLevel(setting.level);
      } else if (!setting.prefix && setting.name == name) {
         // The exact setting decides, whatever prefixes follow.
         logger->SetLevel(setting.level);
         return;
      }
   }
}

bool LogManagerImpl::UnregisterLogger(Logger* logger) {
   const Synchronized hold(_mutex);
   // The name is part of the key, so it must still be the one the logger was registered with.
   return _loggers.erase({logger->GetSubsystemName(), logger}) > 0;
}

}  // namespace Tarvex::Service
