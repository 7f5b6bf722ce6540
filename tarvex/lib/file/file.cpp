#include "tarvex/lib/file/file.h"

#include <cstdlib>
#include <string>

#include "tarvex/lib/digest/random.h"
#include "tarvex/lib/file/file_internal.h"
#include "tarvex/lib/lock/guard.h"
#include "tarvex/lib/lock/thread_util.h"
#include "tarvex/lib/log/error_text.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/platform/clock.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/process.h"

using namespace Tarvex::Platform;

namespace {

constexpr uint32_t kShortestRetrySleep = 10;
constexpr uint32_t kLongestRetrySleep = 100;

struct ErrorPair {
   int32_t error;
   int number;
};

constexpr ErrorPair kErrnoTable[] = {
      {0, kFileErrnoNone},
      {1, kFileErrnoInvalidArgument},
      {2, kFileErrnoNotFound},
      {3, kFileErrnoNotFound},
      {4, kFileErrnoTooManyOpenFiles},
      {5, kFileErrnoAccessDenied},
      {6, kFileErrnoBadDescriptor},
      {8, kFileErrnoNoMemory},
      {12, kFileErrnoInvalidArgument},
      {14, kFileErrnoNoMemory},
      {16, kFileErrnoBusy},
      {19, kFileErrnoReadOnly},
      {27, kFileErrnoInputOutput},
      {29, kFileErrnoInputOutput},
      {30, kFileErrnoInputOutput},
      {31, kFileErrnoInputOutput},
      {32, kFileErrnoAccessDenied},
      {50, kFileErrnoNotSupported},
      {80, kFileErrnoExists},
      {82, kFileErrnoAccessDenied},
      {87, kFileErrnoInvalidArgument},
      {112, kFileErrnoNoSpace},
      {123, kFileErrnoInvalidArgument},
      {145, kFileErrnoNotEmpty},
      {148, kFileErrnoBusy},
      {160, kFileErrnoInvalidArgument},
      {183, kFileErrnoExists},
      {206, kFileErrnoNameTooLong},
      {267, kFileErrnoNotDirectory},
      {303, kFileErrnoNotFound},
      {487, kFileErrnoBadAddress},
      {1117, kFileErrnoInputOutput},
};

// Only a conflict with another opener passes by itself; a missing permission does not.
bool FileIsRetriableError(int32_t error) {
   return error == kErrorSharingViolation;
}

// Runs an operation until it succeeds, fails for good or the time is up. The platform's error is
// the result.
template <typename Operation>
int32_t Retry(uint32_t retryTime, Operation operation) {
   for (uint32_t elapsed = 0;;) {
      int32_t error = operation() ? kErrorNone : GetLastError();
      if (elapsed >= retryTime || !FileIsRetriableError(error)) {
         return error;
      }
      elapsed += FileSleeper(kShortestRetrySleep, kLongestRetrySleep);
   }
}

int Finish(const char* function, const char* paths, uint32_t retryTime, int32_t error) {
   if (retryTime != 0 && FileIsRetriableError(error)) {
      Log("FILE: %s: Retry time expired (%u, %s); last error %s (%d)\n", function, retryTime, paths,
          Err_CodeToString(error), error);
   } else if (error != kErrorNone) {
      Log("FILE: %s: Non-retriable error encountered (%s): %s (%d)\n", function, paths,
          Err_CodeToString(error), error);
   }
   return FileMapErrorToErrno(function, error);
}

template <typename Operation>
int RetryOnPath(const char* function, const char* path, uint32_t retryTime, Operation operation) {
   if (!path) {
      return Finish(function, "(null)", 0, kErrorInvalidAddress);
   }
   return Finish(function, path, retryTime, Retry(retryTime, operation));
}

}  // namespace

int FileMapErrorToErrno(const char* function, int32_t error) {
   int number = -1;
   for (const ErrorPair& pair : kErrnoTable) {
      if (pair.error == error) {
         number = pair.number;
      }
   }
   if (number < 0) {
      Log("FILE: %s unmapped error code %d\n", function, error);
      number = kFileErrnoInputOutput;
   }
   SetLastError(error);
   return number;
}

const char* FileErrnoText(int number) {
   switch (number) {
      case kFileErrnoTimedOut:
         return "The lock was not granted in time";
      case kFileErrnoBusy:
         return "The file is busy";
      case kFileErrnoInputOutput:
         return Err_CodeToString(kErrorIoDevice);
      case kFileErrnoInvalidArgument:
         return Err_CodeToString(kErrorInvalidParameter);
      default:
         break;
   }
   for (const ErrorPair& pair : kErrnoTable) {
      if (pair.number == number) {
         return Err_CodeToString(pair.error);
      }
   }
   return "Unknown error";
}

int32_t FileGetEffectiveAccess(const char* path, uint32_t* mask) {
   struct Right {
      int mode;
      uint32_t mask;
   };
   constexpr Right kRights[] = {{kAccessRead, kFileGenericRead},
                                {kAccessWrite, kFileGenericWrite},
                                {kAccessExecute, kFileGenericExecute}};
   *mask = 0;
   if (IsNetworkPath(path)) {
      return kErrorNotSupported;
   }
   if (!CheckAccess(path, kAccessExists)) {
      return GetLastError();
   }
   for (const Right& right : kRights) {
      if (CheckAccess(path, right.mode)) {
         *mask |= right.mask;
      }
   }
   return kErrorNone;
}

