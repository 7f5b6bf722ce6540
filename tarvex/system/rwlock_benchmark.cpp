/*
 * Compares the reader-writer lock of the system factory with std::shared_mutex under two loads. In
 * one, eight threads take and release the lock for reading only; in the other, 64 threads on few
 * processors mix in writes. The adapter gives the factory's lock the member names of the standard
 * one, so the same templates drive both.
 */
#include <benchmark/benchmark.h>

#include <shared_mutex>

#include "tarvex/core/system_factory.h"
#include "tarvex/testing/few_processors.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class OurLock {
public:
   OurLock() { GetSystemFactorySafe()->CreateRWLock(_lock); }

   void lock() { _lock->WriteLock(); }
   void unlock() { _lock->Unlock(); }
   void lock_shared() { _lock->ReadLock(); }
   void unlock_shared() { _lock->Unlock(); }

private:
   Ref<RWLockableObject> _lock;
};

template <typename Lock>
void Read(benchmark::State& state) {
   // Static, so that all threads of a run contend for one lock; each lock type gets its own from
   // its instantiation.
   static Lock lock;
   for (auto _ : state) {
      lock.lock_shared();
      lock.unlock_shared();
   }
   state.SetItemsProcessed(state.iterations());
}

// Many threads for the processors, and one write in a hundred.
template <typename Lock>
void Mixed(benchmark::State& state) {
   static Lock lock;
   static int64_t value = 0;
   // Starting at the thread's index spreads the writes out: thread 0 writes first in round 100,
   // thread 63 in round 37.
   int turn = state.thread_index();
   for (auto _ : state) {
      if (++turn % 100 == 0) {
         lock.lock();
         ++value;
         lock.unlock();
      } else {
         lock.lock_shared();
         benchmark::DoNotOptimize(value);
         lock.unlock_shared();
      }
   }
   state.SetItemsProcessed(state.iterations());
}

BENCHMARK(Read<OurLock>)->Name("rwlock_read/ours")->Threads(8)->UseRealTime();
BENCHMARK(Read<std::shared_mutex>)->Name("rwlock_read/baseline")->Threads(8)->UseRealTime();
BENCHMARK(Mixed<OurLock>)
      ->Name("rwlock_mixed/ours")
      ->Apply(OnFewProcessors<3>)
      ->Threads(64)
      ->UseRealTime();
BENCHMARK(Mixed<std::shared_mutex>)
      ->Name("rwlock_mixed/baseline")
      ->Apply(OnFewProcessors<3>)
      ->Threads(64)
      ->UseRealTime();

}  // namespace
