/*
 * Carries out operations on files through Linux system calls and turns their failures into the
 * last error. Functions that take a path first convert it with ToNativePath and hand the native
 * form to the system. A failed call then goes to FailFromErrno, or to FailForPath when a name may
 * be missing. Both work from errno, so nothing that could change it may come between the failed
 * call and them. They return false, which lets a function end in "worked || FailFromErrno()".
 */
#include "tarvex/platform/file.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <poll.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <utility>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file_internal.h"
#include "tarvex/platform/path.h"

namespace Tarvex::Platform {

namespace {

// Uninterrupted for reading and writing. Whoever we share a terminal or a pipe with may have made
// it non-blocking.
template <typename Call>
ssize_t Transfer(int descriptor, short event, Call call) {
   // On EAGAIN this waits in poll without a time limit, then tries the call again. If poll itself
   // fails, the result is still -1 and errno is poll's, which the caller then reports.
   for (;;) {
      const ssize_t result = Uninterrupted(call);
      pollfd ready{descriptor, event, 0};
      if (result >= 0 || errno != EAGAIN ||
          Uninterrupted([&] { return poll(&ready, 1, -1); }) < 0) {
         return result;
      }
   }
}

// The nanoseconds count forward even before 1970: half a second before it is tv_sec -1 with
// tv_nsec 500000000, so adding the two is right for either sign.
std::chrono::system_clock::time_point ToTimePoint(const struct statx_timestamp& time) {
   return std::chrono::sys_seconds(std::chrono::seconds(time.tv_sec)) +
          std::chrono::nanoseconds(time.tv_nsec);
}

void FillStatus(const struct statx& from, FileStatus& status) {
   status.type = TypeFromMode(from.stx_mode);
   // Takes the type bits away and keeps set-id and sticky bits: 0100644 becomes 0644.
   status.mode = from.stx_mode & 07777;
   status.owner = from.stx_uid;
   status.group = from.stx_gid;
   status.size = from.stx_size;
   status.device = makedev(from.stx_dev_major, from.stx_dev_minor);
   status.inode = from.stx_ino;
   status.links = from.stx_nlink;
   status.accessed = ToTimePoint(from.stx_atime);
   status.modified = ToTimePoint(from.stx_mtime);
   // The kernel sets STATX_BTIME in the mask only if it has filled in the creation time, so the
   // bit has to be tested before the field is used.
   status.created = ToTimePoint(from.stx_mask & STATX_BTIME ? from.stx_btime : from.stx_ctime);
}

// Whether the path lies on a file system of one of these kinds.
template <size_t kCount>
bool IsOnVolume(const std::string& path, const uint32_t (&kinds)[kCount]) {
   // A path that cannot be converted or examined gives false, the same as one on another kind of
   // volume. The cast compares the kinds as 32 unsigned bits, since f_type can be a signed type
   // and some kinds have the top bit set.
   std::string native;
   struct statfs volume;
   return ToNativePath(path, native) && statfs(native.c_str(), &volume) == 0 &&
          std::find(kinds, kinds + kCount, static_cast<uint32_t>(volume.f_type)) != kinds + kCount;
}

bool SyncNativePath(const std::string& native, int flags) {
   FileDescriptor file(Uninterrupted([&] { return open(native.c_str(), flags | O_CLOEXEC); }));
   if (!file) {
      return FailForPath(native);
   }
   return SyncFile(file.Get());
}

}  // namespace

// Tells a missing file from a missing directory by a stat of the parent: for a/b/c it is
// kErrorPathNotFound if a/b cannot be reached, else kErrorFileNotFound. That stat overwrites
// errno, so this branch must not use it afterwards.
bool FailForPath(const std::string& native) {
   if (errno == ENOENT && !native.empty()) {
      struct stat status;
      std::string parent(ParentPath(native));
      if (!parent.empty() && stat(parent.c_str(), &status) != 0) {
         return Fail(kErrorPathNotFound);
      }
      return Fail(kErrorFileNotFound);
   }
   return FailFromErrno();
}

FileType TypeFromMode(uint32_t mode) {
   switch (mode & S_IFMT) {
      case S_IFREG:
         return FileType::kRegular;
      case S_IFDIR:
         return FileType::kDirectory;
      case S_IFLNK:
         return FileType::kLink;
      case S_IFSOCK:
         return FileType::kSocket;
      case S_IFIFO:
         return FileType::kPipe;
      default:
         return FileType::kDevice;
   }
}

// Without the test for itself, a self-move would close the file it is meant to keep. Release
// leaves the other object with -1, so only one of them closes the descriptor.
FileDescriptor& FileDescriptor::operator=(FileDescriptor&& other) noexcept {
   if (this != &other) {
      Close();
      _descriptor = other.Release();
   }
   return *this;
}

int FileDescriptor::Release() {
   return std::exchange(_descriptor, -1);
}

// The descriptor is given up before close, so a second Close, or the destructor after it, finds
// -1, does nothing and returns true.
bool FileDescriptor::Close() {
   // After EINTR the descriptor is gone all the same; a second close could hit another thread's
   // file.
   int descriptor = Release();
   return descriptor < 0 || close(descriptor) == 0 || errno == EINTR || FailFromErrno();
}

bool ReadFile(int descriptor, void* buffer, size_t length, size_t& done, int64_t place) {
   // Each turn asks only for what is left. With length 10 at place 100, a first read of 4 bytes is
   // followed by one for 6 bytes at 104. A length of 0 succeeds without a system call.
   for (done = 0; done < length;) {
      char* at = static_cast<char*>(buffer) + done;
      ssize_t got = Transfer(descriptor, POLLIN, [&] {
         // A negative place means the file's own position, which read moves and pread leaves
         // alone.
         return place < 0 ? read(descriptor, at, length - done)
                          : pread(descriptor, at, length - done, place + done);
      });
      if (got < 0) {
         return FailFromErrno();
      }
      if (got == 0) {
         break;
      }
      done += got;
   }
   return true;
}

bool ReadSome(int descriptor, void* buffer, size_t length, size_t& done) {
   const ssize_t got =
         Transfer(descriptor, POLLIN, [&] { return read(descriptor, buffer, length); });
   // Without this a failure's -1 would become a huge unsigned count.
   done = got < 0 ? 0 : got;
   return got >= 0 || FailFromErrno();
}

bool WriteFile(int descriptor, const void* buffer, size_t length, size_t& done, int64_t place) {
   for (done = 0; done < length;) {
      const char* at = static_cast<const char*>(buffer) + done;
      ssize_t put = Transfer(descriptor, POLLOUT, [&] {
         return place < 0 ? write(descriptor, at, length - done)
                          : pwrite(descriptor, at, length - done, place + done);
      });
      if (put < 0) {
         return FailFromErrno();
      }
      done += put;
   }
   return true;
}

// Mode 0 also makes the file longer when the part reaches past its end: 100 bytes at place 50 of
// an empty file leave it 150 bytes long.
bool ReserveFile(int descriptor, int64_t place, int64_t length) {
   return Uninterrupted([&] { return fallocate(descriptor, 0, place, length); }) == 0 ||
          errno == EOPNOTSUPP || errno == ENOSYS || FailFromErrno();
}

int64_t SeekFile(int descriptor, int64_t distance, int origin) {
   constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
   // Has to come before the lookup, as the origin is the index into the table.
   if (origin < 0 || origin > 2) {
      Fail(kErrorInvalidParameter);
      return -1;
   }
   int64_t position = lseek(descriptor, distance, kOrigins[origin]);
   if (position < 0) {
      FailFromErrno();
   }
   return position;
}

bool TruncateFile(int descriptor, int64_t length) {
   return Uninterrupted([&] { return ftruncate(descriptor, length); }) == 0 || FailFromErrno();
}

FileDescriptor DuplicateFile(int descriptor) {
   // A plain dup would clear close-on-exec on the copy, and programs started meanwhile would
   // inherit it.
   FileDescriptor copy(fcntl(descriptor, F_DUPFD_CLOEXEC, 0));
   if (!copy) {
      FailFromErrno();
   }
   return copy;
}

bool FlushFile(int descriptor) {
   // Closing any descriptor of an open file flushes it and reports what went wrong.
   FileDescriptor copy = DuplicateFile(descriptor);
   // Closed by hand because the destructor would drop the result. The caller's descriptor stays
   // open.
   return copy && copy.Close();
}

bool SyncFile(int descriptor) {
   return Uninterrupted([&] { return fsync(descriptor); }) == 0 || FailFromErrno();
}

bool SyncFileData(int descriptor) {
   return Uninterrupted([&] { return fdatasync(descriptor); }) == 0 || FailFromErrno();
}

bool SyncDirectory(const std::string& path) {
   std::string native;
   // An empty path stands for the current directory.
   return ToNativePath(path.empty() ? "." : path, native) &&
          SyncNativePath(native, O_RDONLY | O_DIRECTORY);
}

bool LockOpenFile(int descriptor, bool exclusive) {
   const int operation = (exclusive ? LOCK_EX : LOCK_SH) | LOCK_NB;
   if (Uninterrupted([&] { return flock(descriptor, operation); }) == 0) {
      return true;
   }
   // With LOCK_NB, EWOULDBLOCK means that another opening holds a conflicting lock.
   return errno == EWOULDBLOCK ? Fail(kErrorLockViolation) : FailFromErrno();
}

bool GetFileStatus(const std::string& path, FileStatus& status, bool followLink) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   struct statx result;
   int flags = followLink ? 0 : AT_SYMLINK_NOFOLLOW;
   if (statx(AT_FDCWD, native.c_str(), flags, STATX_BASIC_STATS | STATX_BTIME, &result) != 0) {
      return FailForPath(native);
   }
   FillStatus(result, status);
   return true;
}

