#include "tarvex/app/plugin_call.h"

#include <atomic>
#include <memory>

#include "tarvex/core/app.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/thread_pool.h"

namespace Tarvex::Service {

namespace {

constexpr int64_t kReminderInterval = 10'000'000;

// Until the flag says that the call has returned. A pool thread does so, since it may never return.
void RemindOf(const std::string& name, const char* step,
              const std::shared_ptr<const std::atomic<bool>>& hasReturned) {
   Ref<System::ScheduledItem> timer;
   GetApp()->GetThreadPool()->ScheduleIoAfter(
         [name, step, hasReturned](System::ScheduledItem*) {
            if (!*hasReturned) {
               LogDefault(Logger::kWarning, "Still waiting for the plugin %1 to %2", name, step);
               RemindOf(name, step, hasReturned);
            }
         },
         kReminderInterval, timer);
}

}  // namespace

void CallPlugin(const std::string& name, const char* step, const std::function<void()>& call) {
   const auto hasReturned = std::make_shared<std::atomic<bool>>(false);
   const ScopeGuard stop([&] { *hasReturned = true; });
   RemindOf(name, step, hasReturned);
   try {
      call();
   } catch (const std::exception& error) {
      LogDefault(Logger::kError, "The plugin %1 failed to %2: %3", name, step, &error);
      throw;
   } catch (...) {
      LogDefault(Logger::kError, "The plugin %1 failed to %2: unknown exception", name, step);
      throw;
   }
}

}  // namespace Tarvex::Service
