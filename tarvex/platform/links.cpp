#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

bool ResolveFile(const std::string& path, std::string& real) {
   constexpr int kMostLinks = 40;
   std::string next = path;
   for (int links = 0; links < kMostLinks; ++links) {
      const std::string_view name = PathName(next);
      if (name.empty() || name == "." || name == "..") {
         return GetRealPath(next, real);
      }
      const std::string_view parent = ParentPath(next);
      std::string directory;
      if (!GetRealPath(parent.empty() ? "." : std::string(parent), directory)) {
         return Fail(GetLastError() == kErrorFileNotFound ? kErrorPathNotFound : GetLastError());
      }
      std::string target;
      next = JoinPath(directory, name);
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
      return CreateLink(target, path);
   }
   const std::string temporary = path + '.' + std::to_string(ThreadId()) + ".new";
   RemoveFile(temporary);
   if (!CreateLink(target, temporary)) {
      return false;
   }
   if (RenameFile(temporary, path, true)) {
      return true;
   }
   const int32_t error = GetLastError();
   RemoveFile(temporary);
   return Fail(error);
}

}  // namespace Tarvex::Platform
