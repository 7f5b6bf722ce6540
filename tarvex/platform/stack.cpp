/*
 * Collects the calling thread's return addresses in one of two ways. CaptureStack follows the
 * saved frame pointers within the thread's stack, whose limits PrepareStackCapture keeps in
 * `bounds`. Where that yields nothing, or a sanitizer is built in, it falls back to UnwindStack,
 * which lets the unwinder call TakeFrame for each frame.
 */
#include "tarvex/platform/stack.h"

#include <pthread.h>
#include <unwind.h>

#include <algorithm>

namespace Tarvex::Platform {

namespace {

struct Frame {
   const Frame* caller;
   void* returnAddress;
};

struct StackBounds {
   uintptr_t low = 0;
   uintptr_t high = 0;  // 0: not asked yet
};

constinit thread_local StackBounds bounds;

StackBounds ThisStackBounds() {
   pthread_attr_t attributes;
   void* low = nullptr;
   size_t size = 0;
   if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
      pthread_attr_getstack(&attributes, &low, &size);
      pthread_attr_destroy(&attributes);
   }
   const auto start = reinterpret_cast<uintptr_t>(low);
   // At least 1, since 0 would mean not asked yet. After a failed query the bounds are {0, 1};
   // WalkFrames then makes its upper limit 0, accepts no frame, and CaptureStack unwinds instead.
   return {start, std::max<uintptr_t>(start + size, 1)};
}

// Follows the chain of saved frame pointers. Code that was built without them may have left any
// value there, so a frame counts only when it lies above the one before it on the thread's stack.
int32_t WalkFrames(const Frame* frame, void** frames, int32_t limit) {
   const uintptr_t high = bounds.high - std::min(bounds.high, sizeof(Frame));
   uintptr_t low = bounds.low;
   int32_t count = 0;
   while (count < limit) {
      const auto place = reinterpret_cast<uintptr_t>(frame);
      // The return address is tested last, as reading it needs a place that is on the stack and
      // aligned.
      if (place < low || place > high || place % alignof(Frame) != 0 || !frame->returnAddress) {
         break;
      }
      frames[count++] = frame->returnAddress;
      // The next frame must lie above all of this one, so a chain that loops back ends.
      low = place + sizeof(Frame);
      frame = frame->caller;
   }
   return count;
}

struct Unwinding {
   void** frames;
   const int32_t limit;
   int32_t count;
};

_Unwind_Reason_Code TakeFrame(_Unwind_Context* context, void* data) {
   auto& unwinding = *static_cast<Unwinding*>(data);
   int isInterrupted = 0;
   const uintptr_t address = _Unwind_GetIPInfo(context, &isInterrupted);
   if (unwinding.count == unwinding.limit || address == 0) {
      return _URC_END_OF_STACK;
   }
   // An interrupted frame has the address of the instruction itself, not the one behind it. 0x1000
   // becomes 0x1001, and a search that subtracts one, as FindRawSymbol does, gets back to 0x1000.
   unwinding.frames[unwinding.count++] = reinterpret_cast<void*>(address + (isInterrupted ? 1 : 0));
   return _URC_NO_REASON;
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kFramePointersUsable = false;  // their runtimes sit between our frames
#else
constexpr bool kFramePointersUsable = true;
#endif

}  // namespace

void PrepareStackCapture() {
   if (bounds.high == 0) {
      bounds = ThisStackBounds();
   }
}

bool IsBelowStack(const void* address) {
   constexpr uintptr_t kReach = 64 * 1024;
   const auto place = reinterpret_cast<uintptr_t>(address);
   // Without PrepareStackCapture `low` is 0, and the answer is false for every address.
   return place < bounds.low && bounds.low - place <= kReach;
}

int32_t CaptureStack(void** frames, int32_t limit) {
   if (limit <= 0) {
      return 0;
   }
   if constexpr (kFramePointersUsable) {
      PrepareStackCapture();
      const auto* frame = static_cast<const Frame*>(__builtin_frame_address(0));
      const int32_t count = WalkFrames(frame, frames, limit);
      if (count > 0) [[likely]] {
         return count;
      }
   }
   return UnwindStack(frames, limit);
}

int32_t UnwindStack(void** frames, int32_t limit) {
   Unwinding unwinding{frames, limit, 0};
   if (limit > 0) {
      _Unwind_Backtrace(TakeFrame, &unwinding);
   }
   return unwinding.count;
}

}  // namespace Tarvex::Platform
