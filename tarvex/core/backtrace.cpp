/*
 * Fills a fixed array with the calling thread's return addresses and orders such stacks by a
 * cached hash. Each capture clears the cache, so the next GetHash sums the new frames. Different
 * stacks can share a hash, so Compare goes on to counts and frames.
 */
#include "tarvex/core/backtrace.h"

#include <algorithm>

#include "tarvex/platform/stack.h"

namespace Tarvex::System {

namespace {

// A negative limit turns into a huge unsigned number: -1 becomes 4294967295 and is cut to 62, the
// size of `_frames`.
int32_t CutLimit(int32_t limit) {
   return static_cast<int32_t>(std::min<uint32_t>(limit, Stacktrace::MAX_FRAMES));
}

}  // namespace

int32_t Stacktrace::Capture() {
   return Capture(MAX_FRAMES);
}

int32_t Stacktrace::Capture(int32_t limit) {
   _hash = 0;
   _count = Platform::CaptureStack(_frames, CutLimit(limit));
   return _count;
}

int32_t Stacktrace::CaptureFull() {
   return CaptureFull(MAX_FRAMES);
}

int32_t Stacktrace::CaptureFull(int32_t limit) {
   _hash = 0;
   _count = Platform::UnwindStack(_frames, CutLimit(limit));
   return _count;
}

void* Stacktrace::GetStackFrame(int32_t index) const {
   // The unsigned comparison also rejects negative indexes, which become larger than the count.
   return static_cast<uint32_t>(index) < static_cast<uint32_t>(_count) ? _frames[index] : nullptr;
}

int32_t Stacktrace::GetHash() const {
   // An empty stack sums to 0 and is simply summed again on each call.
   if (_hash == 0) {
      _hash = GenerateHash();
   }
   return _hash;
}

int32_t Stacktrace::GenerateHash() const {
   auto hash = static_cast<uint32_t>(_count);
   for (int32_t i = 0; i < _count; ++i) {
      hash += static_cast<uint32_t>(reinterpret_cast<uint64_t>(_frames[i]) >> 3);
   }
   return static_cast<int32_t>(hash);
}

int32_t Stacktrace::Compare(const Stacktrace& other) const {
   if (GetHash() != other.GetHash()) {
      return GetHash() < other.GetHash() ? -1 : 1;
   }
   if (_count != other._count) {
      return _count - other._count;
   }
   for (int32_t i = 0; i < _count; ++i) {
      if (_frames[i] != other._frames[i]) {
         return _frames[i] < other._frames[i] ? -1 : 1;
      }
   }
   return 0;
}

}  // namespace Tarvex::System
