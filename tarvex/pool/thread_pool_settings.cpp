/*
 * Turns configuration values into pool settings: what is not configured keeps its present value,
 * and some values out of range are replaced. Workers and tasks are two views of one limit, and
 * either may be configured. The reservation ratio and `ioThreads` are settled first because the
 * limits are computed from them.
 */
#include <algorithm>

#include "tarvex/core/read_setting.h"
#include "tarvex/pool/thread_pool_fair.h"

namespace Tarvex::System {

using Service::FindSetting;
using Service::Logger;
using Service::LogTo;
using Service::ReadSetting;

namespace {

constexpr int64_t kMinStackSizeKb = 32;
constexpr int64_t kMaxStackSizeKb = 2048;
constexpr int64_t kDefaultStackSizeKb = 256;

// Reads the number of workers, or derives it from a number of tasks. Either gives the other.
void ReadThreads(Service::Config::View* view, const char* threadsKey, const char* tasksKey,
                 const ThreadPoolSettings& settings, int32_t& threads, int32_t& tasks) {
   // A configured number of workers wins over a number of tasks. With a ratio of 9, 13 workers
   // give 11 * 10 / 11 = 10 tasks, and 4 give 20 / 11 = 1.
   if (const auto configured = FindSetting<int32_t>(view, threadsKey)) {
      const int64_t ratio = settings.reservationRatio;
      threads = *configured;
      tasks = static_cast<int32_t>((int64_t{threads} - 2) * (ratio + 1) / (ratio + 2));
      return;
   }
   tasks = ReadSetting(view, tasksKey, tasks);
   threads = settings.GetThreads(tasks);
}

}  // namespace

int32_t ThreadPoolSettings::GetThreads(int32_t tasks) const {
   // With a ratio of 9, 10 tasks need 10 + 2 + 1 = 13 workers. The sum is made in 64 bits and then
   // capped at INT32_MAX.
   const int64_t threads = int64_t{tasks} + 2 + tasks / (int64_t{reservationRatio} + 1);
   return static_cast<int32_t>(std::min<int64_t>(threads, INT32_MAX));
}

void ThreadPoolSettings::Read(Service::Config::View* view, Logger* logger) {
   ioThreads = std::max(ReadSetting(view, "ioThreads", ioThreads), 1);
   reservationRatio = ReadSetting(view, "reservationRatio", reservationRatio);
   threadNamePrefix = ReadSetting(view, "threadNamePrefix", threadNamePrefix);
   stackSizeKb = ReadSetting(view, "ThreadStackSizeKb", stackSizeKb);
   catchWorkItemExceptions = ReadSetting(view, "catchWorkItemExceptions", catchWorkItemExceptions);
   initSingleThreaded = ReadSetting(view, "initSingleThreaded", initSingleThreaded);
   // Replaced before ReadThreads, since GetThreads divides by the ratio plus one.
   if (reservationRatio < 1) {
      reservationRatio = ThreadPoolSettings().reservationRatio;
   }
   limits = {2, 10, ioThreads, ioThreads};
   ReadThreads(view, "minThreads", "TaskMin", *this, minThreads, limits.TaskMin);
   ReadThreads(view, "maxThreads", "TaskMax", *this, maxThreads, limits.TaskMax);
   maxThreads = std::max(maxThreads, 1);  // without a worker nothing would ever run
   // This only warns: both values stay as they are.
   if (minThreads > maxThreads) {
      LogTo(logger, Logger::kWarning, "Initial min threads (%1) is greater than max threads (%2)",
            minThreads, maxThreads);
   }
   if (!threadNamePrefix.empty()) {
      threadNamePrefix += '-';
   }
   // Tested first, so 0 gives the default of 256 and not the minimum of 32, which -1 gets.
   if (stackSizeKb == 0) {
      stackSizeKb = kDefaultStackSizeKb;
   } else if (stackSizeKb > kMaxStackSizeKb) {
      LogTo(logger, Logger::kWarning, "Stack size value %1 bigger than maxStackSize %2, Set to max",
            stackSizeKb, kMaxStackSizeKb);
      stackSizeKb = kMaxStackSizeKb;
   } else if (stackSizeKb < kMinStackSizeKb) {
      LogTo(logger, Logger::kWarning,
            "Stack size value %1 smallerr than minStackSize %2, Set to min", stackSizeKb,
            kMinStackSizeKb);
      stackSizeKb = kMinStackSizeKb;
   }
   LogTo(logger, Logger::kInfo, "Catch work item exceptions %1.",
         catchWorkItemExceptions ? "enabled" : "disabled");
}

}  // namespace Tarvex::System
