#pragma once

#include <chrono>
#include <thread>

// Waits for the condition. False when it has not come true for a minute, which is long enough for
// any machine.
template <typename Condition>
[[nodiscard]] bool WaitUntil(const Condition& condition) {
   const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
   while (!condition()) {
      if (std::chrono::steady_clock::now() >= end) {
         return false;
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   }
   return true;
}
