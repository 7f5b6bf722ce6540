#include "tarvex/lib/file/file_io.h"

#include <cstdlib>
#include <cstring>

#include "tarvex/lib/file/file.h"
#include "tarvex/lib/file/file_internal.h"
#include "tarvex/lib/file/file_lock.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/unicode/new_text.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"

using namespace Tarvex::Platform;

namespace {

constexpr uint32_t kLockWait = 3500;
constexpr uint32_t kConflictWait = 2000;
constexpr size_t kLengthLimit = size_t{1} << 31;

uint32_t PlatformFlags(uint32_t flags) {
   struct Pair {
      uint32_t from;
      uint32_t to;
   };
   constexpr Pair kPairs[] = {
         {FILEIO_FLAG_READ, kOpenRead},
         {FILEIO_FLAG_WRITE, kOpenWrite},
         {FILEIO_FLAG_APPEND, kOpenAppend},
         {FILEIO_FLAG_WRITE_THROUGH, kOpenWriteThrough},
         {FILEIO_FLAG_NO_BUFFERING, kOpenWriteThrough},
         {FILEIO_FLAG_SEQUENTIAL, kOpenSequential},
         {FILEIO_FLAG_DENY_READ, kOpenDenyRead},
         {FILEIO_FLAG_DENY_WRITE, kOpenDenyWrite},
         {FILEIO_FLAG_REGULAR, kOpenRegular},
   };
   uint32_t result = kOpenShared;
   for (const Pair& pair : kPairs) {
      result |= flags & pair.from ? pair.to : 0;
   }
   return result;
}

OpenAction PlatformAction(FileIOOpenAction action) {
   constexpr OpenAction kActions[] = {OpenAction::kOpen, OpenAction::kTruncate,
                                      OpenAction::kOpenOrCreate, OpenAction::kCreateNew,
                                      OpenAction::kCreateOrTruncate};
   VERIFY(action >= 0 && action <= FILEIO_ACTION_CREATE_OR_TRUNCATE);
   return kActions[action];
}

FileIOResult OpenErrorToResult(int32_t error) {
   switch (error) {
      case kErrorPathNotFound:
         return FILEIO_NOT_FOUND;
      case 12:
      case kErrorWriteProtect:
         return FILEIO_NO_PERMISSION;
      case kErrorSharingViolation:
         Log("%s: CreateFileW() returned ERROR_SHARING_VIOLATION, failing with "
             "FILEIO_CANCELLED.\n",
             "FileIOCreateRetry");
         return FILEIO_CANCELLED;
      case kErrorAlreadyExists:
         return FILEIO_EXISTS;
      default:
         break;
   }
   FileIOResult result = FileIOErrorToResult(error);
   if (result == FILEIO_ERROR) {
      Warning("%s: Unrecognized error code: %u\n", "FileIOCreateRetry", error);
   }
   return result;
}

// Ends a failed open: nothing of it stays, and the last error tells why.
FileIOResult Abandon(FileIODescriptor* file, int32_t error, FileIOResult result) {
   FileIO_Unlock(file);
   free(file->fileName);
   FileIO_Invalidate(file);
   SetLastError(error);
   return result;
}

// The name may be that of a link, and may have gone to another file since this one was opened.
void RemoveOwnName(const FileIODescriptor* file) {
   FileStatus open;
   FileStatus named;
   std::string path;
   if (GetFileStatus(static_cast<int>(file->handle), open) && ResolveFile(file->fileName, path) &&
       GetFileStatus(path, named, false) && open.device == named.device &&
       open.inode == named.inode) {
      RemoveFile(path);
   }
}

template <typename Move>
FileIOResult MoveBytes(Move move, size_t length, size_t* count) {
   size_t done = 0;
   bool succeeded = move(done);
   if (count) {
      *count = done;
   }
   if (!succeeded) {
      return FileIOErrorToResult(GetLastError());
   }
   return done == length ? FILEIO_SUCCESS : FILEIO_EOF;
}

}  // namespace

FileIOResult FileIOErrorToResult(int32_t error) {
   switch (error) {
      case kErrorNone:
         return FILEIO_SUCCESS;
      case kErrorFileNotFound:
         return FILEIO_NOT_FOUND;
      case kErrorAccessDenied:
         return FILEIO_NO_PERMISSION;
      case kErrorNotEnoughMemory:
      case kErrorDiskFull:
      case 1784:
         return FILEIO_NO_SPACE;
      case kErrorLockViolation:
      case 167:
         return FILEIO_LOCK_FAILED;
      case 38:
         return FILEIO_EOF;
      case kErrorFileExists:
         return FILEIO_EXISTS;
      case kErrorFilenameTooLong:
         return FILEIO_NAME_TOO_LONG;
      case kErrorFileTooLarge:
         return FILEIO_FILE_TOO_LARGE;
      case kErrorOperationAborted:
         return FILEIO_CANCELLED;
      case kErrorNotEnoughQuota:
         return FILEIO_QUOTA_EXCEEDED;
      default:
         return FILEIO_ERROR;
   }
}

