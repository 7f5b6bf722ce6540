#pragma once

#include <cstdint>

#include "tarvex/api.h"
#include "tarvex/lib/file/path.h"

// File operations that another process can make fail for a moment are retried for a bounded time
// with random sleeps. Those that return an int return one of the numbers below, 0 on success, and
// leave the platform's code as the last error.
enum FileErrno : int {
   kFileErrnoNone = 0,
   kFileErrnoNotFound = 2,
   kFileErrnoInputOutput = 5,
   kFileErrnoBadDescriptor = 9,
   kFileErrnoTimedOut = 11,
   kFileErrnoNoMemory = 12,
   kFileErrnoAccessDenied = 13,
   kFileErrnoBadAddress = 14,
   kFileErrnoBusy = 16,
   kFileErrnoExists = 17,
   kFileErrnoNotDirectory = 20,
   kFileErrnoInvalidArgument = 22,
   kFileErrnoTooManyOpenFiles = 24,
   kFileErrnoNoSpace = 28,
   kFileErrnoReadOnly = 30,
   kFileErrnoNameTooLong = 38,
   kFileErrnoNotSupported = 40,
   kFileErrnoNotEmpty = 41,
};

struct FileData {
   // Counts of 100 nanoseconds since 1601.
   uint64_t accessTime;
   uint64_t creationTime;
   uint64_t writeTime;
   uint64_t size;
   int type;       // 0 file, 1 directory
   uint32_t mode;  // what the caller may do, as permission bits for everyone
};

// Retry times are in milliseconds; 0 makes one attempt.
TARVEX_API int FileAttributesRetry(const char* path, uint32_t retryTime, FileData* data);
TARVEX_API int FileCreateDirectoryRetry(const char* path, uint32_t mode, uint32_t retryTime);
TARVEX_API int FileDeletionRetry(const char* path, bool handleLink, uint32_t retryTime);
TARVEX_API int FileRemoveDirectoryRetry(const char* path, uint32_t retryTime);
// Replaces an existing target.
TARVEX_API int File_RenameRetry(const char* oldPath, const char* newPath, uint32_t retryTime);
TARVEX_API int FileRename(const char* oldPath, const char* newPath);

// Puts the new file in place of the old one, atomically and durably: whatever happens, one of them
// is there, whole. On failure both stay.
TARVEX_API bool File_Replace(const char* oldFile, const char* newFile);

TARVEX_API int File_Unlink(const char* path);           // 0 or -1
TARVEX_API int File_UnlinkIfPresent(const char* path);  // the same; a missing file is success
TARVEX_API bool File_Exists(const char* path);
TARVEX_API bool File_IsDirectory(const char* path);
// True when the directory is there afterwards. Its parent must exist.
TARVEX_API bool File_EnsureDirectoryEx(const char* path);
TARVEX_API bool File_IsRemote(const char* path);
TARVEX_API bool File_SupportsMandatoryLock(const char* path);

// Walks the names in a directory, "." and ".." left out. The walk is null when the path is not a
// directory. Next gives a name that the caller frees, and false at the end with the last error 18.
struct FileWalk;
TARVEX_API FileWalk* File_WalkDirectoryStart(const char* path, uint32_t retryTime);
TARVEX_API bool File_WalkDirectoryNext(FileWalk* walk, char** name);
TARVEX_API void File_WalkDirectoryEnd(FileWalk* walk);

// The number of names in a directory, or -1. The names, when wanted, go to Util_FreeStringList.
TARVEX_API int FileListDirectoryRetry(const char* path, uint32_t retryTime, char*** names);

// Frees `count` texts (all up to the first null when negative) and the array.
TARVEX_API void Util_FreeStringList(char** texts, int64_t count);
