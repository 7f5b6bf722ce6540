#include "tarvex/pool/completion_waiter.h"

#include "tarvex/system/clock.h"

namespace Tarvex::System {

void CompletionWaiter::Complete(const Exception* error) {
   const Synchronized lock(this);
   _error.reset(error ? error->Clone() : nullptr);
   _done = true;
   Signal();
}

void CompletionWaiter::WaitForCompletion(int64_t timeout) {
   const int64_t start = GetMonotonicTime();
   const Synchronized lock(this);
   while (!_done) {
      if (timeout < 0) {
         Wait();
         continue;
      }
      const int64_t left = timeout - (GetMonotonicTime() - start);
      if (left <= 0) {
         throw TimeoutException();
      }
      TimedWait(left);
   }
   if (_error) {
      _error->Throw();
   }
}

}  // namespace Tarvex::System
