#include "tarvex/lib/file/path.h"

#include <cstdlib>
#include <string>
#include <string_view>

#include "tarvex/lib/report/report.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/identity.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"

using namespace Tarvex::Platform;

namespace {

std::string_view TextOrEmpty(const char* text) {
   return text ? text : "";
}

void SetPart(char** part, std::string_view text) {
   if (part) {
      *part = NewText(text);
   }
}

void SplitAtName(std::string_view path, std::string_view& directory, std::string_view& base) {
   size_t separator = FindLastPathSeparator(path);
   if (separator == path.npos) {
      directory = {};
      base = path;
      return;
   }
   base = path.substr(separator + 1);
   directory = path.substr(0, separator);
   while (directory.size() > 1 && IsPathSeparator(GetPathForm(path), directory.back())) {
      directory.remove_suffix(1);
   }
   if (directory.empty()) {
      directory = path.substr(0, 1);
   }
}

std::string ExpandReference(std::string_view name, const char* whole) {
   std::string variable(name);
   if (const char* value = std::getenv(variable.c_str())) {
      return value;
   }
   if (Ascii_EqualIgnoringCase(name, "PID")) {
      return std::to_string(GetProcessId());
   }
   if (Ascii_EqualIgnoringCase(name, "USER")) {
      std::string user;
      return GetUserName(GetThreadIdentity().user, user) ? user : "unknown";
   }
   Log("Environment variable '%s' not defined in '%s'.\n", variable.c_str(), whole);
   return '$' + variable;
}

}  // namespace

bool Util_IsAbsolutePath(const char* path) {
   return path && IsAbsolutePath(path);
}

bool File_IsFullPath(const char* path) {
   return path && (IsAbsolutePath(path) || PathRootLength(path) == 1);
}

char* File_FullPath(const char* path) {
   std::string full = AbsolutePath(path ? path : ".");
   if (full.empty()) {
      Warning("FILE: %s:  _wfullpath failed on (%s): %d\n", __func__, path ? path : "(null)",
              GetLastError());
      return nullptr;
   }
   return NewText(full);
}

void File_SplitName(const char* path, char** volume, char** directory, char** base) {
   std::string_view text = TextOrEmpty(path);
   size_t volumeEnd = PathVolumeLength(text);
   size_t separator = FindLastPathSeparator(text);
   size_t baseStart = separator == text.npos ? 0 : separator + 1;
   if (baseStart < volumeEnd) {
      baseStart = text.size();
   }
   SetPart(volume, text.substr(0, volumeEnd));
   SetPart(directory, text.substr(volumeEnd, baseStart - volumeEnd));
   SetPart(base, text.substr(baseStart));
}

void File_GetPathName(const char* path, char** directory, char** base) {
   std::string_view directoryPart;
   std::string_view basePart;
   SplitAtName(TextOrEmpty(path), directoryPart, basePart);
   SetPart(directory, directoryPart);
   SetPart(base, basePart);
}

char* File_StripSlashes(const char* path) {
   return path ? NewText(StripPathSeparators(path)) : nullptr;
}

char* File_PathJoin(const char* directory, const char* name) {
   return NewText(JoinPath(TextOrEmpty(directory), TextOrEmpty(name)));
}

char* Util_ComposeSiblingFileName(const char* path, const char* name, const char* extension) {
   if (!path || (!name && !extension)) {
      Warning("invalid use of function\n");
      return nullptr;
   }
   std::string_view directory;
   std::string_view base;
   SplitAtName(path, directory, base);
   std::string result;
   if (!directory.empty() && directory != "." && !Util_IsAbsolutePath(name)) {
      result = directory;
      if (!IsPathSeparator(GetPathForm(path), result.back())) {
         result += PathSeparator(path);
      }
   }
   result += name ? std::string_view(name) : base.substr(0, base.rfind('.'));
   if (extension) {
      result.append(".").append(extension);
   }
   return NewText(result);
}

char* Util_ExpandString(const char* text) {
   constexpr int kMostChunks = 100;
   std::string_view rest = text;
   std::string result;
   for (int chunks = 1; !rest.empty(); ++chunks) {
      if (chunks == kMostChunks) {
         Log("%s: Filename \"%s\" has too many chunks.\n", __func__, text);
         return nullptr;
      }
      size_t end = rest.find('$');
      if (end == 0) {
         end = rest.find_first_not_of(
               "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz"
               "0123456789_",
               1);
         end = std::min(end, rest.size());
         result += end == 1 ? "$" : ExpandReference(rest.substr(1, end - 1), text);
      } else {
         end = std::min(end, rest.size());
         result += rest.substr(0, end);
      }
      rest.remove_prefix(end);
   }
   return NewText(result);
}

char* Util_GetCanonicalPath(const char* path) {
   if (!path || !*path) {
      return nullptr;
   }
   return IsNetworkPath(path) ? NewText(path) : W32Util_RobustGetLongPath(path);
}

char* W32Util_RobustGetLongPath(const char* path) {
   std::string_view text = TextOrEmpty(path);
   bool hasColon = text.size() > 2 && Ascii_IsLetter(text[0]) && text[1] == ':';
   if (text.empty() || (hasColon && !IsPathSeparator(PathForm::kDrive, text[2]))) {
      return nullptr;
   }
   std::string full = AbsolutePath(text);
   if (full.empty()) {
      Log("%s: Win32U_GetFullPathName failed\n", __func__);
      return nullptr;
   }
   if (full.size() > 1 && full[1] == ':') {
      full[0] = Ascii_ToUpper(full[0]);
   }
   return NewText(full);
}
