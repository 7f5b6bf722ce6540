/*
 * Times a single count and a scope of three named counts, each beside a baseline of bare relaxed
 * atomic additions that shows the least such counting could cost.
 */
#include <benchmark/benchmark.h>

#include <atomic>

#include "tarvex/counter/published_accumulator_map.h"

using namespace Tarvex;
using namespace Tarvex::PerfCounter;

namespace {

void CounterOurs(benchmark::State& state) {
   Factory<LwCounter> factory;
   // Added once, ahead of the loop, so that only Sample is timed.
   const auto counter = GetPublishedAccumulatorMap()->Add("/Benchmark/Counter", factory);
   for (auto _ : state) {
      counter->Sample(1);
   }
   state.SetItemsProcessed(state.iterations());
}

void CounterBaseline(benchmark::State& state) {
   static std::atomic<int64_t> counter;
   for (auto _ : state) {
      counter.fetch_add(1, std::memory_order_relaxed);
   }
   state.SetItemsProcessed(state.iterations());
}

// What a request may count on its way.
void ScopeOurs(benchmark::State& state) {
   const std::string names[] = {"Benchmark/Requests", "Benchmark/BytesRead", "Benchmark/BytesSent"};
   for (auto _ : state) {
      // Opened and closed in each iteration, so the work of its constructor and destructor is part
      // of the time.
      const PublishedAccumulatorMap::TlsScope scope;
      LwStatsBuilderImpl& counters = GetPublishedAccumulatorMap()->GetTlsMapBuilder();
      for (const std::string& name : names) {
         counters.Insert(name, 1);
      }
   }
   // One item is a whole scope of three counts; the baseline likewise reports its three additions
   // as one item.
   state.SetItemsProcessed(state.iterations());
}

void ScopeBaseline(benchmark::State& state) {
   static std::atomic<int64_t> counters[3];
   for (auto _ : state) {
      for (auto& counter : counters) {
         counter.fetch_add(1, std::memory_order_relaxed);
      }
   }
   state.SetItemsProcessed(state.iterations());
}

BENCHMARK(CounterOurs)->Name("counter/ours");
BENCHMARK(CounterBaseline)->Name("counter/baseline");
BENCHMARK(ScopeOurs)->Name("counter_scope/ours");
BENCHMARK(ScopeBaseline)->Name("counter_scope/baseline");

}  // namespace
