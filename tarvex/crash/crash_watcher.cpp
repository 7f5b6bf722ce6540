/*
 * A watcher program is started and its end is reported in the log. The calling thread waits 100 ms
 * for one that fails at once; if it is still running then, a separate thread waits for the rest of
 * its life.
 */
#include "tarvex/crash/crash_watcher.h"

#include "tarvex/core/logger.h"
#include "tarvex/core/utf.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/process.h"
#include "tarvex/platform/spawn.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::System {

namespace {

// What is no text becomes "?".
std::string ToText(const std::string& path) {
   // The way through UTF-16 and back replaces bytes that are not valid UTF-8.
   return UTF16ToUTF8(UTF8ToUTF16(path));
}

}  // namespace

bool StartCrashWatcher(const std::string& watcherPath, const std::string& dumpPath,
                       const std::string& logPath) {
   using Service::Logger;
   const std::string watcher = ToText(watcherPath);
   Platform::SpawnRequest request;
   request.arguments = {watcher, std::to_string(Platform::GetProcessId()), ToText(dumpPath),
                        ToText(logPath)};
   const int32_t id = Platform::SpawnProcess(request);
   if (id < 0) {
      Service::LogDefault(Logger::kWarning, "crashhandler.cpp: watcher %1 did not start: %2",
                          watcher, Platform::ErrorText(Platform::GetLastError()));
      return false;
   }
   // Captures id by value, because the copy in the thread below outlives this call.
   const auto waitForEnd = [id](std::chrono::milliseconds timeout) {
      int32_t exitCode;
      const bool hasEnded = Platform::WaitForProcess(id, timeout, exitCode);
      if (hasEnded) {
         Service::LogDefault(Logger::kWarning, "crashhandler.cpp: watcher exited with exit code %1",
                             exitCode);
      }
      return hasEnded;
   };
   // Long enough for one that is called the wrong way to say so.
   constexpr std::chrono::milliseconds kTimeout{100};
   if (!waitForEnd(kTimeout)) {
      // Here -1 means no time limit, so the thread ends with the watcher.
      Platform::StartThread([waitForEnd] { waitForEnd(std::chrono::milliseconds(-1)); }, 0);
   }
   return false;
}

}  // namespace Tarvex::System
