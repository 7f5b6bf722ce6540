#include <set>
#include <string>

#include "tarvex/lib/file/file.h"
#include "tarvex/lib/file/path.h"
#include "tarvex/lib/host/product_state.h"
#include "tarvex/lib/log/log.h"
#include "tarvex/lib/memory/alloc.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/folders.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/settings.h"

using namespace Tarvex::Platform;

namespace {

constexpr char kMakerFolder[] = "Ostrel";
constexpr char kUsualProduct[] = "Ostrel Harborline";

bool ReadProductSetting(const char* name, std::string& value) {
   return ReadSetting(ProductState_GetRegistryPath(), name, value) && !value.empty();
}

char* JoinOptional(const char* directory, const char* name) {
   if (!directory) {
      return nullptr;
   }
   return name ? File_PathJoin(directory, name) : NewText(directory);
}

// The settings and data folders themselves may be missing in a new user's home. Only their owner
// may write to them, whatever the process's umask: programs trust what they find there. The user of
// a service often has no home, and may not make one: that is tried and told once.
bool EnsureWithParents(const std::string& path) {
   static auto& mutex = *new Mutex;
   static auto& refused = *new std::set<std::string>;
   if (File_IsDirectory(path.c_str())) {
      return true;
   }
   const MutexLock lock(mutex);
   if (refused.contains(path)) {
      return false;
   }
   CreateDirectories(path, 0755);
   if (File_IsDirectory(path.c_str())) {
      return true;
   }
   Log_Level(kLogVerbose, "%s: There is no folder %s, and it cannot be made.\n", __func__,
             path.c_str());
   refused.insert(path);
   return false;
}

}  // namespace

char* Util_GetCommonAppDataDir() {
   std::string base;
   if (!ReadProductSetting("AppDataPath", base) && !GetDataFolder(DataFolder::kCommon, base)) {
      return nullptr;
   }
   std::string directory = JoinPath(base, kMakerFolder);
   return EnsureWithParents(directory) ? NewText(directory) : nullptr;
}

char* Util_GetCommonAppDataFilePath(const char* name) {
   return JoinOptional(Util_Owned<>(Util_GetCommonAppDataDir()).get(), name);
}

char* Util_GetProductAppDataDir() {
   const Util_Owned<> common(Util_GetCommonAppDataDir());
   if (!common) {
      return nullptr;
   }
   std::string directory = JoinPath(common.get(), ProductState_GetName());
   return EnsureWithParents(directory) ? NewText(directory) : nullptr;
}

char* Util_GetProductAppDataFilePath(const char* name) {
   return JoinOptional(Util_Owned<>(Util_GetProductAppDataDir()).get(), name);
}

char* W32Util_GetAppDataPath() {
   std::string base;
   if (!GetDataFolder(DataFolder::kRoaming, base)) {
      return nullptr;
   }
   std::string directory = JoinPath(base, kMakerFolder);
   EnsureWithParents(directory);
   return NewText(directory);
}

char* Util_GetAppDataFilePath(const char* name) {
   return JoinOptional(Util_Owned<>(W32Util_GetAppDataPath()).get(), name);
}

char* Util_GetLocalAppDataFilePath(const char* name) {
   std::string base;
   if (!GetDataFolder(DataFolder::kLocal, base)) {
      return nullptr;
   }
   return JoinOptional(JoinPath(base, kMakerFolder).c_str(), name);
}

char* Util_GetInstallDir() {
   std::string directory;
   bool found = ReadProductSetting("InstallPath", directory);
   if (!found && !HasSettingsKey(ProductState_GetRegistryPath())) {
      const Util_Owned<> usual(ProductState_GetRegistryPathForName(kUsualProduct));
      found = ReadSetting(usual.get(), "InstallPath", directory) && !directory.empty();
   }
   if (!found) {
      return NewText("");
   }
   if (!IsPathSeparator(GetPathForm(directory), directory.back())) {
      directory += PathSeparator(directory);
   }
   return NewText(directory);
}

char* Util_GetInstallFilePath(const char* name) {
   const Util_Owned<> directory(Util_GetInstallDir());
   VERIFY(directory != nullptr);
   std::string path = directory.get();
   return NewText(path.empty() || !name ? path : path + name);
}
