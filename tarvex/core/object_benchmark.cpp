#include <benchmark/benchmark.h>

#include <atomic>
#include <memory>
#include <thread>

#include "tarvex/core/object.h"

namespace {

using namespace Tarvex;

// Reference counting of the standard library skips its atomic operations while a process has one
// thread.
struct SecondThread {
   std::atomic<bool> stop{false};
   std::thread thread{[this] { stop.wait(false); }};
   ~SecondThread() {
      stop = true;
      stop.notify_all();
      thread.join();
   }
};

class Shared : public ObjectImpl {};

void Ours(benchmark::State& state) {
   SecondThread second;
   Ref<Object> object(new Shared);
   for (auto _ : state) {
      Ref<Object> copy(object);
      benchmark::DoNotOptimize(copy);
   }
   state.SetItemsProcessed(state.iterations());
}

void Baseline(benchmark::State& state) {
   SecondThread second;
   auto object = std::make_shared<int>(1);
   for (auto _ : state) {
      std::shared_ptr<int> copy(object);
      benchmark::DoNotOptimize(copy);
   }
   state.SetItemsProcessed(state.iterations());
}

BENCHMARK(Ours)->Name("ref/ours");
BENCHMARK(Baseline)->Name("ref/baseline");

}  // namespace
