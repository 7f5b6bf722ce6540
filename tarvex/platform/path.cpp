/*
 * Takes paths apart, joins and folds them as text, and turns drive paths into native ones.
 * GetPathForm decides whether a backslash separates, and PathRootLength gives the front part that
 * stripping and splitting never cut into; most other functions build on these two. AbsolutePath
 * also asks the file system, through FoldAbsolute, because a ".." after a link leads to the parent
 * of the link's target. The shared state is the drive table, which ToNativePath reads under a
 * shared lock and MapDrive changes under an exclusive one.
 */
#include "tarvex/platform/path.h"

#include <unistd.h>

#include <array>
#include <climits>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"

namespace Tarvex::Platform {

namespace {

constexpr std::string_view kLongPrefix = R"(\\?\)";
constexpr std::string_view kLongNetworkPrefix = R"(\\?\UNC\)";
constexpr std::string_view kDevicePrefix = R"(\\.\)";
constexpr size_t kDrivePathLimit = 260;

struct DriveTable {
   // Guards `directories`, in which an empty string means that the drive does not exist.
   std::shared_mutex mutex;
   std::array<std::string, 26> directories;

   DriveTable() { directories['C' - 'A'] = "/"; }
};

DriveTable& Drives() {
   // Never destroyed, so that code running while the process exits can still look up a drive.
   static DriveTable& table = *new DriveTable;
   return table;
}

int DriveIndex(char letter) {
   if (letter >= 'a' && letter <= 'z') {
      return letter - 'a';
   }
   return letter >= 'A' && letter <= 'Z' ? letter - 'A' : -1;
}

bool IsEither(char character) {
   return character == '/' || character == '\\';
}

// "C:" and "C:/a" qualify, but "C:a" does not: without a separator after the colon it is an
// ordinary name.
bool BeginsWithDrive(std::string_view path) {
   return path.size() >= 2 && DriveIndex(path[0]) >= 0 && path[1] == ':' &&
          (path.size() == 2 || IsEither(path[2]));
}

size_t EndOfComponent(std::string_view path, size_t from) {
   while (from < path.size() && !IsEither(path[from])) {
      ++from;
   }
   return from;
}

// The root of \\server\share\..., whose names begin at `from`.
size_t NetworkRootLength(std::string_view path, size_t from) {
   // For "\\server\share\a" and `from` 2, the server ends at 8 and the share at 14, so the root
   // with its separator is 15 long.
   size_t end = EndOfComponent(path, from);
   if (end < path.size()) {
      end = EndOfComponent(path, end + 1);
   }
   return end < path.size() ? end + 1 : end;
}

// Where the first ".." of a path begins.
size_t FindParentName(std::string_view path) {
   const PathForm form = GetPathForm(path);
   // A ".." counts only as a whole component: the dots in "a..b" are passed over.
   for (size_t at = path.find(".."); at != path.npos; at = path.find("..", at + 1)) {
      if ((at == 0 || IsPathSeparator(form, path[at - 1])) &&
          (at + 2 == path.size() || IsPathSeparator(form, path[at + 2]))) {
         return at;
      }
   }
   return path.npos;
}

// Normalises an absolute path, but goes up from what a link names, as the system does.
std::string FoldAbsolute(std::string path) {
   // Looking at files that do not exist may set the last error, which is no failure here, so the
   // caller's value is put back at the end.
   const int32_t error = GetLastError();
   // Each round removes the first "..", so the text before it holds none and can be folded safely
   // by text. With "/app/current" a link to "/releases/42", "/app/current/../old" becomes
   // "/releases/old"; were it no link, the result would be "/app/old".
   for (size_t at; (at = FindParentName(path)) != path.npos;) {
      const std::string below = NormalisePath(std::string_view(path).substr(0, at));
      std::string above(ParentPath(below));
      std::string real;
      FileStatus status;
      if (GetFileStatus(below, status, false) && status.type == FileType::kLink &&
          GetRealPath(JoinPath(below, ".."), real)) {
         // The real path is native. "C:" in front keeps the drive form, as C: stands for "/"
         // unless it was mapped anew, and the final NormalisePath turns the slashes.
         above = GetPathForm(path) == PathForm::kDrive ? "C:" + real : real;
      }
      path = JoinPath(above, std::string_view(path).substr(at + 2));
   }
   SetLastError(error);
   return NormalisePath(path);
}

}  // namespace

PathForm GetPathForm(std::string_view path) {
   if (BeginsWithDrive(path) || path.starts_with(R"(\\)")) {
      return PathForm::kDrive;
   }
   bool drive = path.find('\\') != path.npos && path.find('/') == path.npos;
   return drive ? PathForm::kDrive : PathForm::kNative;
}

char PathSeparator(std::string_view path) {
   return GetPathForm(path) == PathForm::kDrive ? '\\' : '/';
}

bool IsPathSeparator(PathForm form, char character) {
   return character == '/' || (form == PathForm::kDrive && character == '\\');
}

size_t FindLastPathSeparator(std::string_view path) {
   return GetPathForm(path) == PathForm::kDrive ? path.find_last_of("/\\") : path.rfind('/');
}

bool IsAbsolutePath(std::string_view path) {
   if (GetPathForm(path) == PathForm::kNative) {
      return path.starts_with('/');
   }
   // "C:" alone and "\a" are not absolute here, though both have a root; AbsolutePath completes
   // them.
   return path.starts_with(R"(\\)") || (BeginsWithDrive(path) && path.size() > 2);
}

size_t PathRootLength(std::string_view path) {
   if (GetPathForm(path) == PathForm::kNative) {
      return path.starts_with('/') ? 1 : 0;
   }
   // Must come before the test for kLongPrefix, which also begins every path of this kind.
   if (path.starts_with(kLongNetworkPrefix)) {
      return NetworkRootLength(path, kLongNetworkPrefix.size());
   }
   if (path.starts_with(kLongPrefix)) {
      // The rest is measured as a path of its own: "\\?\C:\a" gives 4 + 3 = 7.
      return kLongPrefix.size() + PathRootLength(path.substr(kLongPrefix.size()));
   }
   if (path.starts_with(R"(\\)")) {
      return NetworkRootLength(path, 2);
   }
   if (BeginsWithDrive(path)) {
      return path.size() == 2 ? 2 : 3;
   }
   // An empty path is native and has returned above, so path[0] exists.
   return IsEither(path[0]) ? 1 : 0;
}

size_t PathVolumeLength(std::string_view path) {
   if (BeginsWithDrive(path)) {
      return 2;
   }
   if (!path.starts_with(R"(\\)")) {
      return 0;
   }
   size_t server = EndOfComponent(path, 2);
   return server == path.size() ? 0 : EndOfComponent(path, server + 1);
}

std::string_view StripPathSeparators(std::string_view path) {
   PathForm form = GetPathForm(path);
   size_t root = PathRootLength(path);
   size_t end = path.size();
   while (end > root && IsPathSeparator(form, path[end - 1])) {
      --end;
   }
   return path.substr(0, end);
}

std::string_view PathName(std::string_view path) {
   std::string_view whole = StripPathSeparators(path);
   PathForm form = GetPathForm(path);
   size_t start = whole.size();
   size_t root = PathRootLength(path);
   while (start > root && !IsPathSeparator(form, whole[start - 1])) {
      --start;
   }
   return whole.substr(start);
}

std::string_view ParentPath(std::string_view path) {
   std::string_view whole = StripPathSeparators(path);
   PathForm form = GetPathForm(path);
   size_t root = PathRootLength(path);
   // For "/a/b/" the stripped text is "/a/b"; taking off the name leaves "/a/", and the loop then
   // drops the separator but stops at the root.
   size_t end = whole.size() - PathName(path).size();
   while (end > root && IsPathSeparator(form, whole[end - 1])) {
      --end;
   }
   return whole.substr(0, end);
}

std::string JoinPath(std::string_view path, std::string_view name) {
   if (path.empty()) {
      return std::string(name);
   }
   PathForm form = GetPathForm(path);
   size_t root = PathRootLength(path);
   // A path made only of separators has a root, so this loop never empties the path and back()
   // stays valid below.
   while (path.size() > root && IsPathSeparator(form, path.back())) {
      path.remove_suffix(1);
   }
   // A leading separator does not make the name replace the path: "/" and "/a" give "/a".
   while (!name.empty() && IsPathSeparator(form, name.front())) {
      name.remove_prefix(1);
   }
   std::string joined(path);
   if (!IsPathSeparator(form, joined.back())) {
      joined += PathSeparator(path);
   }
   return joined.append(name);
}

std::string NormalisePath(std::string_view path) {
   if (path.empty()) {
      return {};
   }
   PathForm form = GetPathForm(path);
   char separator = PathSeparator(path);
   size_t rootLength = PathRootLength(path);
   std::string result(path.substr(0, rootLength));
   for (char& character : result) {
      if (IsPathSeparator(form, character)) {
         character = separator;
      }
   }
   std::vector<std::string_view> names;
   for (size_t at = rootLength; at < path.size();) {
      size_t end = at;
      while (end < path.size() && !IsPathSeparator(form, path[end])) {
         ++end;
      }
      std::string_view name = path.substr(at, end - at);
      at = end + 1;
      if (name.empty() || name == ".") {
         continue;
      }
      // A ".." takes back the name before it. With none left it is dropped under a root, as in
      // "/../a", but kept in a relative path: "a/../../b" gives "../b".
      if (name == ".." && !names.empty() && names.back() != "..") {
         names.pop_back();
      } else if (name != ".." || rootLength == 0) {
         names.push_back(name);
      }
   }
   if (!names.empty() && !result.empty() && result.back() != separator) {
      result += separator;
   }
   for (size_t i = 0; i < names.size(); ++i) {
      if (i > 0) {
         result += separator;
      }
      result += names[i];
   }
   // Folding "a/../C:/b" leaves "C:/b", which would now be read as a drive.
   if (form == PathForm::kNative && GetPathForm(result) == PathForm::kDrive) {
      result.insert(0, "./");  // or it would name another file
   }
   return result.empty() ? "." : result;
}

std::string AbsolutePath(std::string_view path) {
   if (IsAbsolutePath(path)) {
      return FoldAbsolute(std::string(path));
   }
   if (GetPathForm(path) == PathForm::kDrive && PathRootLength(path) > 0) {
      // "D:" is that drive's root; "\a" lies on the drive of the current directory.
      std::string rooted = path[0] == '\\' ? "C:" : "";
      // The added separator turns "D:" into the absolute "D:\"; after "C:\a" it does no harm,
      // since normalising drops it.
      return FoldAbsolute(rooted.append(path) + '\\');
   }
   char buffer[PATH_MAX];
   if (!getcwd(buffer, sizeof buffer)) {
      FailFromErrno();
      return {};
   }
   std::string current = buffer;
   if (GetPathForm(path) == PathForm::kDrive) {
      current = "C:" + current;
   }
   return FoldAbsolute(JoinPath(current, path));
}

bool IsNetworkPath(std::string_view path) {
   if (path.starts_with(kLongNetworkPrefix)) {
      return true;
   }
   return path.starts_with(R"(\\)") && !path.starts_with(kLongPrefix) &&
          !path.starts_with(kDevicePrefix);
}

bool ExceedsPathLimit(std::string_view path) {
   // A text never has more UTF-16 units than UTF-8 bytes, so a short one needs no counting.
   if (path.size() < kDrivePathLimit || GetPathForm(path) == PathForm::kNative ||
       path.starts_with(kLongPrefix)) {
      return false;
   }
   size_t units = 0;
   for (unsigned char byte : path) {
      // Continuation bytes count nothing and each other byte one unit; a lead byte from 0xF0 on
      // adds a second, for the surrogate pair. A character of three bytes is thus one unit, one of
      // four bytes two.
      units += (byte & 0xC0) != 0x80;
      units += byte >= 0xF0;
   }
   return units >= kDrivePathLimit;
}

bool ToNativePath(std::string_view path, std::string& native) {
   if (path.find('\0') != path.npos) {
      return Fail(kErrorInvalidParameter);
   }
   if (GetPathForm(path) == PathForm::kNative) {
      native = path;
      return true;
   }
   if (ExceedsPathLimit(path)) {
      return Fail(kErrorFilenameTooLong);
   }
   // Has to precede the removal of kLongPrefix, or "\\?\UNC\server" would pass for a relative
   // path.
   if (IsNetworkPath(path)) {
      return Fail(kErrorBadNetworkPath);
   }
   if (path.starts_with(kLongPrefix)) {
      path.remove_prefix(kLongPrefix.size());
   } else if (path.starts_with(kDevicePrefix)) {
      return Fail(kErrorFileNotFound);
   }
   std::string result;
   if (BeginsWithDrive(path)) {
      DriveTable& drives = Drives();
      std::shared_lock lock(drives.mutex);
      // Copied under the lock, as MapDrive may replace the directory at any time.
      result = drives.directories[DriveIndex(path[0])];
      if (result.empty()) {
         return Fail(kErrorPathNotFound);
      }
      path.remove_prefix(2);
   }
   // C: begins as "/", so "C:\a" would otherwise become "//a". For a directory such as "/mnt/q"
   // the path's own separator is needed and stays.
   if (!result.empty() && result.back() == '/') {
      while (!path.empty() && IsEither(path.front())) {
         path.remove_prefix(1);
      }
   }
   for (char character : path) {
      result += character == '\\' ? '/' : character;
   }
   native = std::move(result);
   return true;
}

void MapDrive(char letter, const std::string& nativeDirectory) {
   int index = DriveIndex(letter);
   // Anything but a letter is ignored without an error; upper and lower case share one entry.
   if (index >= 0) {
      DriveTable& drives = Drives();
      std::unique_lock lock(drives.mutex);
      drives.directories[index] = nativeDirectory;
   }
}

}  // namespace Tarvex::Platform
