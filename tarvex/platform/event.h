#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

// What one thread sleeps on until another one wakes it.
namespace Tarvex::Platform {

// Stays set once it is set. One word, made for the waiter's stack: only one thread waits, and it
// may destroy the event as soon as it has seen it set, also while Set still runs.
class Event {
public:
   constexpr Event() = default;
   Event(const Event&) = delete;
   Event& operator=(const Event&) = delete;

   void Set();
   bool IsSet() const { return _state.load(std::memory_order_acquire) == kSet; }
   void Wait() { Wait(std::chrono::microseconds(-1)); }
   // Negative for no limit. Returns whether the event is set.
   bool Wait(std::chrono::microseconds timeout);

private:
   enum State : uint32_t { kClear = 0, kSet = 1, kAwaited = 2 };

   std::atomic<uint32_t> _state{kClear};
};

}  // namespace Tarvex::Platform
