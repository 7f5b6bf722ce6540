/*
 * Compares a value with two limits at an interval: above the soft one it logs a warning, above the
 * hard one it panics. Start schedules one check on the process pool, and each check schedules the
 * next while its registration is current. Starting, stopping and rescheduling share the object's
 * lock.
 */
#include "tarvex/crash/resource_checker.h"

#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/platform/process.h"
#include "tarvex/system/exit.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

ResourceChecker::ResourceChecker(const std::string& name) : _logger(Service::CreateLogger(name)) {}

ResourceChecker::~ResourceChecker() {
   const Synchronized lock(this);
   StopNoLock();
}

// Takes effect at the next check, but does not start a checker whose Start found nothing to do.
void ResourceChecker::SetHardLimit(int32_t limit) {
   _hardLimit = limit;
}

void ResourceChecker::SetSoftLimit(int32_t limit) {
   _softLimit = limit;
}

int32_t ResourceChecker::GetHardLimit() {
   return _hardLimit;
}

int32_t ResourceChecker::GetSoftLimit() {
   return _softLimit;
}

void ResourceChecker::Configure(int32_t interval, int32_t softLimit, int32_t hardLimit,
                                int32_t systemLimit) {
   const Synchronized lock(this);
   _interval = interval;
   _softLimit = softLimit;
   _hardLimit = hardLimit;
   if (systemLimit > 0) {
      LogTo(_logger.Get(), Logger::kInfo, "Setting system limit of %1", systemLimit);
      SetSystemLimit(systemLimit);
   }
}

void ResourceChecker::Start() {
   const Synchronized lock(this);
   LogTo(_logger.Get(), Logger::kInfo,
         "Check resources every %1 secs, soft limit %2, hard limit %3.", _interval,
         _softLimit.load(), _hardLimit.load());
   // A second start replaces the first, which would otherwise check on for ever.
   StopNoLock();
   // A limit below 1 is off; with both off, or without an interval, nothing is scheduled.
   if (_interval > 0 && (_softLimit >= 1 || _hardLimit >= 1)) {
      // A check of an earlier start may still be running. It carries the old number, say 1 against
      // 2 now, and so ends without scheduling another.
      ++_registration;
      Schedule();
   }
}

void ResourceChecker::Stop() {
   const Synchronized lock(this);
   StopNoLock();
}

void ResourceChecker::StopNoLock() {
   if (_timer) {
      LogTo(_logger.Get(), Logger::kInfo, "Resource checker stopped.");
      _timer->Cancel();
      _timer.Reset();
   }
}

void ResourceChecker::Schedule() {
   ThreadPool* const pool = GetProcessPool();
   if (!pool) {
      throw NotInitializedException("Resource checks need a thread pool");
   }
   // Keeps the object alive as long as the pool holds the task.
   const Ref<ResourceChecker> self(this);
   const uint64_t registration = _registration;
   // Seconds become microseconds in 64 bits, as 3600 seconds already exceed 32.
   pool->ScheduleLongTaskAfter([self, registration](ScheduledItem*) { self->Check(registration); },
                               int64_t{_interval} * 1'000'000, _timer);
}

bool ResourceChecker::IsCurrent(uint64_t registration) const {
   const Synchronized lock(this);
   return _timer && registration == _registration;
}

void ResourceChecker::Check(uint64_t registration) {
   const Service::OpIdScope nobodys;
   if (!IsCurrent(registration)) {
      return;
   }
   // Taken without the lock, so that Stop need not wait for it.
   const int64_t value = GetCurrentValue();
   const int32_t hard = GetHardLimit();
   const int32_t soft = GetSoftLimit();
   if (hard >= 1 && value > hard) {
      LogTo(_logger.Get(), Logger::kError,
            "Current value %1 exceeds hard limit %2. Shutting down process.", value, hard);
      PanicExit("Memory exceeds hard limit. Panic");
   }
   if (soft < 1 || value <= soft) {
      LogTo(_logger.Get(), Logger::kTrivia, "Current usage is %1. Hardlimit %2", value, hard);
   } else {
      LogTo(_logger.Get(), Logger::kWarning, "Current value %1 exceeds soft limit %2.", value,
            soft);
   }
   // It may have been stopped while the value was taken.
   const Synchronized lock(this);
   // IsCurrent locks once more, so the lock must admit its own thread again.
   if (IsCurrent(registration)) {
      Schedule();
   }
}

namespace {

class MemoryChecker : public ResourceChecker {
public:
   MemoryChecker() : ResourceChecker("Memory checker") {}

   void SetSystemLimit(int32_t) override {}
   // Limits are in these units: 2,097,152 from GetPrivateMemory counts as 2048.
   int64_t GetCurrentValue() override { return Platform::GetPrivateMemory() / 1024; }
};

}  // namespace

void CreateMemoryChecker(Ref<ResourceChecker>& out) {
   out = new MemoryChecker;
}

}  // namespace Tarvex::System
