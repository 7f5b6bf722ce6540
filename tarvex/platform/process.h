#pragma once

#include <cstdint>
#include <string>

// Processes as others see them.
namespace Tarvex::Platform {

int GetProcessId();

enum class ProcessExistence { kGone = 0, kExists = 1, kUnknown = 2 };

// A process that has ended counts as gone, also while its parent has yet to collect it.
ProcessExistence FindProcess(int id);

// Together with its id, tells a process from every other that this machine ever ran: a mark of the
// boot in the upper half, the clock ticks from the boot to the process's start in the lower. 0 when
// that cannot be read.
uint64_t GetProcessStart(int id);

// Process ids have a meaning only within one process-id namespace, of which each container has its
// own. 0 when that cannot be read.
uint64_t GetProcessNamespace();

// Bytes of memory that this process has in use for itself, swapped out or not: without mapped files
// and without what was only reserved. 0 when that cannot be read.
int64_t GetPrivateMemory();

// The path of the running program; empty when it cannot be read.
std::string GetProgramPath();

}  // namespace Tarvex::Platform
