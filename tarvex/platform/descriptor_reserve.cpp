#include "tarvex/platform/descriptor_reserve.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Tarvex::Platform {

namespace {

// All lead to one pipe, by which they are known: a host that has closed every descriptor to become
// a daemon has other files under these numbers.
struct Reserve {
   Reserve() {
      int ends[2];
      if (pipe2(ends, O_CLOEXEC) == 0) {
         for (int& descriptor : descriptors) {
            // Never one of the standard streams, which may be closed.
            descriptor = fcntl(ends[0], F_DUPFD_CLOEXEC, 3);
         }
         fstat(ends[0], &pipe);
         close(ends[0]);
         close(ends[1]);
      }
   }

   static constexpr int kSize = 6;
   int descriptors[kSize] = {-1, -1, -1, -1, -1, -1};
   struct stat pipe {};
};

const Reserve reserve;

}  // namespace

void ReleaseDescriptorReserve() {
   for (const int descriptor : reserve.descriptors) {
      struct stat file;
      if (fstat(descriptor, &file) == 0 && file.st_dev == reserve.pipe.st_dev &&
          file.st_ino == reserve.pipe.st_ino) {
         close(descriptor);
      }
   }
   struct rlimit limit;
   if (getrlimit(RLIMIT_NOFILE, &limit) == 0) {
      limit.rlim_cur = limit.rlim_max;
      setrlimit(RLIMIT_NOFILE, &limit);
   }
}

}  // namespace Tarvex::Platform
