#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

// Child processes.
namespace Tarvex::Platform {

struct SpawnRequest {
   // The program first: a path in either form, or a name to be searched for in PATH.
   std::vector<std::string> arguments;
   const std::vector<std::string>* environment = nullptr;  // "NAME=value"; null: the caller's
   std::string workingDirectory;                           // empty: the caller's
   // What the child gets as its standard streams; -1: the caller's.
   int32_t input = -1;
   int32_t output = -1;
   int32_t error = -1;
   bool ownSession = false;  // apart from the caller's terminal, and all that it starts with it
};

// Starts a program, which inherits no descriptors but the three above, and no signal settings. It
// runs as the process does, also when the calling thread impersonates a user.
// Returns the process's id; -1 when it cannot be started, a missing program included.
int32_t SpawnProcess(const SpawnRequest& request);

// Waits for a child to end, at most so long (negative: no limit). True when it has
// ended; that is told once. `exitCode` is 128 and the signal's number for a child that a signal has
// ended.
bool WaitForProcess(int32_t id, std::chrono::milliseconds timeout, int32_t& exitCode);

}  // namespace Tarvex::Platform
