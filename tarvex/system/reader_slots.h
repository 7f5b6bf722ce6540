#pragma once

#include <atomic>
#include <cstdint>

namespace Tarvex::System {

// Where threads note which locks they read, so that many readers of one lock need not all write to
// that lock's memory. Each thread has a cache line of its own with a few slots; when there are more
// threads than lines, some share one. A slot holds the address of a lock, or that and kCounted once
// a writer has counted the hold in the lock itself.
class ReaderSlots {
public:
   using Slot = std::atomic<uintptr_t>;
   static constexpr uintptr_t kCounted = 1;

   // Chooses the calling thread's line.
   ReaderSlots() : _line(&sLines[sThreads++ % kLines]) {}

   // The only slot of this thread that may hold this lock. It may be taken by another.
   Slot* For(const void* lock) const { return &_line->slots[Place(lock)]; }

   // Calls `function` with each slot of any thread that may hold the lock.
   template <typename Function>
   static void ForAll(const void* lock, Function function) {
      const uint64_t used = sThreads.load();
      for (uint32_t i = 0; i < used && i < kLines; ++i) {
         function(sLines[i].slots[Place(lock)]);
      }
   }

private:
   static constexpr uint32_t kLines = 64;

   struct alignas(64) Line {
      Slot slots[8];
   };

   static uint32_t Place(const void* lock) {
      return static_cast<uint32_t>((reinterpret_cast<uintptr_t>(lock) * 0x9E3779B97F4A7C15) >> 61);
   }

   static constinit inline Line sLines[kLines]{};
   static constinit inline std::atomic<uint64_t> sThreads{0};  // that have ever had a line

   Line* _line;
};

}  // namespace Tarvex::System
