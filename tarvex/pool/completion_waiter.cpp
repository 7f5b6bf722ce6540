/*
 * Passes an operation's outcome to a waiting thread: Complete stores it under the object's lock
 * and signals, WaitForCompletion rethrows it.
 */
#include "tarvex/pool/completion_waiter.h"

#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/pool/wait_limit.h"

namespace Tarvex::System {

void CompletionWaiter::Complete(const Exception* error) {
   const Synchronized lock(this);
   _error.reset(error ? error->Clone() : nullptr);
   _done = true;
   Signal();
}

void CompletionWaiter::WaitForCompletion(int64_t timeout) {
   WaitLimit limit{Platform::Deadline(std::chrono::microseconds(timeout))};
   const WaitScope wait;
   const Synchronized lock(this);
   // Tested before the limit, so a completion at the last moment still counts.
   while (!_done) {
      if (limit.IsOver()) {
         throw TimeoutException();
      }
      TimedWait(limit.GetNext().GetLeft().count());
   }
   if (_error) {
      _error->Throw();
   }
}

}  // namespace Tarvex::System
