/*
 * Ends a wait at its own deadline or, for a pool's worker, once the dispatcher has given up on
 * waits as old as this one.
 */
#include "tarvex/pool/wait_limit.h"

#include "tarvex/pool/pool_thread.h"
#include "tarvex/pool/work_dispatcher.h"

namespace Tarvex::System {

using Platform::Deadline;

namespace {

constexpr std::chrono::seconds kLookInterval{5};

}  // namespace

WaitLimit::WaitLimit(const Deadline& deadline)
      : _deadline(deadline),
        _dispatcher(poolThread.waitMark ? poolThread.waitMark->dispatcher : nullptr),
        _begin(Deadline::Clock::now()),
        _nextLook(_dispatcher ? Deadline(WorkDispatcher::kLongestStandstill) : Deadline()) {}

bool WaitLimit::IsOver() {
   if (_deadline.IsOver()) {
      return true;
   }
   if (!_nextLook.IsOver()) {
      return false;
   }
   _nextLook = Deadline(kLookInterval);
   // Only workers may get here: for other threads _nextLook must never end, since their
   // _dispatcher is null.
   return _dispatcher->HasGivenUp(_begin);
}

}  // namespace Tarvex::System
