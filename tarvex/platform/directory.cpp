/*
 * Makes, removes and lists directories; a failure gives false and sets the thread's last error. A
 * path first goes through ToNativePath, then to the system call. The error numbers also steer the
 * code here: CreateDirectories decides by them whether to climb to a parent, and ListDirectory
 * reads from a DirectoryReader until it meets kErrorNoMoreFiles.
 */
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <string_view>
#include <utility>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file_internal.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Platform {

bool CreateDirectory(const std::string& path, uint32_t mode) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   if (mkdir(native.c_str(), mode) == 0) {
      return true;
   }
   // ErrorFromErrno would make EEXIST kErrorFileExists, but CreateDirectories tests for
   // kErrorAlreadyExists.
   return errno == EEXIST ? Fail(kErrorAlreadyExists) : FailForPath(native);
}

bool CreateSharedDirectory(const std::string& path) {
   std::string native;
   if (!CreateDirectory(path) || !ToNativePath(path, native)) {
      return false;
   }
   // With O_NOFOLLOW the open fails if the name is a symbolic link by now, so the permissions do
   // not land on its target. The directory counts as made even then.
   constexpr int kFlags = O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC;
   const FileDescriptor made(open(native.c_str(), kFlags));
   if (made) {
      CopyPermissions(std::string(ParentPath(path)), made.Get());  // some file systems have none
   }
   return true;
}

bool CreateDirectories(const std::string& path, uint32_t mode) {
   // Grows from the path upwards until a directory can be made or exists. For a/b/c where only a
   // exists, it holds a/b/c and a/b; the loop condition itself makes a/b, and the second loop
   // makes a/b/c.
   std::vector<std::string> missing{std::string(StripPathSeparators(path))};
   while (!CreateDirectory(missing.back(), mode) && GetLastError() != kErrorAlreadyExists) {
      std::string parent(ParentPath(missing.back()));
      // "File not found" is a parent that another process has made since.
      const bool lacksParent =
            GetLastError() == kErrorPathNotFound || GetLastError() == kErrorFileNotFound;
      if (!lacksParent || parent.empty() || parent == missing.back()) {
         return false;
      }
      missing.push_back(std::move(parent));
   }
   for (missing.pop_back(); !missing.empty(); missing.pop_back()) {
      // Another process may make the same ones.
      if (!CreateDirectory(missing.back(), mode) && GetLastError() != kErrorAlreadyExists) {
         return false;
      }
   }
   // An existing name was accepted above whatever its type, so a plain file at the path is found
   // out only here.
   FileStatus status;
   return GetFileStatus(path, status) &&
          (status.type == FileType::kDirectory || Fail(kErrorAlreadyExists));
}

bool RemoveDirectory(const std::string& path) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   if (rmdir(native.c_str()) == 0) {
      return true;
   }
   // The system may report a directory with entries as EEXIST or ENOTEMPTY; ErrorFromErrno gives
   // the right number only for the second.
   return errno == EEXIST ? Fail(kErrorDirectoryNotEmpty) : FailForPath(native);
}

struct DirectoryReader::State {
   std::unique_ptr<DIR, int (*)(DIR*)> stream{nullptr, &closedir};
};

DirectoryReader::DirectoryReader() : _state(std::make_unique<State>()) {}
DirectoryReader::~DirectoryReader() = default;

bool DirectoryReader::Open(const std::string& path) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   _state->stream.reset(opendir(native.c_str()));
   return _state->stream || FailForPath(native);
}

bool DirectoryReader::Next(DirectoryEntry& entry) {
   DIR* stream = _state->stream.get();
   if (!stream) {
      return Fail(kErrorInvalidHandle);
   }
   for (;;) {
      // readdir returns null both at the end and on failure; only an errno cleared beforehand
      // tells them apart.
      errno = 0;
      const dirent* found = readdir(stream);
      if (!found) {
         return errno ? FailFromErrno() : Fail(kErrorNoMoreFiles);
      }
      std::string_view name = found->d_name;
      if (name == "." || name == "..") {
         continue;
      }
      uint32_t mode = DTTOIF(found->d_type);
      // Some file systems leave the type out of the listing. The entry is then looked up without
      // following links, so that a link is still reported as a link.
      if (found->d_type == DT_UNKNOWN) {
         struct stat status;
         if (fstatat(dirfd(stream), found->d_name, &status, AT_SYMLINK_NOFOLLOW) != 0) {
            continue;  // gone since
         }
         mode = status.st_mode;
      }
      entry.name = name;
      entry.type = TypeFromMode(mode);
      return true;
   }
}

void DirectoryReader::Rewind() {
   if (DIR* stream = _state->stream.get()) {
      // Network file systems show an old listing for half a minute unless they are asked.
      struct statx status;
      // Called for its effect alone, before the listing is read again; the status is not used.
      statx(dirfd(stream), "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_MTIME, &status);
      rewinddir(stream);
   }
}

bool ListDirectory(const std::string& path, std::vector<DirectoryEntry>& entries) {
   entries.clear();
   DirectoryReader reader;
   if (!reader.Open(path)) {
      return false;
   }
   // Next sets kErrorNoMoreFiles even at a normal end, so the earlier value is put back on
   // success.
   int32_t error = GetLastError();
   DirectoryEntry entry;
   while (reader.Next(entry)) {
      entries.push_back(std::move(entry));
   }
   if (GetLastError() != kErrorNoMoreFiles) {
      return false;
   }
   SetLastError(error);
   return true;
}

}  // namespace Tarvex::Platform
