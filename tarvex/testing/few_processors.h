#pragma once

#include <benchmark/benchmark.h>
#include <sched.h>

#include <filesystem>
#include <string>

// Every thread that the process has; those that they make follow them.
inline void HoldThreads(const cpu_set_t& processors) {
   for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
      sched_setaffinity(std::stoi(thread.path().filename()), sizeof processors, &processors);
   }
}

// Holds a measure to the first processors that the process may use, so that a side with more
// threads has no more room for them: BENCHMARK(...)->Apply(OnFewProcessors<2>).
template <int kCount>
void OnFewProcessors(benchmark::internal::Benchmark* measure) {
   static const cpu_set_t all = [] {
      cpu_set_t set;
      sched_getaffinity(0, sizeof set, &set);
      return set;
   }();
   static const cpu_set_t few = [] {
      cpu_set_t set;
      CPU_ZERO(&set);
      for (int processor = 0; CPU_COUNT(&set) < kCount && processor < CPU_SETSIZE; ++processor) {
         if (CPU_ISSET(processor, &all)) {
            CPU_SET(processor, &set);
         }
      }
      return set;
   }();
   measure->Setup([](const benchmark::State&) { HoldThreads(few); });
   measure->Teardown([](const benchmark::State&) { HoldThreads(all); });
}
