#pragma once

#include "tarvex/core/backtrace.h"

namespace Tarvex::System {

// The first line of a back trace's text, and one for a frame. They need no heap, which may be what
// has failed: so names of templates stay as the linker has them.
void FormatBacktraceBegin(char* buffer, size_t size);
void FormatBacktraceFrame(int32_t index, const void* address, bool withSymbol, char* buffer,
                          size_t size);
inline constexpr char kBacktraceEnd[] = "[backtrace end]";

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
