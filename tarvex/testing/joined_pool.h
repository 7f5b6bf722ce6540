#pragma once

#include <chrono>
#include <thread>

#include "tarvex/core/system_factory.h"

// Gives the calling thread the process's only pool, which lives until the process ends.
inline void JoinPool() {
   using namespace Tarvex;
   static const auto& pool = *[] {
      auto* const created = new Ref<System::ThreadPool>;
      System::GetSystemFactorySafe()->CreateThreadPool(nullptr, *created);
      return created;
   }();
   if (!System::IsEnlisted()) {
      pool->EnlistThread();
   }
}

// False when the condition has not come true for ten seconds.
template <typename Condition>
bool WaitUntil(const Condition& condition) {
   for (int i = 0; i < 1000 && !condition(); ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
   }
   return condition();
}
