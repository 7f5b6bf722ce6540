#pragma once

#include <cstdint>

#include "tarvex/api.h"

struct FileLockToken;
struct MsgList;

// A lock on a file that works between processes, and between machines that share a file system. It
// is made of ordinary files in the directory "<file>.lck", which for a moment may be called
// "<file>.lck.new"; the locked file need not exist.

constexpr uint32_t kFileLockWaitForever = 0xFFFFFFFF;

// Takes the lock, shared with other readers when `readOnly`, within `maximumWait` milliseconds (0
// tries once). Null on failure, with an error number of file.h in `error`: 0 means that the time
// ran out. `messages` may be null. Any thread may call; two locks of one process exclude each other
// too.
TARVEX_API FileLockToken* FileLock_Lock(const char* path, bool readOnly, uint32_t maximumWait,
                                        int* error, MsgList** messages);

// Releases and frees the token, also when it returns false.
TARVEX_API bool FileLock_Unlock(FileLockToken* token, int* error, MsgList** messages);
