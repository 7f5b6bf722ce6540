#include <atomic>
#include <cstdlib>

#include "tarvex/app/app_impl.h"
#include "tarvex/app/exit_policy.h"
#include "tarvex/app/impersonation_manager.h"
#include "tarvex/app/init_app.h"
#include "tarvex/app/plugin.h"
#include "tarvex/logging/background_jobs.h"
#include "tarvex/system/exit.h"

namespace Tarvex::Service {

namespace {

constexpr int64_t kSecond = 1'000'000;
constexpr int32_t kDefaultWaitSeconds = 15;

constinit std::atomic<bool> alertsOnMissingQuickExit{true};
constinit std::atomic<bool> quickExitsAtExit{true};

void OnExit() {
   if (alertsOnMissingQuickExit) {
      LogDefault(Logger::kWarning,
                 "This application is not using QuickExit(). The exit code will be set to 0.");
   }
   if (quickExitsAtExit) {
      System::QuickExit(0);
   }
}

int32_t ReadWaitSeconds(Config* config) {
   int32_t seconds = kDefaultWaitSeconds;
   try {
      Ref<Config::View> root;
      config->GetRootView(root);
      root->Get("app/shutdownWaitTimeInSecs", seconds);
   } catch (const Exception& error) {
      LogDefault(Logger::kWarning, "Waiting %1 s for work to end: %2", seconds, &error);
   }
   return seconds;
}

}  // namespace

void SetExitPolicy(bool alert, bool quickExit) {
   alertsOnMissingQuickExit = alert;
   quickExitsAtExit = quickExit;
   std::atexit(OnExit);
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
   if (!GetThreadPool()) {
      return;
   }
   const int32_t seconds = ReadWaitSeconds(GetConfig());
   PluginMap plugins;
   GetPlugins(plugins);
   for (const auto& [name, plugin] : plugins) {
      while (!plugin.first->WaitForStop(kSecond)) {
      }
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
