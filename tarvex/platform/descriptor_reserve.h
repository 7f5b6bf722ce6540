#pragma once

namespace Tarvex::Platform {

// Lets a process that has run out of descriptors open a few files more, to tell why it ends: gives
// back some that have been kept since the start, and raises the limit as far as the process may.
// Needs no memory.
void ReleaseDescriptorReserve();

}  // namespace Tarvex::Platform
