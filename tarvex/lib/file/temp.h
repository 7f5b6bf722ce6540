#pragma once

#include <cstdint>

#include "tarvex/api.h"

// Private temporary directories and files. Texts returned are new allocations that the caller
// frees.

// The directory of the calling user for temporary files, made when missing and tested at each call;
// null when none can be had. With preferences allowed, "tmpDirectory" says where it goes.
TARVEX_API char* File_GetSafeTmpDir(bool usePreferences);

// Creates and opens a file for the caller alone. The tag is the start of its name, or a full path
// to that; null for the usual one. Returns the open descriptor, or -1.
TARVEX_API int File_MakeSafeTempFile(const char* tag, char** path);

using File_MakeTempNameFunc = char*(uint32_t number, void* data);

// Creates a file (its descriptor is returned) or a directory (0 is returned) under the first free
// name that the function forms from random numbers: odd ones for files, even ones for directories.
// On failure -1, with errno set.
TARVEX_API int File_MakeTempEx(const char* directory, bool createFile,
                               File_MakeTempNameFunc* makeName, void* data, char** path);
