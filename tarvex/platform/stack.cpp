#include "tarvex/platform/stack.h"

#include <execinfo.h>

namespace Tarvex::Platform {

namespace {

// The first call loads the unwinder, which allocates; it must not happen inside a crash.
[[maybe_unused]] const int loaded = [] {
   void* frame;
   return backtrace(&frame, 1);
}();

}  // namespace

int32_t CaptureStack(void** frames, int32_t limit) {
   return limit > 0 ? backtrace(frames, limit) : 0;
}

}  // namespace Tarvex::Platform
