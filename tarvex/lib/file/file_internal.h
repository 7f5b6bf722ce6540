#pragma once

#include <cstdint>

#include "tarvex/lib/file/file_io.h"

// What the functions on files share among themselves.

// The number of file.h for a system error.
int FileMapErrorToErrno(const char* function, int32_t error);
// What that number means, for log lines.
const char* FileErrnoText(int number);

FileIOResult FileIOErrorToResult(int32_t error);
uint32_t FileIONormalizeFlags(uint32_t flags);

uint32_t FileSimpleRandom();
// Sleeps a random time between the bounds, in milliseconds, and returns it.
uint32_t FileSleeper(uint32_t minimum, uint32_t maximum);

// The directory below which the calling user's private one is made.
char* FileGetTmpDir(bool usePreferences);
bool File_DoesVolumeSupportAcls(const char* path);
bool FileIsWritableDir(const char* path);

// The rights of the calling thread to a path, as a mask of the ones below; returns a platform
// error.
enum FileRights : uint32_t {
   kFileGenericRead = 0x120089,
   kFileGenericWrite = 0x120116,
   kFileGenericExecute = 0x1200A0,
};
int32_t FileGetEffectiveAccess(const char* path, uint32_t* mask);
