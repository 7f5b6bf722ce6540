#pragma once

#include <chrono>

// Core dumps for a panic (core_dump.h).
namespace Tarvex::System {

// The first waits for a dump in progress on another thread and then writes its own; false when the
// calling thread is writing one. The second needs no memory, and takes the place of the first when
// that has not come to its end.
bool WritePanicDump();
void WriteEmergencyDump();
// How long a panic may take until the first has begun to write.
std::chrono::seconds GetPanicDumpPreparationTime();

}  // namespace Tarvex::System