bool GetFileStatus(int descriptor, FileStatus& status) {
   struct statx result;
   if (statx(descriptor, "", AT_EMPTY_PATH, STATX_BASIC_STATS | STATX_BTIME, &result) != 0) {
      return FailFromErrno();
   }
   FillStatus(result, status);
   return true;
}

bool CheckAccess(const std::string& path, int mode) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   // AT_EACCESS checks with the effective user and group, where the default would take the real
   // ones. AccessMode has the values of F_OK, X_OK, W_OK and R_OK, so the mode passes through
   // unchanged.
   return faccessat(AT_FDCWD, native.c_str(), mode, AT_EACCESS) == 0 || FailForPath(native);
}

bool RemoveFile(const std::string& path) {
   std::string native;
   return ToNativePath(path, native) && (unlink(native.c_str()) == 0 || FailForPath(native));
}

bool RenameFile(const std::string& from, const std::string& to, bool replace) {
   std::string source;
   std::string target;
   if (!ToNativePath(from, source) || !ToNativePath(to, target)) {
      return false;
   }
   // RENAME_NOREPLACE makes the kernel check the target and move in one step.
   unsigned flags = replace ? 0 : RENAME_NOREPLACE;
   int result = renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, target.c_str(), flags);
   if (result != 0 && errno == EINVAL && !replace) {
      // This file system cannot refuse to replace in one step.
      struct stat status;
      // lstat, so that a dangling link counts as an existing target too.
      if (lstat(target.c_str(), &status) == 0) {
         return Fail(kErrorAlreadyExists);
      }
      result = rename(source.c_str(), target.c_str());
   }
   if (result == 0) {
      return true;
   }
   if (errno == EEXIST) {
      // With replace, EEXIST can only be about a target directory that still has entries.
      return Fail(replace ? kErrorDirectoryNotEmpty : kErrorAlreadyExists);
   }
   if (errno == ENOENT) {
      struct stat status;
      // ENOENT does not say which side is missing. If the source is there, the target's directory
      // is what lacks. lstat again, as a link is moved itself, whatever it points to.
      return lstat(source.c_str(), &status) == 0 ? Fail(kErrorPathNotFound) : FailForPath(source);
   }
   return FailFromErrno();
}

