/*
 * Finds the real path of a file by following links at its last name one by one, so that a file
 * that does not exist yet gets a path too.
 */
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"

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
      // A relative link counts from the directory that holds it: /a/b with the target ../c goes on
      // as /a/../c.
      next = IsAbsolutePath(target) ? target : JoinPath(directory, target);
   }
   // Links that lead in a circle end here.
   return Fail(kErrorInvalidParameter);
}

}  // namespace Tarvex::Platform
