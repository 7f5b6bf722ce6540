#include <benchmark/benchmark.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tarvex/core/system_factory.h"
#include "tarvex/process/sys_command.h"
#include "tarvex/testing/joined_pool.h"

// Runs a program that does nothing, beside the system's own calls for that.
namespace {

using namespace Tarvex;
using namespace Tarvex::System;

void SpawnOurs(benchmark::State& state) {
   JoinPool();
   Ref<SysCommand> command;
   GetSystemFactorySafe()->CreateSysCommand(command);
   command->SetCommand("/bin/true");
   for (auto _ : state) {
      if (!command->Invoke(false) || !command->WaitForExit(-1)) {
         state.SkipWithError(command->GetLastErrorText().c_str());
         break;
      }
   }
   state.SetItemsProcessed(state.iterations());
}

void SpawnBaseline(benchmark::State& state) {
   char path[] = "/bin/true";
   char* const arguments[] = {path, nullptr};
   for (auto _ : state) {
      pid_t id;
      if (posix_spawn(&id, path, nullptr, nullptr, arguments, environ) != 0 ||
          waitpid(id, nullptr, 0) != id) {
         state.SkipWithError("posix_spawn");
         break;
      }
   }
   state.SetItemsProcessed(state.iterations());
}

BENCHMARK(SpawnOurs)->Name("spawn/ours")->UseRealTime();
BENCHMARK(SpawnBaseline)->Name("spawn/baseline")->UseRealTime();

}  // namespace
