#include <algorithm>
#include <cstdlib>
#include <new>

#include "tarvex/app/app_impl.h"
#include "tarvex/app/exit_policy.h"
#include "tarvex/app/init_app.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/crash/core_dump.h"
#include "tarvex/crash/crash_watcher.h"
#include "tarvex/crash/exit.h"
#include "tarvex/crash/panic_dump.h"
#include "tarvex/crash/stack_tracer.h"
#include "tarvex/logging/background_jobs.h"
#include "tarvex/logging/log_set_up.h"
#include "tarvex/platform/socket.h"
#include "tarvex/platform/standard_streams.h"
#include "tarvex/platform/symbols.h"
#include "tarvex/session/impersonation_manager.h"
#include "tarvex/ssl/init_ssl.h"
#include "tarvex/stream/keep_alive.h"
#include "tarvex/system/process_info.h"

// The steps of the application's start, in their order. A step that throws ends the start.
namespace Tarvex::Service {

namespace {

constexpr int64_t kSecond = 1'000'000;

constinit std::atomic<void (*)()> postInitCallback{nullptr};

// The frames that every captured stack begins with: those of the capture itself. Two stacks from
// different places have just these in common.
void FindCommonBacktraceFrames(std::vector<void*>& frames) {
   const Exception first("one");
   const Exception second("two");
   if (!first.GetBacktrace() || !second.GetBacktrace()) {
      return;
   }
   const System::Stacktrace& one = first.GetBacktrace()->GetStacktrace();
   const System::Stacktrace& two = second.GetBacktrace()->GetStacktrace();
   for (int32_t i = 0; one.GetStackFrame(i) && one.GetStackFrame(i) == two.GetStackFrame(i); ++i) {
      frames.push_back(one.GetStackFrame(i));
   }
}

void SetUpDebugging(Config* config) {
   Ref<Config::View> view;
   if (!config->GetView("tarvex/debug", view)) {
      return;
   }
   DebugConfig& debug = GetDebugConfig();
   const auto read = [&view](const char* key, auto& value) {
      value = ReadSetting(view.Get(), key, value);
   };
   read("prefetchSymbols", debug.prefetchSymbols);
   read("prefetchCoreDumpLibs", debug.prefetchCoreDumpLibs);
   read("resolveSymbols", debug.resolveSymbols);
   read("exceptionBacktraceLogSize", debug.exceptionBacktraceLogSize);
   if (debug.prefetchSymbols) {
      Platform::LoadSymbols();
   }
   if (debug.exceptionBacktraceLogSize >= 1) {
      FindCommonBacktraceFrames(debug.commonBacktraceFrames);
   }
}

void ReadKeepAlive(Config* config, const char* key, TcpKeepAliveSettings& settings) {
   Ref<Config::View> view;
   if (!config->GetView(key, view)) {
      return;
   }
   const Platform::KeepAlive usual = Platform::GetUsualKeepAlive();
   // Within what the system takes.
   const auto read = [&view](const char* setting, int32_t usualValue, int32_t most) {
      return std::clamp(ReadSetting(view.Get(), setting, usualValue), 1, most);
   };
   settings.isEnabled = ReadSetting(view.Get(), "isEnabled", settings.isEnabled);
   settings.idleTime = read("idleTimeSec", usual.idleSeconds, 32767) * kSecond;
   settings.probeTime = read("probeTimeSec", usual.probeSeconds, 32767) * kSecond;
   settings.probeCount = read("probeCount", usual.probeCount, 127);
}

void StartWatcher(Config::View* root) {
   if (ReadSetting(root, "tarvex/crashhandling/enabled", false)) {
      System::StartCrashWatcher(ReadSetting(root, "tarvex/crashhandling/watcherPath", "/"),
                                ReadSetting(root, "tarvex/crashhandling/dumpPath", "."),
                                ReadSetting(root, "tarvex/crashhandling/logPath", "."));
   }
}

// Dumps go beside the log files, unless "panic" says where.
void SetDumpLocation(Config::View* root) {
   const auto own = FindSetting<std::string>(root, "panic/directory");
   const bool toFiles = own || ReadSetting(root, "log/outputToFiles", true);
   const std::string directory = own ? *own : ReadSetting(root, "log/directory", "");
   const std::string name =
         ReadSetting(root, "panic/name", ReadSetting(root, "log/name", "tarvexApp"));
   if (toFiles && !directory.empty()) {
      System::SetErrorLocation(name, directory);
   }
}

void SetWorkingDirectory(Config::View* root) {
   if (const auto directory = FindSetting<std::string>(root, "workingDir")) {
      try {
         System::SetCurrentWorkingDirectory(*directory);
      } catch (const Exception& error) {
         LogDefault(Logger::kError, "Failed to set the current working directory: %1, %2",
                    *directory, &error);
      }
   }
   try {
      LogDefault(Logger::kInfo, "Current working directory: %1",
                 System::GetCurrentWorkingDirectory());
   } catch (const Exception&) {
      // It is only told.
   }
}

void SetOutOfMemoryPolicy(Config::View* root) {
   bool panics = true;
   try {
      root->Get("panicOnNewFailure", panics);
   } catch (const Exception& error) {
      LogDefault(Logger::kWarning,
                 "Encountered errors while reading panicOnNewFailure parameter: %1\n assuming "
                 "default value (%2)",
                 &error, panics);
   }
   if (panics) {
      std::set_new_handler(System::OutOfMemoryHandler);
   }
}

}  // namespace

void SetPellumPostInitAppCallback(void (*callback)()) {
   postInitCallback = callback;
}

void AppImpl::Init(Config* config) {
   if (!config) {
      throw InvalidArgumentException();
   }
   AppState created = AppState::kCreated;
   if (!_state.compare_exchange_strong(created, AppState::kInitialising)) {
      throw AlreadyInitializedException();
   }
   Platform::SecureStandardStreams();
   _config.Set(config);
   Ref<Config::View> view;
   config->GetRootView(view);
   Config::View* const root = view.Get();

   SetUpDebugging(config);
   LogDefault(Logger::kInfo, "Initialized SystemFactory");
   ReadKeepAlive(config, "tarvex/tcpKeepAlive/clientSocket", GetClientKeepAliveSettings());
   ReadKeepAlive(config, "tarvex/tcpKeepAlive/serverSocket", GetServerKeepAliveSettings());
   StartWatcher(root);

   SetUpLogging(config);
   _logger.Set(GetDefaultLoggerSafe());
   ConnectFlatLog(root);
   Ref<Config::View> tlsSettings;
   config->GetView("tarvex/ssl", tlsSettings);
   Ssl::ReadProcessSettings(tlsSettings.Get());
   SetDumpLocation(root);

   _channelManager.Set(MakeRef<ChannelManager>());
   LogDefault(Logger::kInfo, "Initialized channel manager");
   const int32_t timerPeriod = ReadSetting(root, "tarvex/timerResolution", -1);
   if (timerPeriod != -1) {
      System::SetTimerResolution(timerPeriod);
   }
   SetWorkingDirectory(root);
   if (GetDebugConfig().prefetchCoreDumpLibs) {
      LogDefault(Logger::kWarning,
                 "Prefetching core dump libs. A core dump may be created in the process.");
      System::GenerateCoreDump();
   }
   SetOutOfMemoryPolicy(root);

   Ref<Config::View> poolSettings;
   if (!config->GetView("tarvex/threadPool", poolSettings)) {
      poolSettings.Reset();
   }
   Ref<System::ThreadPool> pool;
   System::GetSystemFactorySafe()->CreateThreadPool(poolSettings.Get(), pool);
   _threadPool.Set(pool);
   pool->EnlistThread();
   System::StartBackgroundJobs();
   System::TidyUpDumps();

   Ref<SessionPool> sessions;
   CreateSessionPool(sessions);
   _sessionPool.Set(sessions);
   if (ReadSetting(root, "tarvex/useStackTracer", false)) {
      EnableStackTracing();
   }
   if (ReadSetting(root, "tarvex/impersonate", false)) {
      Impersonate::Init();
      _impersonates = true;
   }
   SetExitPolicy(ReadSetting(root, "tarvex/alertOnMissingQuickExit", GetAlertOnMissingQuickExit()),
                 ReadSetting(root, "tarvex/quickExitInAtExit", true));

   _state = AppState::kRunning;
   if (void (*const callback)() = postInitCallback) {
      callback();
   }
}

}  // namespace Tarvex::Service
