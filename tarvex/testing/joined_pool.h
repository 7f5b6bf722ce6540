#pragma once

#include <vector>

#include "tarvex/config/config_factory.h"
#include "tarvex/core/system_factory.h"

// A new pool with so many workers. It lives until the process ends.
inline Tarvex::System::ThreadPool* CreatePool(int workers) {
   using namespace Tarvex;
   Ref<Service::Config> config;
   Ref<Service::Config::View> settings;
   Service::CreateScratchConfig(config);
   config->GetRootView(settings);
   settings->Set("minThreads", workers);
   settings->Set("maxThreads", workers);
   static auto& pools = *new std::vector<Ref<System::ThreadPool>>;
   System::GetSystemFactorySafe()->CreateThreadPool(settings.Get(), pools.emplace_back());
   return pools.back().Get();
}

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
