#include "tarvex/platform/lost_file.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>

namespace Tarvex::Platform {

void MakeParentFolders(char* path) {
   for (char* slash = strchr(path + 1, '/'); slash; slash = strchr(slash + 1, '/')) {
      *slash = 0;
      mkdir(path, 0755);
      *slash = '/';
   }
}

void ReplaceLostFile(int32_t descriptor, const char* path) {
   struct stat open, named;
   char changeable[PATH_MAX];
   const size_t size = strlen(path) + 1;
   if (size > sizeof changeable || fstat(descriptor, &open) != 0 ||
       (stat(path, &named) == 0 && named.st_dev == open.st_dev && named.st_ino == open.st_ino)) {
      return;
   }
   memcpy(changeable, path, size);
   MakeParentFolders(changeable);
   constexpr int kFlags = O_WRONLY | O_CREAT | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
   const int found = ::open(path, kFlags, open.st_mode & 0777);
   if (found >= 0) {
      dup3(found, descriptor, O_CLOEXEC);
      close(found);
   }
}

}  // namespace Tarvex::Platform