uint32_t FileIONormalizeFlags(uint32_t flags) {
   if (flags & FILEIO_FLAG_LOCK_MANDATORY) {
      flags = (flags & ~FILEIO_FLAG_LOCK_MANDATORY) | FILEIO_STATE_MANDATORY_LOCK;
   }
   if (flags & FILEIO_FLAG_LOCK) {
      flags = (flags & ~FILEIO_FLAG_LOCK) | FILEIO_STATE_ADVISORY_LOCK;
   }
   return flags;
}

void FileIO_Invalidate(FileIODescriptor* file) {
   *file = {-1, 0, nullptr, nullptr};
}

bool FileIO_IsValid(const FileIODescriptor* file) {
   return file->handle != -1;
}

FileIOResult FileIO_Lock(FileIODescriptor* file, uint32_t flags) {
   if (flags & FILEIO_STATE_MANDATORY_LOCK) {
      return FILEIO_LOCK_FAILED;
   }
   if (!(flags & FILEIO_STATE_ADVISORY_LOCK)) {
      return FILEIO_SUCCESS;
   }
   int error = kFileErrnoNone;
   bool readOnly = !(flags & FILEIO_FLAG_WRITE);
   file->lockToken = FileLock_Lock(file->fileName, readOnly, kLockWait, &error, nullptr);
   if (file->lockToken) {
      return FILEIO_SUCCESS;
   }
   Warning("FILE: %s on '%s' failed: %s\n", __func__, file->fileName,
           error == kFileErrnoNone ? "Lock timed out" : FileErrnoText(error));
   switch (error) {
      case kFileErrnoNone:
      case kFileErrnoReadOnly:
         return FILEIO_LOCK_FAILED;
      case kFileErrnoNotFound:
         return FILEIO_NOT_FOUND;
      case kFileErrnoAccessDenied:
         return FILEIO_NO_PERMISSION;
      case kFileErrnoNameTooLong:
         return FILEIO_NAME_TOO_LONG;
      case kFileErrnoNoSpace:
         return FILEIO_NO_SPACE;
      default:
         return GetLastError() == kErrorNotEnoughQuota ? FILEIO_QUOTA_EXCEEDED : FILEIO_ERROR;
   }
}

FileIOResult FileIO_Unlock(FileIODescriptor* file) {
   if (!file->lockToken) {
      return FILEIO_SUCCESS;
   }
   int error = kFileErrnoNone;
   bool unlocked = FileLock_Unlock(file->lockToken, &error, nullptr);
   file->lockToken = nullptr;
   if (!unlocked) {
      Warning("FILE: %s on '%s' failed: %s\n", __func__, file->fileName, FileErrnoText(error));
   }
   return unlocked ? FILEIO_SUCCESS : FILEIO_ERROR;
}

FileIOResult FileIO_Open(FileIODescriptor* file, const char* path, uint32_t flags,
                         FileIOOpenAction action) {
   bool waits = flags & (FILEIO_FLAG_DENY_READ | FILEIO_FLAG_DENY_WRITE | FILEIO_FLAG_LOCK);
   return FileIO_OpenRetry(file, path, flags, action, waits ? kConflictWait : 0);
}

FileIOResult FileIO_OpenRetry(FileIODescriptor* file, const char* path, uint32_t flags,
                              FileIOOpenAction action, uint32_t retryTime) {
   return FileIOCreateRetry(file, path, flags, action, 0666, retryTime);
}

FileIOResult FileIOCreateRetry(FileIODescriptor* file, const char* path, uint32_t flags,
                               FileIOOpenAction action, uint32_t mode, uint32_t retryTime) {
   if (!path) {
      SetLastError(kErrorInvalidAddress);
      return FILEIO_ERROR;
   }
   OpenAction platformAction = PlatformAction(action);
   FileIO_Invalidate(file);
   if (ExceedsPathLimit(path)) {
      SetLastError(kErrorInvalidParameter);
      return FILEIO_NAME_TOO_LONG;
   }
   flags = FileIONormalizeFlags(flags);
   file->fileName = NewText(path);
   FileIOResult locked = FileIO_Lock(file, flags);
   if (locked != FILEIO_SUCCESS) {
      return Abandon(file, GetLastError(), locked);
   }
   for (uint32_t elapsed = 0;;) {
      FileDescriptor opened = OpenFile(path, PlatformFlags(flags), platformAction, mode);
      if (opened) {
         file->handle = opened.Release();
         file->flags = flags;
         return FILEIO_SUCCESS;
      }
      int32_t error = GetLastError();
      if (elapsed >= retryTime || error != kErrorSharingViolation) {
         return Abandon(file, error, OpenErrorToResult(error));
      }
      elapsed += FileSleeper(10, 100);
   }
}

