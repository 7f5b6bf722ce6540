#pragma once

#include <memory>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"

namespace Tarvex::System {

// Lets a thread wait for an asynchronous operation: bind Complete as its completion, then wait.
class CompletionWaiter : public WaitableObjectImpl {
public:
   // Keeps a copy of the error; null is success.
   void Complete(const Exception* error);
   // Throws the operation's error, or TimeoutException when the time (microseconds, negative for no
   // limit) passes first; the operation then goes on.
   void WaitForCompletion(int64_t timeout);

private:
   bool _done TARVEX_GUARDED_BY(this) = false;
   std::unique_ptr<Exception> _error TARVEX_GUARDED_BY(this);
};

}  // namespace Tarvex::System
