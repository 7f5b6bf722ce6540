#pragma once

namespace Tarvex::Platform {

// Gives the memory that the process has freed, and keeps for itself, back to the system. Whoever
// allocates meanwhile may wait: for milliseconds where little is free, or all in large pieces, and
// for seconds where it is a gigabyte in small ones. After a run of more than a tenth of a second,
// calls do nothing until a hundred times as long has passed. So anybody may call it after something
// large, and as often as that comes.
void ReturnFreeMemory();

// The same, but does nothing while the heaps have more than 10,000 free pieces: for whoever can
// leave the memory where it is.
void ReturnFreeMemoryIfCheap();

}  // namespace Tarvex::Platform
