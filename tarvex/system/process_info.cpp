#include "tarvex/system/process_info.h"

#include <chrono>
#include <filesystem>
#include <thread>

#include "tarvex/core/app_settings.h"
#include "tarvex/core/exception.h"
#include "tarvex/lib/file/path.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"

namespace Tarvex {

namespace System {

int64_t GetProcessID() {
   return Platform::GetProcessId();
}

std::string GetCurrentWorkingDirectory() {
   std::error_code error;
   const std::filesystem::path path = std::filesystem::current_path(error);
   if (error) {
      throw SystemException(Platform::ErrorFromErrno({error.value()}));
   }
   return path;
}

void SetCurrentWorkingDirectory(const std::string& path) {
   std::string native;
   Platform::FileStatus status;
   if (!Platform::ToNativePath(path, native) || !Platform::GetFileStatus(path, status)) {
      throw SystemException();
   }
   std::error_code error;
   std::filesystem::current_path(native, error);
   if (error) {
      throw SystemException(Platform::ErrorFromErrno({error.value()}));
   }
}

void UncheckedSleep(int64_t microseconds) {
   if (microseconds >= 1000) {
      std::this_thread::sleep_for(std::chrono::milliseconds(microseconds / 1000));
   } else if (microseconds >= 0) {
      std::this_thread::yield();
   }
}

bool IsStdoutDiscarded() {
   return false;
}

}  // namespace System

namespace Service {

namespace {

std::string GetDefaultPath(const char* key, char* (*standard)(const char*),
                           const std::string& fileName) {
   const Ref<Config::View> settings = GetAppSettings();
   std::string folder;
   if (key && settings && settings->Get(key, folder)) {
      const bool isComplete = folder.ends_with('/') || folder.ends_with('\\');
      return folder + (isComplete ? "" : "/") + fileName;
   }
   return TakeText(standard(fileName.c_str()));
}

}  // namespace

std::string GetDefaultConfigPath(const std::string& fileName) {
   return GetDefaultPath("defaultConfigPath", Util_GetProductAppDataFilePath, fileName);
}

std::string GetDefaultDataPath(const std::string& fileName) {
   return GetDefaultPath("defaultDataPath", Util_GetProductAppDataFilePath, fileName);
}

std::string GetDefaultInstallPath(const std::string& fileName) {
   return GetDefaultPath("defaultInstallPath", Util_GetInstallFilePath, fileName);
}

std::string GetDefaultLogPath(const std::string& fileName) {
   return GetDefaultPath("defaultLogPath", Util_GetLocalAppDataFilePath, fileName);
}

std::string GetHostSettingsPath(const std::string& fileName) {
   return GetDefaultPath(nullptr, Util_GetProductAppDataFilePath, fileName);
}

}  // namespace Service

}  // namespace Tarvex
