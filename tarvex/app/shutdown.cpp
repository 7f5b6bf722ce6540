#include <atomic>
#include <cstdlib>

#include "tarvex/app/app_impl.h"
#include "tarvex/app/exit_policy.h"
#include "tarvex/app/init_app.h"
#include "tarvex/app/plugin.h"
#include "tarvex/app/plugin_call.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/crash/exit.h"
#include "tarvex/lib/ssl/library_binding.h"
#include "tarvex/logging/background_jobs.h"
#include "tarvex/platform/fork.h"
#include "tarvex/platform/thread.h"
#include "tarvex/session/impersonation_manager.h"

namespace Tarvex::Service {

namespace {

constexpr int64_t kSecond = 1'000'000;
constexpr int32_t kDefaultWaitSeconds = 15;

constinit std::atomic<bool> alertsOnMissingQuickExit{true};
constinit std::atomic<bool> quickExitsAtExit{true};

// The thread in Shutdown; 0 for none.
constinit std::atomic<uint32_t> endingThread{0};

// Takes the end of the application upon the calling thread. False when one is at it already. Only
// main waits for that one, since the process ends when main returns; a plugin or the pool may wait
// for any other thread.
bool BeginToEnd() {
   const uint32_t self = Platform::ThreadId();
   uint32_t other = 0;
   while (!endingThread.compare_exchange_strong(other, self)) {
      if (other == self || !Platform::IsMainThread()) {
         return false;
      }
      Platform::Sleep(std::chrono::milliseconds(10));
      other = 0;
   }
   return true;
}

// The process that asked for it, not its forked children: those end with their own code.
constinit std::atomic<int32_t> forksAtStart{0};

// Threads that call exit at the same time share one list of functions: each takes the next. All
// must find this one, since behind it come the destructors of what others still use. So it stands
// there for as many as may come at once, and makes up for itself.
constexpr int32_t kExitsAtOnce = 32;

constinit std::atomic<bool> isAtExit{false};

void OnExit();

void RegisterAtExit() {
   for (int32_t i = 0; i < kExitsAtOnce; ++i) {
      std::atexit(OnExit);
   }
}

void OnExit() {
   static constinit std::atomic<bool> hasRun{false};
   if (Platform::CountForks() != forksAtStart) {
      return;
   }
   if (quickExitsAtExit) {
      std::atexit(OnExit);
   }
   const bool isFirst = !hasRun.exchange(true);
   if (!isFirst && !quickExitsAtExit) {
      return;
   }
   BeginToEnd();
   if (isFirst && alertsOnMissingQuickExit) {
      LogDefault(Logger::kWarning,
                 "This application is not using QuickExit(). The exit code will be set to 0.");
   }
   if (quickExitsAtExit) {
      System::QuickExit(0);
   }
}

int32_t ReadWaitSeconds(Config* config) {
   Ref<Config::View> root;
   config->GetRootView(root);
   return ReadSetting(root.Get(), "app/shutdownWaitTimeInSecs", kDefaultWaitSeconds);
}

}  // namespace

void SetExitPolicy(bool alert, bool quickExit) {
   alertsOnMissingQuickExit = alert;
   quickExitsAtExit = quickExit;
   forksAtStart = Platform::CountForks();
   isAtExit = true;
   RegisterAtExit();
}

void SetAlertOnMissingQuickExit(bool alert) {
   alertsOnMissingQuickExit = alert;
}

bool GetAlertOnMissingQuickExit() {
   return alertsOnMissingQuickExit;
}

// Other threads may call the application until the very end, so nothing is released: the process
// ends with it all.
void AppImpl::Shutdown() {
   if (!GetThreadPool() || !BeginToEnd()) {
      return;
   }
   // When a plugin throws, the process goes on.
   const ScopeGuard over([] { endingThread = 0; });
   const int32_t seconds = ReadWaitSeconds(GetConfig());
   PluginMap plugins;
   GetPlugins(plugins);
   for (const auto& [name, plugin] : plugins) {
      // However long it takes: the plugin may have to save what it has.
      CallPlugin(name, "stop", [&plugin = plugin.first] {
         while (!plugin->WaitForStop(kSecond)) {
         }
      });
   }
   System::StopBackgroundJobs();
   if (!GetThreadPool()->StopAndWait(seconds * kSecond)) {
      LogDefault(Logger::kWarning, "Work is still running after %1 s: the process ends without it",
                 seconds);
   }
   if (_impersonates) {
      Impersonate::Shutdown();
   }
   System::QuickExit(GetExitCode());
}

}  // namespace Tarvex::Service

void StayFirstAtExit() {
   if (Tarvex::Service::isAtExit) {
      Tarvex::Service::RegisterAtExit();
   }
}
