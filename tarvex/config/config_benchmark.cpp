/*
 * Compares reading a number through a configuration view with finding the same key in a plain
 * std::map. Both sides are filled with the same 1000 keys before the timed loop and walk them in
 * the same order. The view also takes a lock and converts the text to a number, which the map side
 * does not.
 */
#include <benchmark/benchmark.h>

#include <map>
#include <string>
#include <vector>

#include "tarvex/config/config_factory.h"

namespace {

using namespace Tarvex;
using namespace Tarvex::Service;

// A server's settings: a thousand numbers, each below three levels of names.
const std::vector<std::string>& Keys() {
   // Built at the first call, which is in the setup, so the timed loops only index it.
   static const std::vector<std::string> keys = [] {
      std::vector<std::string> made;
      for (const char* system : {"http", "log", "proxy", "session", "ssl"}) {
         for (int service = 0; service < 20; ++service) {
            for (const char* key : {"bufferSize", "idleTimeout", "isEnabled", "level", "maxClients",
                                    "maxRequests", "poolSize", "port", "retries", "timeout"}) {
               made.push_back(std::string("tarvex/") + system + "/service" +
                              std::to_string(service) + "/" + key);
            }
         }
      }
      return made;
   }();
   return keys;
}

void GetOurs(benchmark::State& state) {
   Ref<Config> config;
   CreateScratchConfig(config);
   Ref<Config::View> view;
   config->GetRootView(view);
   for (const std::string& key : Keys()) {
      view->Set(key, 8080);
   }
   size_t next = 0;
   for (auto _ : state) {
      int32_t value = 0;
      view->Get(Keys()[next], value);
      benchmark::DoNotOptimize(value);
      // 7 and 1000 have no common factor, so all 1000 keys are visited before one repeats: after
      // index 994 comes 1001 % 1000 = 1.
      next = (next + 7) % Keys().size();
   }
   state.SetItemsProcessed(state.iterations());
}

void GetBaseline(benchmark::State& state) {
   std::map<std::string, std::string> settings;
   for (const std::string& key : Keys()) {
      settings[key] = "8080";
   }
   size_t next = 0;
   for (auto _ : state) {
      benchmark::DoNotOptimize(settings.find(Keys()[next]));
      next = (next + 7) % Keys().size();
   }
   state.SetItemsProcessed(state.iterations());
}

BENCHMARK(GetOurs)->Name("config_get/ours");
BENCHMARK(GetBaseline)->Name("config_get/baseline");

}  // namespace
