#include <algorithm>

#include "tarvex/pool/thread_pool_fair.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

namespace {

constexpr int64_t kMinStackSizeKb = 32;
constexpr int64_t kMaxStackSizeKb = 2048;
constexpr int64_t kDefaultStackSizeKb = 256;

// Reads the number of workers, or derives it from a number of tasks. Either gives the other.
void ReadThreads(Service::Config::View* view, const char* threadsKey, const char* tasksKey,
                 const ThreadPoolSettings& settings, int32_t& threads, int32_t& tasks) {
   if (view && view->Get(threadsKey, threads)) {
      const int64_t ratio = settings.reservationRatio;
      tasks = static_cast<int32_t>((int64_t{threads} - 2) * (ratio + 1) / (ratio + 2));
      return;
   }
   if (view) {
      view->Get(tasksKey, tasks);
   }
   threads = settings.GetThreads(tasks);
}

}  // namespace

int32_t ThreadPoolSettings::GetThreads(int32_t tasks) const {
   const int64_t threads = int64_t{tasks} + 2 + tasks / (int64_t{reservationRatio} + 1);
   return static_cast<int32_t>(std::min<int64_t>(threads, INT32_MAX));
}

void ThreadPoolSettings::Read(Service::Config::View* view, Logger* logger) {
   if (view) {
      view->Get("ioThreads", ioThreads);
      view->Get("reservationRatio", reservationRatio);
      view->Get("threadNamePrefix", threadNamePrefix);
      view->Get("ThreadStackSizeKb", stackSizeKb);
      view->Get("catchWorkItemExceptions", catchWorkItemExceptions);
      view->Get("initSingleThreaded", initSingleThreaded);
   }
   ioThreads = std::max(ioThreads, 1);
   if (reservationRatio < 1) {
      reservationRatio = ThreadPoolSettings().reservationRatio;
   }
   limits = {2, 10, ioThreads, ioThreads};
   ReadThreads(view, "minThreads", "TaskMin", *this, minThreads, limits.TaskMin);
   ReadThreads(view, "maxThreads", "TaskMax", *this, maxThreads, limits.TaskMax);
   maxThreads = std::max(maxThreads, 1);  // without a worker nothing would ever run
   if (minThreads > maxThreads) {
      LogTo(logger, Logger::kWarning, "Initial min threads (%1) is greater than max threads (%2)",
            minThreads, maxThreads);
   }
   if (!threadNamePrefix.empty()) {
      threadNamePrefix += '-';
   }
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