FileIOResult FileIO_Close(FileIODescriptor* file) {
   if (file->flags & FILEIO_FLAG_DELETE_ON_CLOSE) {
      RemoveOwnName(file);
   }
   bool closed = FileDescriptor(static_cast<int>(file->handle)).Close();
   int32_t error = GetLastError();
   FileIO_Unlock(file);
   free(file->fileName);
   FileIO_Invalidate(file);
   SetLastError(error);
   return closed ? FILEIO_SUCCESS : FILEIO_ERROR;
}

FileIOResult FileIO_Read(FileIODescriptor* file, void* buffer, size_t length, size_t* done) {
   VERIFY(length < kLengthLimit);
   return MoveBytes(
         [&](size_t& moved) {
            return ReadFile(static_cast<int>(file->handle), buffer, length, moved);
         },
         length, done);
}

FileIOResult FileIO_Write(FileIODescriptor* file, const void* buffer, size_t length, size_t* done) {
   VERIFY(length < kLengthLimit);
   return MoveBytes(
         [&](size_t& moved) {
            return WriteFile(static_cast<int>(file->handle), buffer, length, moved);
         },
         length, done);
}

int64_t FileIO_Seek(FileIODescriptor* file, int64_t distance, int origin) {
   return SeekFile(static_cast<int>(file->handle), distance, origin);
}

FileIOResult FileIO_Sync(FileIODescriptor* file) {
   return SyncFileData(static_cast<int>(file->handle)) ? FILEIO_SUCCESS
                                                       : FileIOErrorToResult(GetLastError());
}

bool FileIO_Truncate(FileIODescriptor* file, int64_t length) {
   return TruncateFile(static_cast<int>(file->handle), length);
}

int64_t FileIO_GetSize(FileIODescriptor* file) {
   FileStatus status;
   return GetFileStatus(static_cast<int>(file->handle), status) ? static_cast<int64_t>(status.size)
                                                                : -1;
}

FileIOResult FileIO_Access(const char* path, int) {
   return File_Exists(path) ? FILEIO_SUCCESS : FILEIO_ERROR;
}

const char* FileIO_MsgError(FileIOResult result) {
   switch (result) {
      case FILEIO_SUCCESS:
         return "@&!*@*@(msg.fileio.success)Success";
      case FILEIO_CANCELLED:
         return "@&!*@*@(msg.fileio.cancel)The operation was cancelled by the user";
      case FILEIO_ERROR:
         return "@&!*@*@(msg.fileio.generic)Error";
      case FILEIO_EXISTS:
         return "@&!*@*@(msg.fileio.exists)The file already exists";
      case FILEIO_LOCK_FAILED:
         return "@&!*@*@(msg.fileio.lock)Failed to lock the file";
      case FILEIO_EOF:
         return "@&!*@*@(msg.fileio.eof)Tried to read beyond the end of the file";
      case FILEIO_NOT_FOUND:
         return "@&!*@*@(msg.fileio.notfound)Could not find the file";
      case FILEIO_NO_PERMISSION:
         return "@&!*@*@(msg.fileio.noPerm)Insufficient permission to access the file";
      case FILEIO_NAME_TOO_LONG:
         return "@&!*@*@(msg.fileio.namelong)The file name is too long";
      case FILEIO_FILE_TOO_LARGE:
         return "@&!*@*@(msg.fileio.fBig)The file is too large";
      case FILEIO_NO_SPACE:
         return "@&!*@*@(msg.fileio.noSpc)There is no space left on the device";
      case FILEIO_QUOTA_EXCEEDED:
         return "@&!*@*@(msg.fileio.dQuot)There is no space left on the device";
      case FILEIO_RESERVED_12:
         NOT_IMPLEMENTED();
   }
   Warning("%s: bad code %d\n", __func__, result);
   return "@&!*@*@(msg.fileio.unknown)Unknown error";
}

const char* FileIO_MsgErrorText(FileIOResult result) {
   return strchr(FileIO_MsgError(result), ')') + 1;
}
