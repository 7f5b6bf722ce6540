#pragma once

#include <cstdint>

namespace Tarvex::Platform {

// Gives the memory that the process has freed, and keeps for itself, back to the system, once its
// callers have freed 32 MB since it last did so: whoever can't say how much it was has freed
// enough. Whoever allocates meanwhile may wait: for milliseconds where little is free, or all in
// large pieces, and for seconds where it is a gigabyte in small ones. After a run of more than a
// tenth of a second, the next one comes when a hundred times as long has passed, or 128 MB have
// been freed. So anybody may call it after something large, and as often as that comes.
void ReturnFreeMemory(int64_t freed = 32 << 20);

// What is free at the end of a thread's heap can't be given back in that way. From now on each heap
// does so itself, beyond 16 MB: for programs whose threads free much at a time.
void LimitFreeMemory();

// As ReturnFreeMemory, but does nothing while the heaps have more than 10,000 free pieces: for
// whoever can leave the memory where it is.
void ReturnFreeMemoryIfCheap();

}  // namespace Tarvex::Platform
