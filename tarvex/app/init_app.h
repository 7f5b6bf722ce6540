#pragma once

#include <string>

#include "tarvex/core/app.h"

// The start of a process's application, which sockets, clients and timers need. Only once in a
// process: a second call throws AlreadyInitializedException, also after a first that failed. The
// thread that calls becomes a thread of the pool. A program that calls `daemon` does so before:
// threads do not follow into the child.
namespace Tarvex::Service {

// Without settings and plugins.
TARVEX_API void InitApp();
// The others also load, initialise and start the plugins that the configuration names. A missing
// file is an empty configuration; the log warns of it.
TARVEX_API void InitApp(Config* config);
TARVEX_API void InitApp(const std::string& configFile);
TARVEX_API void InitApp(Config* defaults, const std::string& configFile);
// For a log where the configuration names none.
TARVEX_API void InitApp(const std::string& configFile, const std::string& logDirectory,
                        const std::string& logName);

// For hosts that call App::Init themselves.
TARVEX_API void CreateApp();

// What log files and back traces say of the program. Call it before InitApp.
TARVEX_API void SetAppInfo(const AppInfo& info);
// Called when App::Init has succeeded, before plugins are loaded.
TARVEX_API void SetPellumPostInitAppCallback(void (*callback)());  // start_up.cpp

// A host that returns from main, without App::Shutdown or System::QuickExit, ends with exit code 0
// whatever it returns, and a warning says so. Start-up reads "tarvex/alertOnMissingQuickExit". In
// shutdown.cpp.
TARVEX_API void SetAlertOnMissingQuickExit(bool alert);
TARVEX_API bool GetAlertOnMissingQuickExit();

}  // namespace Tarvex::Service