bool ReplaceFile(const std::string& oldFile, const std::string& newFile) {
   std::string source;
   // The new file's data must be on the disk before the rename. The other way round, a crash could
   // leave the old name on a file whose contents never arrived.
   if (!ToNativePath(newFile, source) || !SyncNativePath(source, O_RDONLY | O_NOCTTY) ||
       !RenameFile(newFile, oldFile, true)) {
      return false;
   }
   // The new file is in place. Some file systems cannot sync a directory; that is no failure.
   int32_t error = GetLastError();
   // Makes the rename itself last. Its result is ignored, and the last error is put back so that a
   // success does not leave a stray one behind.
   SyncDirectory(std::string(ParentPath(oldFile)));
   SetLastError(error);
   return true;
}

bool GetVolumeSpace(const std::string& path, uint64_t& total, uint64_t& free) {
   std::string native;
   if (!ToNativePath(path, native)) {
      return false;
   }
   struct statvfs volume;
   if (Uninterrupted([&] { return statvfs(native.c_str(), &volume); }) != 0) {
      return FailForPath(native);
   }
   // The counts are in units of f_frsize, not f_bsize. They are widened before multiplying:
   // 2000000 blocks of 4096 are 8192000000 bytes, too many for 32 bits.
   total = uint64_t{volume.f_blocks} * volume.f_frsize;
   // f_bavail leaves out the blocks kept for root, which f_bfree would include.
   free = uint64_t{volume.f_bavail} * volume.f_frsize;
   return true;
}

bool IsRemoteFile(const std::string& path) {
   constexpr uint32_t kRemote[] = {NFS_SUPER_MAGIC,  SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC,
                                   SMB2_SUPER_MAGIC, AFS_SUPER_MAGIC, CODA_SUPER_MAGIC};
   // A path that IsNetworkPath accepts needs no statfs. One that cannot be examined counts as
   // local.
   return IsNetworkPath(path) || IsOnVolume(path, kRemote);
}

bool IsInMemory(const std::string& path) {
   constexpr uint32_t kMemory[] = {TMPFS_MAGIC, RAMFS_MAGIC};
   return IsOnVolume(path, kMemory);
}

bool KeepsPermissions(const std::string& path) {
   constexpr uint32_t kWithout[] = {MSDOS_SUPER_MAGIC, EXFAT_SUPER_MAGIC};
   // Lists the kinds that lack permissions, so an unlisted volume, or a path that cannot be
   // examined, counts as keeping them. VFAT reports the MSDOS number too.
   return !IsOnVolume(path, kWithout);
}

}  // namespace Tarvex::Platform
