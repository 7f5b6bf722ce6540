#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>

// The standard streams of a process that runs whatever becomes of those who started it.
namespace Tarvex::Platform {

// Streams that are closed lead nowhere from now on, and from the start of a program that begins
// without them: otherwise the next file that is opened would get what is printed. Writing to a pipe
// without a reader, or to a file that may grow no more (ulimit -f), fails and does not end the
// process, unless the host handles that signal itself; programs that the host starts are as usual.
void SecureStandardStreams();

// The last of this alone, for hosts that have not started the application. OpenFile does it.
void SecureFileWrites();

// Writes to standard output, but gives up (error 1460) when its reader takes nothing for so long.
bool WriteOutputInTime(const void* buffer, size_t length, std::chrono::microseconds patience);

}  // namespace Tarvex::Platform
