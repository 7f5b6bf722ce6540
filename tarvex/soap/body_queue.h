#pragma once

#include <functional>

#include "tarvex/core/work_queue.h"

namespace Tarvex::Soap {

// Where large bodies are written to their file, one piece at a time: a slow disk holds one thread.
// Beside the pool's queue for I/O and not in it, or small requests would wait until each large one
// has had its turn.
System::WorkQueue* GetBodyQueue();

// For what waits until others have made room: a function that posts the work for whom it began, not
// for whoever calls. Not to be called under a lock. The work may not throw.
std::function<void()> MakeWaiting(System::WorkQueue* queue, const std::function<void()>& work);

}  // namespace Tarvex::Soap
