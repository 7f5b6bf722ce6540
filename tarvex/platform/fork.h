#pragma once

#include <cstdint>

#include "tarvex/api.h"

// What a process needs that forks while other threads run, and whose child goes on without another
// program.
namespace Tarvex::Platform {

// How many forks lie between the process's program and the process. Whoever keeps it can tell later
// whether threads and locks of then are still there: in a child, only the forking thread is.
TARVEX_API int32_t CountForks();

// An object with a lock that another thread may hold at a fork, and that children go on using.
class TARVEX_API ForkAware {
public:
   ForkAware(const ForkAware&) = delete;
   ForkAware& operator=(const ForkAware&) = delete;

protected:
   ForkAware();
   virtual ~ForkAware();

   // Before a fork: takes the lock if it is free, so that the child finds all that it guards in
   // order. Asked again for a moment; a fork never waits for a thread that is stuck.
   virtual bool TryHoldForFork() { return true; }
   // After it, in the parent, when the lock was taken.
   virtual void ReleaseAfterFork() {}
   // In the child: makes the lock anew, free but for what the calling thread itself had taken
   // before.
   virtual void ResetInForkedChild([[maybe_unused]] bool wasHeld) {}

private:
   friend class ForkRegistry;

   ForkAware* _previous = nullptr;
   ForkAware* _next = nullptr;
   bool _isHeld = false;
};

}  // namespace Tarvex::Platform
