#include "tarvex/pool/completion_waiter.h"

#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/deadline.h"

namespace Tarvex::System {

void CompletionWaiter::Complete(const Exception* error) {
   const Synchronized lock(this);
   _error.reset(error ? error->Clone() : nullptr);
   _done = true;
   Signal();
}

void CompletionWaiter::WaitForCompletion(int64_t timeout) {
   const Platform::Deadline deadline{std::chrono::microseconds(timeout)};
   const WaitScope wait;
   const Synchronized lock(this);
   while (!_done) {
      if (deadline.IsOver()) {
         throw TimeoutException();
      }
      TimedWait(deadline.GetLeft().count());
   }
   if (_error) {
      _error->Throw();
   }
}

}  // namespace Tarvex::System
