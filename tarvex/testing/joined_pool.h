#pragma once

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