int FileAttributesRetry(const char* path, uint32_t retryTime, FileData* data) {
   if (!path) {
      return FileMapErrorToErrno(__func__, kErrorInvalidAddress);
   }
   FileStatus status;
   int32_t error = Retry(retryTime, [&] { return GetFileStatus(path, status); });
   if (error == kErrorNone && data) {
      data->accessTime = To100NsFrom1601(status.accessed);
      data->creationTime = To100NsFrom1601(status.created);
      data->writeTime = To100NsFrom1601(status.modified);
      data->size = status.size;
      data->type = status.type == FileType::kDirectory;
      data->mode = (status.mode & 0222 ? 0666 : 0444) | (data->type ? 0111 : 0);
      uint32_t rights;
      if (FileGetEffectiveAccess(path, &rights) == kErrorNone) {
         data->mode &= (rights & kFileGenericRead) == kFileGenericRead ? ~0u : ~0444u;
         data->mode &= (rights & kFileGenericWrite) == kFileGenericWrite ? ~0u : ~0222u;
      }
   }
   return FileMapErrorToErrno(__func__, error);
}

int FileCreateDirectoryRetry(const char* path, uint32_t mode, uint32_t retryTime) {
   return RetryOnPath(__func__, path, retryTime, [&] { return CreateDirectory(path, mode); });
}

int FileDeletionRetry(const char* path, bool, uint32_t retryTime) {
   return RetryOnPath(__func__, path, retryTime, [&] { return RemoveFile(path); });
}

int FileRemoveDirectoryRetry(const char* path, uint32_t retryTime) {
   return RetryOnPath(__func__, path, retryTime, [&] { return RemoveDirectory(path); });
}

int File_RenameRetry(const char* oldPath, const char* newPath, uint32_t retryTime) {
   if (!oldPath || !newPath) {
      return Finish(__func__, "(null)", 0, kErrorInvalidAddress);
   }
   std::string both = std::string(oldPath) + ", " + newPath;
   return RetryOnPath(__func__, both.c_str(), retryTime,
                      [&] { return RenameFile(oldPath, newPath, true); });
}

int FileRename(const char* oldPath, const char* newPath) {
   return File_RenameRetry(oldPath, newPath, 0);
}

bool File_Replace(const char* oldFile, const char* newFile) {
   return oldFile && newFile ? ReplaceFile(oldFile, newFile) : Fail(kErrorInvalidParameter);
}

int File_Unlink(const char* path) {
   return FileDeletionRetry(path, false, 0) == kFileErrnoNone ? 0 : -1;
}

int File_UnlinkIfPresent(const char* path) {
   int number = FileDeletionRetry(path, false, 0);
   return number == kFileErrnoNone || number == kFileErrnoNotFound ? 0 : -1;
}

bool File_Exists(const char* path) {
   return path ? CheckAccess(path, kAccessExists) : Fail(kErrorInvalidAddress);
}

bool File_IsDirectory(const char* path) {
   FileStatus status;
   return path ? GetFileStatus(path, status) && status.type == FileType::kDirectory
               : Fail(kErrorInvalidAddress);
}

bool File_EnsureDirectoryEx(const char* path) {
   if (File_IsDirectory(path)) {
      return true;
   }
   int number = FileCreateDirectoryRetry(path, 0777, 0);
   if (number == kFileErrnoNone || (number == kFileErrnoExists && File_IsDirectory(path))) {
      return true;
   }
   Log("FILE: %s: Failed to create %s. Error = %d\n", __func__, path ? path : "(null)", number);
   return false;
}

bool File_IsRemote(const char* path) {
   return path && IsRemoteFile(path);
}

bool File_SupportsMandatoryLock(const char*) {
   return false;
}

uint32_t FileSimpleRandom() {
   static std::atomic<MXUserExclLock*> storage{nullptr};
   static void* state = nullptr;
   static int seededFor = 0;
   const MXUserExclGuard hold(
         MXUser_CreateSingletonExclLockInt(&storage, "fileSimpleRandomLock", 0xFF000000));
   // A forked child must not draw its parent's numbers.
   int process = GetProcessId();
   if (seededFor != process) {
      free(state);
      state = Random_QuickSeed(process);
      seededFor = process;
   }
   return Random_Quick(state);
}

uint32_t FileSleeper(uint32_t minimum, uint32_t maximum) {
   constexpr uint32_t kLongestSlice = 900;
   uint32_t total = minimum;
   if (maximum != minimum) {
      float fraction = static_cast<float>(FileSimpleRandom()) / 4294967296.0f;
      total += static_cast<uint32_t>(fraction * static_cast<float>(maximum - minimum));
   }
   for (uint32_t left = total; left > 0;) {
      uint32_t slice = std::min(left, kLongestSlice);
      Util_SleepMicroseconds(slice * 1000);
      left -= slice;
   }
   return total;
}
