#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Platform {

namespace {

// A directory that is being emptied. Everything in it is reached through its open descriptor, so
// nobody can put a link in the way.
struct Level {
   std::unique_ptr<DIR, int (*)(DIR*)> stream{nullptr, &closedir};
   std::string name;  // in the level above
};

bool Enter(int parent, const std::string& name, std::vector<Level>& levels) {
   FileDescriptor folder(
         openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
   Level level;
   level.stream.reset(folder ? fdopendir(folder.Get()) : nullptr);
   if (!level.stream) {
      return false;
   }
   folder.Release();
   level.name = name;
   levels.push_back(std::move(level));
   return true;
}

}  // namespace

bool RemoveTree(const std::string& path) {
   std::string native;
   if (!ToNativePath(StripPathSeparators(path), native)) {
      return false;
   }
   int failure = 0;
   std::vector<Level> levels;
   const auto remove = [&](int parent, const std::string& name) {
      if (unlinkat(parent, name.c_str(), 0) == 0 || errno == ENOENT) {
         return;
      }
      const int error = errno;
      if (unlinkat(parent, name.c_str(), AT_REMOVEDIR) != 0 && !Enter(parent, name, levels) &&
          failure == 0) {
         failure = error == EISDIR ? errno : error;
      }
   };
   remove(AT_FDCWD, native);
   while (!levels.empty()) {
      errno = 0;
      if (const dirent* entry = readdir(levels.back().stream.get())) {
         const std::string name = entry->d_name;
         if (name != "." && name != "..") {
            remove(dirfd(levels.back().stream.get()), name);
         }
         continue;
      }
      failure = failure ? failure : errno;
      const std::string name = std::move(levels.back().name);
      levels.pop_back();
      const int parent = levels.empty() ? AT_FDCWD : dirfd(levels.back().stream.get());
      if (unlinkat(parent, name.c_str(), AT_REMOVEDIR) != 0 && errno != ENOENT && failure == 0) {
         failure = errno;
      }
   }
   return failure == 0 || Fail(ErrorFromErrno(failure));
}

}  // namespace Tarvex::Platform
