/*
 * Times one message with a string, a changing integer and a literal through AppendToString, and
 * the same text through snprintf.
 */
#include <benchmark/benchmark.h>

#include <cstdio>
#include <string>

#include "tarvex/core/print_formatter.h"

namespace {

const std::string name = "connection 17";

void Ours(benchmark::State& state) {
   std::string text;
   int count = 0;
   for (auto _ : state) {
      // Clearing keeps the storage, so the string need not be allocated anew each round and the
      // loop mostly times formatting.
      text.clear();
      Tarvex::AppendToString(text, "%1 read %2 bytes in %3 ms", name, ++count, "12");
      benchmark::DoNotOptimize(text.data());
   }
   state.SetItemsProcessed(state.iterations());
}

void Baseline(benchmark::State& state) {
   char text[128];
   int count = 0;
   for (auto _ : state) {
      snprintf(text, sizeof text, "%s read %d bytes in %s ms", name.c_str(), ++count, "12");
      benchmark::DoNotOptimize(text);
   }
   state.SetItemsProcessed(state.iterations());
}

BENCHMARK(Ours)->Name("format/ours");
BENCHMARK(Baseline)->Name("format/baseline");

}  // namespace
