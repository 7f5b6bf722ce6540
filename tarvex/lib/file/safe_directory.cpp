#include "tarvex/lib/file/safe_directory.h"

#include <string>

#include "tarvex/lib/report/report.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"

using namespace Tarvex::Platform;

namespace {

constexpr char kAdministrators[] = "S-1-5-32-544";
constexpr char kMakerGroup[] = "__ostrel__";

}  // namespace

bool W32Util_GetCurrentUserSid(char** sid) {
   Identity identity = GetThreadIdentity();
   *sid = NewText(identity.IsAdministrator() ? kAdministrators
                                             : "S-1-22-1-" + std::to_string(identity.user));
   return true;
}

bool W32Util_GetLocalAdminGroupSid(char** sid) {
   *sid = NewText(kAdministrators);
   return true;
}

bool W32Util_GetOstrelGroupSid(char** sid) {
   Account group;
   *sid = nullptr;
   if (!FindGroup(kMakerGroup, group)) {
      Log("%s: LookupAccountNameW: %d\n", __func__, GetLastError());
      return false;
   }
   *sid = NewText("S-1-22-2-" + std::to_string(group.id));
   return true;
}

bool W32Util_IsAdminOrInOstrelGroup(const Identity* token, bool, char** error, bool* member) {
   Identity own;
   if (!token) {
      own = GetThreadIdentity();
      token = &own;
   }
   *error = nullptr;
   *member = token->IsAdministrator();
   Account group;
   if (*member) {
      return true;
   }
   if (!FindGroup(kMakerGroup, group)) {
      *error = NewText("Can't look up Ostrel User Group group: " + std::to_string(GetLastError()) +
                       '\n');
      return false;
   }
   *member = token->IsMember(group.id);
   return true;
}

bool W32Util_IsDirectorySafe(const char* path) {
   constexpr uint32_t kWritableByOthers = 0022;
   std::string directory(StripPathSeparators(path));
   FileStatus status;
   if (!GetFileStatus(directory, status, false) || status.type != FileType::kDirectory) {
      Log("%s: Failed directory attributes check, \"%s\"\n", __func__, directory.c_str());
      return false;
   }
   if (status.owner != GetThreadIdentity().user && status.owner != 0) {
      Log("%s: Failed owner SID match, \"%s\"\n", __func__, directory.c_str());
      return false;
   }
   if (status.mode & kWritableByOthers) {
      Log("%s: Failed cur user and admin ACE presence check, \"%s\"\n", __func__,
          directory.c_str());
      return false;
   }
   return true;
}

bool W32Util_MakeSafeDirectory(const char* path) {
   if (CreateDirectory(std::string(StripPathSeparators(path)), 0700)) {
      return true;
   }
   Log("%s: CreateDirectoryW failed: %d\n", __func__, GetLastError());
   return false;
}
