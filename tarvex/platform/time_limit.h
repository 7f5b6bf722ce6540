#pragma once

#include <chrono>

// An end to waits that may have none, for a process that is about to end.
namespace Tarvex::Platform {

// Calls `function` on the calling thread when the time has passed, in the midst of whatever the
// thread is stuck in. Replaces the thread's earlier limit. Takes SIGALRM over for the rest of the
// process's life. Needs no memory.
void SetTimeLimit(std::chrono::seconds limit, void (*function)());

// Starts the calling thread's limit anew, if it has one: there is progress.
void ExtendTimeLimit(std::chrono::seconds limit);

}  // namespace Tarvex::Platform
