#pragma once

#include "tarvex/core/backtrace.h"

namespace Tarvex::System {

// Holds the stack of the thread that makes it, captured quickly (for exceptions) or in full (for
// the end of the process).
class BacktraceImpl : public ObjectImpl, public virtual Backtrace {
public:
   explicit BacktraceImpl(bool full) { full ? _stack.CaptureFull() : _stack.Capture(); }

   const Stacktrace& GetStacktrace() const override { return _stack; }
   std::string& Format(std::string& out, int32_t mode, int32_t first, int32_t count,
                       int32_t style) const override;
   // The whole stack with symbols.
   std::string ToString() const override;

private:
   Stacktrace _stack;
};

}  // namespace Tarvex::System
