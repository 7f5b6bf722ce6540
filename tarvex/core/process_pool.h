#pragma once

#include "tarvex/core/thread_pool.h"

namespace Tarvex::System {

// The pool for what belongs to the process and outlives the caller's work, such as a timer that is
// set once for everybody. It is the application's: a host's other pools may stop at any time, and
// then never run what they were given. The calling thread's, null without, until there is one.
ThreadPool* GetProcessPool();

}  // namespace Tarvex::System
