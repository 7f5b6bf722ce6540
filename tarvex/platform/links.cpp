/*
 * Reads, creates, resolves and replaces symbolic links. Paths are turned into native ones before
 * each system call, and failures end up in the last error. ResolveFile builds on GetRealPath and
 * ReadLink to find where a file is or would be, and ReplaceLink builds on CreateLink and a rename.
 */
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <memory>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file_internal.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

bool ReadLink(const std::string& path, std::string& target) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   char buffer[PATH_MAX];
   ssize_t length = readlink(native.c_str(), buffer, sizeof buffer);
   if (length < 0) {
      return FailForPath(native);
   }
   // readlink writes no zero at the end, so the length must come from its result.
   target.assign(buffer, length);
   return true;
}

bool CreateLink(const std::string& target, const std::string& path) {
   std::string nativeTarget;
   std::string native;
   if (!ToNativePath(target, nativeTarget) || !ToNativePath(path, native)) {
      return false;
   }
   // The target is stored as text and need not exist.
   if (symlink(nativeTarget.c_str(), native.c_str()) == 0) {
      return true;
   }
   return errno == EEXIST ? Fail(kErrorAlreadyExists) : FailForPath(native);
}

bool GetRealPath(const std::string& path, std::string& real) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   // With null, realpath allocates the result itself, and it must be released with free.
   std::unique_ptr<char, decltype(&std::free)> result(realpath(native.c_str(), nullptr),
                                                      &std::free);
   if (!result) {
      return FailForPath(native);
   }
   real = result.get();
   return true;
}

bool ResolveFile(const std::string& path, std::string& real) {
   // Ends circles: two links that name each other fail with kErrorInvalidParameter after 40
   // rounds.
   constexpr int kMostLinks = 40;
   std::string next = path;
   for (int links = 0; links < kMostLinks; ++links) {
      const std::string_view name = PathName(next);
      if (name.empty() || name == "." || name == "..") {
         // Such a path names a directory, not an entry in one, so all of it has to exist.
         return GetRealPath(next, real);
      }
      const std::string_view parent = ParentPath(next);
      std::string directory;
      if (!GetRealPath(parent.empty() ? "." : std::string(parent), directory)) {
         // Here a directory on the way is missing, not the file itself.
         return Fail(GetLastError() == kErrorFileNotFound ? kErrorPathNotFound : GetLastError());
      }
      std::string target;
      next = JoinPath(directory, name);
      // No link, or nothing there at all: either way this is the place. If /a/link points to
      // ../b/new, the second round resolves /a/../b to /b and gives /b/new, even if that file does
      // not exist yet.
      if (!ReadLink(next, target)) {
         real = std::move(next);
         return true;
      }
      next = IsAbsolutePath(target) ? target : JoinPath(directory, target);
   }
   return Fail(kErrorInvalidParameter);
}

bool ReplaceLink(const std::string& target, const std::string& path) {
   FileStatus status;
   if (!GetFileStatus(path, status, false) || status.type != FileType::kLink) {
      // If something other than a link is there, this fails with kErrorAlreadyExists and leaves it
      // alone.
      return CreateLink(target, path);
   }
   const std::string temporary = path + '.' + std::to_string(ThreadId()) + ".new";
   // A link left behind under this name would make CreateLink fail.
   RemoveFile(temporary);
   if (!CreateLink(target, temporary)) {
      return false;
   }
   if (RenameFile(temporary, path, true)) {
      return true;
   }
   // Kept, because removing the temporary link may change the last error.
   const int32_t error = GetLastError();
   RemoveFile(temporary);
   return Fail(error);
}

}  // namespace Tarvex::Platform
