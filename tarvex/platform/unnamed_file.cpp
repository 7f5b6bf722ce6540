/*
 * Makes files without a name, on disk or in memory, and can give one a name when it is complete.
 * NameFile reaches the open file through its entry in /proc/self/fd.
 */
#include "tarvex/platform/unnamed_file.h"

#include <fcntl.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

#include "tarvex/platform/error.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/standard_streams.h"

namespace Tarvex::Platform {

namespace {

std::string OwnPath(int descriptor) {
   return "/proc/self/fd/" + std::to_string(descriptor);
}

}  // namespace

FileDescriptor CreateUnnamedFile(const std::string& directory, uint32_t mode) {
   std::string native;
   if (!ToNativePath(directory.empty() ? "." : directory, native)) {
      return {};
   }
   SecureFileWrites();
   FileDescriptor file(open(native.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, mode));
   // NameFile needs this path later, so without /proc the file is refused before anything is
   // written.
   if (!file || access(OwnPath(file.Get()).c_str(), F_OK) != 0) {
      FailFromErrno();
      return {};
   }
   return file;
}

FileDescriptor CreateScratchFile(const std::string& directory) {
   SecureFileWrites();
   // O_EXCL keeps the file from ever being linked to a name.
   FileDescriptor file(open(directory.c_str(), O_TMPFILE | O_RDWR | O_EXCL | O_CLOEXEC, 0600));
   if (!file) {
      // Without O_TMPFILE a named file is made and unlinked at once; the descriptor keeps it
      // alive. mkostemp writes the final name into the string.
      std::string name = directory + "/tarvex.XXXXXX";
      file = FileDescriptor(mkostemp(name.data(), O_CLOEXEC));
      if (file) {
         unlink(name.c_str());
      }
   }
   return file;
}

FileDescriptor CreateMemoryFile() {
   return FileDescriptor(memfd_create("tarvex", MFD_CLOEXEC));
}

bool NameFile(int descriptor, const std::string& path, bool replace) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   const std::string own = OwnPath(descriptor);
   const auto link = [&] {
      return linkat(AT_FDCWD, own.c_str(), AT_FDCWD, native.c_str(), AT_SYMLINK_FOLLOW) == 0;
   };
   // linkat never replaces a file, so an existing one is unlinked before a second try.
   return link() || (replace && errno == EEXIST && unlink(native.c_str()) == 0 && link()) ||
          FailFromErrno();
}

}  // namespace Tarvex::Platform
