#pragma once

#include <chrono>
#include <cstdint>

#include "tarvex/api.h"

// Waiting until descriptors have something to do.
namespace Tarvex::Platform {

struct Watched {
   int32_t descriptor;
   bool forWriting;  // wait until it can be written, else until it can be read
   bool ready;       // the answer; also true for a descriptor that is broken or at its end
};

// Waits until one is ready or the time has passed; negative for no limit. Returns how many are
// ready, -1 when one is no open descriptor or the system refuses.
int32_t WaitForDescriptors(Watched* watched, int32_t count, std::chrono::microseconds timeout);

// A descriptor that can be read from the moment it is signalled until it is cleared. -1 when the
// system refuses.
int32_t CreateEventDescriptor();
bool SignalEventDescriptor(int32_t descriptor);
bool ClearEventDescriptor(int32_t descriptor);

}  // namespace Tarvex::Platform
