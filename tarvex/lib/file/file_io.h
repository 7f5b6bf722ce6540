#pragma once

#include <cstddef>
#include <cstdint>

#include "tarvex/api.h"

// A handle on one open file with whole-buffer reads and writes. Every failure is a FileIOResult,
// with the platform's code left as the last error. A descriptor belongs to one thread at a time.

struct FileLockToken;

struct FileIODescriptor {
   int64_t handle;  // -1 when not open
   uint32_t flags;
   char* fileName;
   FileLockToken* lockToken;
};

enum FileIOFlags : uint32_t {
   FILEIO_FLAG_READ = 0x1,
   FILEIO_FLAG_WRITE = 0x2,
   FILEIO_FLAG_WRITE_THROUGH = 0x4,
   FILEIO_FLAG_DELETE_ON_CLOSE = 0x8,
   FILEIO_FLAG_NO_BUFFERING = 0x10,  // writes go to the disk; buffers need no alignment
   FILEIO_FLAG_LOCK = 0x20,          // holds the file lock (file_lock.h) while open
   FILEIO_FLAG_OVERLAPPED = 0x40,
   FILEIO_FLAG_DENY_READ = 0x200,   // others may not read while this is open
   FILEIO_FLAG_DENY_WRITE = 0x400,  // others may not write while this is open
   FILEIO_FLAG_SEQUENTIAL = 0x800,
   FILEIO_FLAG_LOCK_MANDATORY = 0x2000,  // always fails: there are no mandatory locks
   FILEIO_FLAG_APPEND = 0x20000,
   // Fails with all but a regular file, and never waits for the other end of a pipe.
   FILEIO_FLAG_REGULAR = 0x40000,
   FILEIO_FLAG_SHARE_DELETE = 0x80000,  // always so here
   FILEIO_STATE_ADVISORY_LOCK = 0x100000,
   FILEIO_STATE_MANDATORY_LOCK = 0x200000,
};

enum FileIOOpenAction {
   FILEIO_ACTION_OPEN = 0,
   FILEIO_ACTION_OPEN_TRUNCATE = 1,
   FILEIO_ACTION_OPEN_OR_CREATE = 2,
   FILEIO_ACTION_CREATE_NEW = 3,
   FILEIO_ACTION_CREATE_OR_TRUNCATE = 4,
};

enum FileIOResult {
   FILEIO_SUCCESS = 0,
   FILEIO_CANCELLED = 1,
   FILEIO_ERROR = 2,
   FILEIO_EXISTS = 3,
   FILEIO_LOCK_FAILED = 4,
   FILEIO_EOF = 5,
   FILEIO_NOT_FOUND = 6,
   FILEIO_NO_PERMISSION = 7,
   FILEIO_NAME_TOO_LONG = 8,
   FILEIO_FILE_TOO_LARGE = 9,
   FILEIO_NO_SPACE = 10,
   FILEIO_QUOTA_EXCEEDED = 11,
   FILEIO_RESERVED_12 = 12,
};

TARVEX_API void FileIO_Invalidate(FileIODescriptor* file);
TARVEX_API bool FileIO_IsValid(const FileIODescriptor* file);

// Opens a file. While another opener denies it, or holds the file lock, tries for about 2 s when
// the flags deny or lock, else once; OpenRetry takes the time in milliseconds. A failure leaves
// nothing behind. While the file is open, another program's exclusive lock (fcntl) on the whole of
// it fails; while such a lock is held, nobody can deny.
TARVEX_API FileIOResult FileIO_Open(FileIODescriptor* file, const char* path, uint32_t flags,
                                    FileIOOpenAction action);
TARVEX_API FileIOResult FileIO_OpenRetry(FileIODescriptor* file, const char* path, uint32_t flags,
                                         FileIOOpenAction action, uint32_t retryTime);
TARVEX_API FileIOResult FileIOCreateRetry(FileIODescriptor* file, const char* path, uint32_t flags,
                                          FileIOOpenAction action, uint32_t mode,
                                          uint32_t retryTime);

// The descriptor is invalid afterwards, also on failure.
TARVEX_API FileIOResult FileIO_Close(FileIODescriptor* file);

// Move the whole length, below 2 GB. `done`, which may be null, is what was moved, also on failure;
// a read that meets the end of the file is FILEIO_EOF.
TARVEX_API FileIOResult FileIO_Read(FileIODescriptor* file, void* buffer, size_t length,
                                    size_t* done);
TARVEX_API FileIOResult FileIO_Write(FileIODescriptor* file, const void* buffer, size_t length,
                                     size_t* done);

// Origin 0 start, 1 current, 2 end. The new position, or -1.
TARVEX_API int64_t FileIO_Seek(FileIODescriptor* file, int64_t distance, int origin);
TARVEX_API FileIOResult FileIO_Sync(FileIODescriptor* file);
// Leaves the position where it is.
TARVEX_API bool FileIO_Truncate(FileIODescriptor* file, int64_t length);
TARVEX_API int64_t FileIO_GetSize(FileIODescriptor* file);

// FILEIO_SUCCESS when the path exists, whatever the mode asks for.
TARVEX_API FileIOResult FileIO_Access(const char* path, int mode);

// The lock step of opening and closing, for a descriptor that has its name.
TARVEX_API FileIOResult FileIO_Lock(FileIODescriptor* file, uint32_t flags);
TARVEX_API FileIOResult FileIO_Unlock(FileIODescriptor* file);

// The message of a result, with its message id in front and without.
TARVEX_API const char* FileIO_MsgError(FileIOResult result);
TARVEX_API const char* FileIO_MsgErrorText(FileIOResult result);
