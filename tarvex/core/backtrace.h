#pragma once

#include <cstdint>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::System {

// The return addresses of a thread's stack, innermost first. A plain value that can be compared and
// ordered, so that stacks can serve as keys.
class TARVEX_API Stacktrace {
public:
   static const int32_t MAX_FRAMES = 62;

   Stacktrace() = default;

   // Each captures the calling thread's stack, at most `limit` frames (a negative limit means all),
   // and returns the count. Capture is cheap, but its stack ends where code without frame pointers
   // has called; CaptureFull sees through that code.
   int32_t Capture();
   int32_t Capture(int32_t limit);
   int32_t CaptureFull();
   int32_t CaptureFull(int32_t limit);

   int32_t GetNumStackFrames() const { return _count; }
   // Null when there is no such frame.
   void* GetStackFrame(int32_t index) const;
   void* const* GetStackFrames() const { return _frames; }
   int32_t GetHash() const;

   // Orders by hash, then by count, then frame by frame.
   int32_t Compare(const Stacktrace& other) const;
   bool operator==(const Stacktrace& other) const { return Compare(other) == 0; }
   bool operator<(const Stacktrace& other) const { return Compare(other) < 0; }

private:
   int32_t GenerateHash() const;

   int32_t _count = 0;
   mutable int32_t _hash = 0;  // 0: not computed yet
   void* _frames[MAX_FRAMES] = {};
};

// A captured stack that formats itself as text on demand.
class TARVEX_API Backtrace : public virtual Object {
public:
   virtual const Stacktrace& GetStacktrace() const = 0;
   // Formats `count` frames from `first` into `out` and returns it.
   // mode: 0 addresses only, 1 with symbols, 2 as the debug setting "resolveSymbols" says.
   // style: 0 the full text, 1 and 2 the compact context block.
   virtual std::string& Format(std::string& out, int32_t mode, int32_t first, int32_t count,
                               int32_t style) const = 0;
};

}  // namespace Tarvex::System
