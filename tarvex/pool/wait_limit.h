#pragma once

#include "tarvex/platform/deadline.h"

namespace Tarvex::System {

class WorkDispatcher;

// Ends waits that might never end. What a worker waits for may stand in line behind others that
// wait, where the system allows no further thread. So when nothing in the line has got on for a
// minute, all workers give up that have waited as long. Other threads only have their deadline.
//
//    WaitLimit limit(deadline);
//    while (!_done && !limit.IsOver()) {
//       _changed.WaitUntil(_mutex, limit.GetNext());
//    }
class WaitLimit {
public:
   // The wait begins now, on the calling thread.
   explicit WaitLimit(const Platform::Deadline& deadline);

   // Takes no lock. The caller then throws TimeoutException.
   bool IsOver();
   // When to ask again.
   const Platform::Deadline& GetNext() const {
      return _nextLook.GetEnd() < _deadline.GetEnd() ? _nextLook : _deadline;
   }

private:
   const Platform::Deadline _deadline;
   const WorkDispatcher* const _dispatcher;  // whose worker waits; null for other threads
   const Platform::Deadline::Clock::time_point _begin;
   Platform::Deadline _nextLook;
};

}  // namespace Tarvex::System
