#pragma once

#include <cstdint>

// Core files: what a process held in memory, and where each of its threads stood, in the form that
// debuggers read. Written without memory of its own and without any lock, so that it works in the
// midst of a crash.
namespace Tarvex::Platform {

// Creates the file with the next number of a series ("PREFIX" NUMBER "EXTENSION") for writing, and
// the directory with its parents when it is missing. Compressed members (".gz") count. Of the older
// members as many are deleted as make `maxFiles` with the new one; -1 keeps them all. The directory
// is a native path. -1 on failure.
int32_t CreateNumberedFile(const char* directory, const char* prefix, const char* extension,
                           int32_t maxFiles);

// Halts all other threads of the process, wherever they are, until they are released: whoever calls
// this can rely on no lock that one of them may hold. Threads that block all signals go on. For one
// thread at a time; a second call changes nothing.
void StopOtherThreads();
void ReleaseOtherThreads();

// Writes the process as it is now to an empty file, which only its owner may read from then on.
// Other threads stand still until a copy of the process has been made, which does the writing;
// those that StopOtherThreads has halted stay so. Gives up when the file has not grown for a while,
// and extends the thread's time limit (time_limit.h) as long as it grows. The file is removed after
// a failure. Not supported in a build with sanitizers.
bool WriteCoreFile(int32_t descriptor);

}  // namespace Tarvex::Platform
