/*
 * Times the copy and release of a Ref against std::shared_ptr, and the resolving of a WeakLink
 * against std::weak_ptr. Each benchmark keeps a SecondThread for its whole run and one strong
 * reference outside the loop, so an iteration raises and lowers a count but never creates or
 * destroys the object.
 */
#include <benchmark/benchmark.h>

#include <atomic>
#include <memory>
#include <thread>

#include "tarvex/core/object.h"
#include "tarvex/core/weak_link.h"

namespace {

using namespace Tarvex;

// Reference counting of the standard library skips its atomic operations while a process has one
// thread.
struct SecondThread {
   std::atomic<bool> stop{false};
   // Sleeps until `stop` is no longer false. `stop` is declared first because members are
   // initialized in that order and the new thread reads it at once.
   std::thread thread{[this] { stop.wait(false); }};
   ~SecondThread() {
      // The store comes before the notify: a woken wait checks the value again and would go back
      // to sleep on false, leaving join blocked.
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

class Linked : public WeakLinkableImpl<ObjectImpl> {};

void WeakOurs(benchmark::State& state) {
   SecondThread second;
   const Ref<Linked> object(new Linked);
   Ref<WeakLink> link;
   object->GetLink(link);
   for (auto _ : state) {
      Ref<Object> strong;
      benchmark::DoNotOptimize(link->Resolve(strong));
   }
   state.SetItemsProcessed(state.iterations());
}

void WeakBaseline(benchmark::State& state) {
   SecondThread second;
   const auto object = std::make_shared<int>(1);
   const std::weak_ptr<int> link(object);
   for (auto _ : state) {
      const std::shared_ptr<int> strong = link.lock();
      benchmark::DoNotOptimize(strong);
   }
   state.SetItemsProcessed(state.iterations());
}

BENCHMARK(Ours)->Name("ref/ours");
BENCHMARK(Baseline)->Name("ref/baseline");
BENCHMARK(WeakOurs)->Name("weak_link/ours");
BENCHMARK(WeakBaseline)->Name("weak_link/baseline");

}  // namespace
