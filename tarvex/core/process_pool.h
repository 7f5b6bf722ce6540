#pragma once

#include "tarvex/core/thread_pool.h"

namespace Tarvex::System {

// What has a queue runs on that queue; all else that the library starts runs on the application's
// pool, which is this one. A host's other pools may stop at any time, and then never run what they
// were given. The calling thread's, null without, until there is one.
ThreadPool* GetProcessPool();

}  // namespace Tarvex::System
