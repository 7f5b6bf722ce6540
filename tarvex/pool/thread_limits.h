#pragma once

#include "tarvex/core/thread_pool.h"

namespace Tarvex::System {

// Throws InvalidArgumentException when the requested limits shrink or contradict themselves.
TARVEX_API void CheckThreadLimits(const ThreadLimits& current, const ThreadLimits& requested);

}  // namespace Tarvex::System
