#include "tarvex/platform/folders.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>
#include <vector>

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

namespace {

bool GetHome(std::string& path) {
   const char* home = std::getenv("HOME");
   if (home && home[0] == '/') {
      path = home;
      return true;
   }
   std::vector<char> buffer(16384);
   struct passwd record;
   struct passwd* found = nullptr;
   if (getpwuid_r(geteuid(), &record, buffer.data(), buffer.size(), &found) != 0 || !found) {
      return Fail(kErrorPathNotFound);
   }
   path = record.pw_dir;
   return true;
}

// The rules of the XDG base directories: a relative path in the variable does not count.
bool GetUserFolder(const char* variable, const char* usual, std::string& path) {
   const char* set = std::getenv(variable);
   if (set && set[0] == '/') {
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

std::string GetTemporaryFolder() {
   const char* set = std::getenv("TMPDIR");
   return set && set[0] == '/' ? set : "/tmp";
}

}  // namespace Tarvex::Platform
