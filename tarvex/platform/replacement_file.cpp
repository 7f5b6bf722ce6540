#include "tarvex/platform/replacement_file.h"

#include <unistd.h>

#include "tarvex/platform/error.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/random.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

namespace {

bool HasName(const FileDescriptor& file, const std::string& path) {
   FileStatus opened, named;
   return GetFileStatus(file.Get(), opened) && GetFileStatus(path, named, false) &&
          named.inode == opened.inode && named.device == opened.device;
}

// Some file systems have no locks.
bool Lock(const FileDescriptor& file) {
   return LockOpenFile(file.Get(), true) || GetLastError() != kErrorLockViolation;
}

bool Remove(const std::string& path, FileType type) {
   if ((type == FileType::kDirectory ? RemoveDirectory(path) : RemoveFile(path)) ||
       GetLastError() == kErrorFileNotFound) {
      return true;
   }
   // A full folder moves aside: to empty it could take for ever, and nobody may miss its files.
   uint64_t number = 0;
   return GetLastError() == kErrorDirectoryNotEmpty && FillRandom(&number, sizeof number) &&
          RenameFile(path, path + '.' + std::to_string(number), false);
}

}  // namespace

bool ReplacementFile::Open(const std::string& target, uint32_t mode, const Deadline& deadline) {
   Abandon();
   _target = target;
   _path = target + '.' + std::to_string(geteuid()) + ".tmp";
   for (;;) {
      const bool isLast = deadline.IsOver();
      if (Create(mode) ||
          (GetLastError() == kErrorFileExists && ClearName(isLast) && Create(mode))) {
         return true;
      }
      const bool isTaken =
            GetLastError() == kErrorLockViolation || GetLastError() == kErrorFileExists;
      if (!isTaken || isLast) {
         return isTaken && Fail(kErrorLockViolation);
      }
      Sleep(kRetryPause);
   }
}

bool ReplacementFile::Create(uint32_t mode) {
   _file = OpenFile(_path, kOpenWrite, OpenAction::kCreateNew, mode);
   if (!_file) {
      return false;
   }
   // Another saver may have come before the lock, and have taken it for a remnant.
   if (Lock(_file) && HasName(_file, _path)) {
      return true;
   }
   _file.Close();
   return Fail(kErrorLockViolation);
}

// Removes what an ended process, or another user, has left under the name. It is not written to:
// whoever made it may still read it.
bool ReplacementFile::ClearName(bool isLast) const {
   FileDescriptor file = OpenFile(_path, kOpenWrite | kOpenRegular, OpenAction::kOpen);
   if (!file) {
      // The new contents of a file that nobody may write to, or another name of a running program.
      file = OpenFile(_path, kOpenRead | kOpenRegular, OpenAction::kOpen);
   }
   FileStatus status;
   if (file) {
      // Not before all patience is over: the owner of the target may have changed since a saver has
      // given its file away.
      const bool isStrangers =
            isLast && GetFileStatus(file.Get(), status) && IsStranger(status.owner);
      // Whoever held the lock until now may have put this very file in place.
      return (Lock(file) || isStrangers) &&
             (!HasName(file, _path) || Remove(_path, FileType::kRegular));
   }
   const int32_t error = GetLastError();
   if (error == kErrorFileNotFound) {
      return true;
   }
   const bool isStrange = GetFileStatus(_path, status, false) &&
                          (status.type != FileType::kRegular ||
                           (error == kErrorAccessDenied && status.owner != geteuid()));
   return isStrange ? Remove(_path, status.type) : Fail(error);
}

// Whether a file of that user is no saver's, so that its lock keeps nobody out. Savers give theirs
// to the target's owner before the last step, and some file systems give all to the folder's.
bool ReplacementFile::IsStranger(uint32_t owner) const {
   const auto owns = [&](const std::string& path) {
      FileStatus status;
      return GetFileStatus(path, status) && status.owner == owner;
   };
   return owner != geteuid() && !owns(_target) && !owns(std::string(ParentPath(_target)));
}

bool ReplacementFile::Commit() {
   // The names come last: whoever was stopped for long must not move what is another's by now.
   if (!FlushFile(Get()) || !SyncFile(Get())) {
      return false;
   }
   if (!HasName(_file, _path)) {
      return Fail(kErrorSharingViolation);  // another user has removed it
   }
   if (!RenameFile(_path, _target, true)) {
      return false;
   }
   // Some file systems cannot sync a directory; that is no failure.
   const int32_t error = GetLastError();
   SyncDirectory(std::string(ParentPath(_target)));
   SetLastError(error);
   _file.Close();
   return true;
}

void ReplacementFile::Abandon() {
   if (_file) {
      const int32_t error = GetLastError();
      if (HasName(_file, _path)) {
         RemoveFile(_path);
      }
      _file.Close();
      SetLastError(error);
   }
}

}  // namespace Tarvex::Platform
