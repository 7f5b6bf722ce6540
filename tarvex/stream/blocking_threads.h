#pragma once

#include <cstddef>
#include <deque>
#include <functional>

#include "tarvex/platform/mutex.h"

namespace Tarvex::System {

// Threads for calls that may block for half a minute and that nothing can interrupt: one for each
// call, so that none waits for another, up to a number at which something else is wrong. They end
// when there is nothing to do. Never destroyed.
class BlockingThreads {
public:
   static constexpr size_t kMostThreads = 500;

   // False, with the last error, when there is no thread for it and the system refuses one.
   bool Post(std::function<void()> call);

private:
   void Run();
   // Waits a while for the next call; an empty one ends the thread.
   std::function<void()> Take();

   Platform::Mutex _mutex;
   Platform::ConditionVariable _posted;
   std::deque<std::function<void()>> _waiting TARVEX_GUARDED_BY(_mutex);
   size_t _threads TARVEX_GUARDED_BY(_mutex) = 0;
   size_t _idle TARVEX_GUARDED_BY(_mutex) = 0;
};

}  // namespace Tarvex::System
