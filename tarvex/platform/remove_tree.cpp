#include <dirent.h>
#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Platform {

namespace {

// Everything in a folder is reached through its open descriptor, so nobody can put a link in the
// way. A tree of any depth goes with few descriptors: what lies deeper than kMostLevels is moved up
// into the top folder first.
class TreeRemover {
public:
   // The first failure, if any.
   Errno Remove(const std::string& native);

private:
   static constexpr size_t kMostLevels = 32;

   // A folder that is being emptied.
   struct Level {
      int Descriptor() const { return dirfd(stream.get()); }

      std::unique_ptr<DIR, int (*)(DIR*)> stream{nullptr, &closedir};
      std::string name;  // in the level above
   };

   void RemoveEntry(int parent, const std::string& name);
   bool Enter(int parent, const std::string& name);
   bool MoveUp(int parent, const std::string& name);
   void Leave();
   void Note(Errno error) { _failure = _failure ? _failure : error; }

   std::vector<Level> _levels;
   unsigned _nextName = 0;
   bool _hasMovedUp = false;
   Errno _failure;
};

Errno TreeRemover::Remove(const std::string& native) {
   RemoveEntry(AT_FDCWD, native);
   while (!_levels.empty()) {
      errno = 0;
      const dirent* entry = readdir(_levels.back().stream.get());
      if (!entry) {
         Note(Errno::Last());
         Leave();
         continue;
      }
      const std::string name = entry->d_name;
      if (name != "." && name != "..") {
         RemoveEntry(_levels.back().Descriptor(), name);
      }
   }
   return _failure;
}

void TreeRemover::RemoveEntry(int parent, const std::string& name) {
   if (unlinkat(parent, name.c_str(), 0) == 0 || errno == ENOENT) {
      return;
   }
   const Errno error = Errno::Last();
   // Somebody else may remove it at the same time.
   if (unlinkat(parent, name.c_str(), AT_REMOVEDIR) != 0 && !MoveUp(parent, name) &&
       !Enter(parent, name) && errno != ENOENT) {
      Note(error.value == EISDIR ? Errno::Last() : error);
   }
}

bool TreeRemover::Enter(int parent, const std::string& name) {
   FileDescriptor folder(
         openat(parent, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
   Level level;
   level.stream.reset(folder ? fdopendir(folder.Get()) : nullptr);
   if (!level.stream) {
      return false;
   }
   folder.Release();
   level.name = name;
   _levels.push_back(std::move(level));
   return true;
}

bool TreeRemover::MoveUp(int parent, const std::string& name) {
   if (_levels.size() < kMostLevels) {
      return false;
   }
   int result;
   do {
      const std::string free = std::to_string(_nextName++);
      result = renameat(parent, name.c_str(), _levels.front().Descriptor(), free.c_str());
   } while (result != 0 && (errno == ENOTEMPTY || errno == EEXIST || errno == ENOTDIR));
   _hasMovedUp |= result == 0;
   return result == 0;
}

void TreeRemover::Leave() {
   if (_levels.size() == 1 && std::exchange(_hasMovedUp, false)) {
      rewinddir(_levels.back().stream.get());
      return;
   }
   const std::string name = std::move(_levels.back().name);
   _levels.pop_back();
   const int parent = _levels.empty() ? AT_FDCWD : _levels.back().Descriptor();
   if (unlinkat(parent, name.c_str(), AT_REMOVEDIR) != 0 && errno != ENOENT) {
      Note(Errno::Last());
   }
}

}  // namespace

bool RemoveTree(const std::string& path) {
   std::string native;
   if (!ToNativePath(StripPathSeparators(path), native)) {
      return false;
   }
   const Errno failure = TreeRemover().Remove(native);
   return !failure || Fail(ErrorFromErrno(failure));
}

}  // namespace Tarvex::Platform
