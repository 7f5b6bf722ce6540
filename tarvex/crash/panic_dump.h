#pragma once

// The core dump of a panic (core_dump.h).
namespace Tarvex::System {

// Waits for a dump that another thread is writing, if any.
void WaitForOtherDump();

// Writes a dump without the heap and without any lock, all other threads being halted. Dumps that
// were to be compressed are left to the next start. Returns 0, or the error.
int32_t WritePanicDump();

}  // namespace Tarvex::System
