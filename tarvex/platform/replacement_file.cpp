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
   for (;;) {
      _file = OpenFile(_path, kOpenWrite, OpenAction::kCreateNew, mode);
      const bool isNew = static_cast<bool>(_file);
      if (!isNew && GetLastError() != kErrorFileExists) {
         return false;
      }
      if (!isNew) {
         _file = OpenFile(_path, kOpenWrite | kOpenRegular, OpenAction::kOpen);
      }
      if (!_file) {
         const int32_t error = GetLastError();
         // What another user's process has left is removed unseen, and so is a link.
         FileStatus status;
         const bool isRemnant =
               error == kErrorAccessDenied ||
               (GetFileStatus(_path, status, false) && status.type == FileType::kLink);
         if (error != kErrorFileNotFound && !(isRemnant && RemoveFile(_path))) {
            return Fail(error);
         }
         continue;
      }
      // Some file systems have no locks.
      if (!LockOpenFile(Get(), true, wait) && GetLastError() == kErrorLockViolation) {
         _file.Close();
         return false;
      }
      // Whoever held the lock until now may have put this very file in place.
      if (!HasName()) {
         continue;
      }
      if (isNew) {
         return true;
      }
      // A remnant is not written to: whoever made it may still read it.
      if (!RemoveFile(_path) && GetLastError() != kErrorFileNotFound) {
         _file.Close();
         return false;
      }
   }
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
