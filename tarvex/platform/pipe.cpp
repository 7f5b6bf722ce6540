/*
 * Makes a pipe whose close-on-exec flag is set by pipe2 itself, leaving no moment for another
 * thread's child to inherit an end.
 */
#include "tarvex/platform/pipe.h"

#include <fcntl.h>
#include <unistd.h>

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

bool CreatePipe(FileDescriptor& readEnd, FileDescriptor& writeEnd) {
   int ends[2];
   if (pipe2(ends, O_CLOEXEC) != 0) {
      return FailFromErrno();
   }
   readEnd = FileDescriptor(ends[0]);
   writeEnd = FileDescriptor(ends[1]);
   return true;
}

}  // namespace Tarvex::Platform
