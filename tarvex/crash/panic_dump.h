#pragma once

#include <cstdint>

// The core dump of a panic (core_dump.h).
namespace Tarvex::System {

// Waits for a dump that another thread is writing, if any.
void WaitForOtherDump();

// Writes a dump without the heap and without any lock, all other threads being halted. Returns 0,
// or the error.
int32_t WritePanicDump();

// Compresses, in the background, what earlier processes had no time for: they ended in a panic.
void TidyUpDumps();

}  // namespace Tarvex::System
