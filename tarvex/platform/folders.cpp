#include "tarvex/platform/folders.h"

#include <unistd.h>

#include <cstdlib>

#include "tarvex/platform/error.h"
#include "tarvex/platform/identity.h"

namespace Tarvex::Platform {

namespace {

// An absolute path from the environment, or null. The environment speaks of the process's user: it
// says nothing about one whom the calling thread impersonates.
const char* FolderFromEnvironment(const char* variable) {
   const char* path = geteuid() == getuid() ? std::getenv(variable) : nullptr;
   return path && path[0] == '/' ? path : nullptr;
}

bool GetHome(std::string& path) {
   if (const char* home = FolderFromEnvironment("HOME")) {
      path = home;
      return true;
   }
   return (GetUserHome(geteuid(), path) && path.starts_with('/')) || Fail(kErrorPathNotFound);
}

// The rules of the XDG base directories: a relative path in the variable does not count.
bool GetUserFolder(const char* variable, const char* usual, std::string& path) {
   if (const char* set = FolderFromEnvironment(variable)) {
      path = set;
      return true;
   }
   if (!GetHome(path)) {
      return false;
   }
   path += usual;
   return true;
}

}  // namespace

bool GetDataFolder(DataFolder which, std::string& path) {
   if (which == DataFolder::kRoaming) {
      return GetUserFolder("XDG_CONFIG_HOME", "/.config", path);
   }
   if (which == DataFolder::kCommon && geteuid() == 0) {
      path = "/var/lib";
      return true;
   }
   return GetUserFolder("XDG_DATA_HOME", "/.local/share", path);
}

std::string GetTemporaryFolder(const char* usual) {
   const char* set = std::getenv("TMPDIR");
   return set && set[0] == '/' ? set : usual;
}

}  // namespace Tarvex::Platform
