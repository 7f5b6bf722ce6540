#pragma once

#include <cstdint>
#include <string>

#include "tarvex/api.h"

namespace Tarvex::System {

TARVEX_API int64_t GetProcessID();
TARVEX_API std::string GetCurrentWorkingDirectory();
TARVEX_API void SetCurrentWorkingDirectory(const std::string& path);
// Microseconds; below 1000 it only gives up the rest of the time slice. Negative values return at
// once.
TARVEX_API void UncheckedSleep(int64_t microseconds);
TARVEX_API bool IsStdoutDiscarded();

}  // namespace Tarvex::System

namespace Tarvex::Service {

// Where a host looks for a file of each kind: in the folder that the application's configuration
// names ("defaultConfigPath" and so on), else in the product's. Empty when there is no such folder.
TARVEX_API std::string GetDefaultConfigPath(const std::string& fileName);
TARVEX_API std::string GetDefaultDataPath(const std::string& fileName);
TARVEX_API std::string GetDefaultInstallPath(const std::string& fileName);
TARVEX_API std::string GetDefaultLogPath(const std::string& fileName);
TARVEX_API std::string GetHostSettingsPath(const std::string& fileName);

}  // namespace Tarvex::Service
