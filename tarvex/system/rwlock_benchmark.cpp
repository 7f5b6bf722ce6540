#include <benchmark/benchmark.h>

#include <shared_mutex>

#include "tarvex/core/system_factory.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

void Ours(benchmark::State& state) {
   static const Ref<RWLockableObject> lock = [] {
      Ref<RWLockableObject> made;
      GetSystemFactorySafe()->CreateRWLock(made);
      return made;
   }();
   for (auto _ : state) {
      lock->ReadLock();
      lock->Unlock();
   }
   state.SetItemsProcessed(state.iterations());
}

void Baseline(benchmark::State& state) {
   static std::shared_mutex lock;
   for (auto _ : state) {
      lock.lock_shared();
      lock.unlock_shared();
   }
   state.SetItemsProcessed(state.iterations());
}

}  // namespace

BENCHMARK(Ours)->Name("rwlock_read/ours")->Threads(8)->UseRealTime();
BENCHMARK(Baseline)->Name("rwlock_read/baseline")->Threads(8)->UseRealTime();
