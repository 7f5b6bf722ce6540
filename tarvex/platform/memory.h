#pragma once

namespace Tarvex::Platform {

// Gives the memory that the process has freed, and keeps for itself, back to the system. Takes
// about a tenth of a second for a gigabyte; a thread that allocates meanwhile may wait for some of
// that.
void ReturnFreeMemory();

}  // namespace Tarvex::Platform
