#include "tarvex/platform/replacement_file.h"

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

bool ReplacementFile::HasName() const {
   FileStatus opened, named;
   return GetFileStatus(Get(), opened) && GetFileStatus(_path, named, false) &&
          named.inode == opened.inode && named.device == opened.device;
}

bool ReplacementFile::Open(const std::string& target, uint32_t mode, bool wait) {
   Abandon();
   _target = target;
   _path = target + ".tmp";
   bool hasRemoved = false;
   do {
      _file = OpenFile(_path, kOpenWrite | kOpenRegular, OpenAction::kOpenOrCreate, mode);
      if (!_file && GetLastError() == kErrorAccessDenied && !hasRemoved) {
         // What another user's process has left.
         hasRemoved = RemoveFile(_path);
         if (hasRemoved) {
            continue;
         }
         Fail(kErrorAccessDenied);
      }
      if (!_file) {
         return false;
      }
      // Some file systems have no locks.
      if (!LockOpenFile(Get(), true, wait) && GetLastError() == kErrorLockViolation) {
         _file.Close();
         return false;
      }
      // Whoever held the lock until now may have put this very file in place.
   } while (!_file || !HasName());
   return TruncateFile(Get(), 0);
}

bool ReplacementFile::Commit() {
   if (!HasName()) {
      return Fail(kErrorSharingViolation);  // another user took it for a remnant
   }
   if (!FlushFile(Get()) || !ReplaceFile(_target, _path)) {
      return false;
   }
   _file.Close();
   return true;
}

void ReplacementFile::Abandon() {
   if (_file) {
      const int32_t error = GetLastError();
      if (HasName()) {
         RemoveFile(_path);
      }
      _file.Close();
      SetLastError(error);
   }
}

}  // namespace Tarvex::Platform
