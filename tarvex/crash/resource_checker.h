#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/work_queue.h"

namespace Tarvex::System {

// Measures something of the process again and again on the thread pool: above the soft limit it
// warns, above the hard limit the process panics. A limit below 1 is none.
class TARVEX_API ResourceChecker : public LockableObjectImpl {
public:
   explicit ResourceChecker(const std::string& name);

   virtual void SetHardLimit(int32_t limit);
   virtual void SetSoftLimit(int32_t limit);
   virtual int32_t GetHardLimit();
   virtual int32_t GetSoftLimit();
   // Has the system itself enforce a limit, where the kind knows how.
   virtual void SetSystemLimit(int32_t limit) = 0;
   // Called with no lock held.
   virtual int64_t GetCurrentValue() = 0;

   // The interval is in seconds; with 0, or without limits, nothing is checked.
   void Configure(int32_t interval, int32_t softLimit, int32_t hardLimit, int32_t systemLimit);
   // The first check comes one interval later. Needs a thread pool.
   void Start();
   void Stop();

protected:
   ~ResourceChecker() override;

private:
   void StopNoLock() TARVEX_REQUIRES(this);
   void Schedule() TARVEX_REQUIRES(this);
   bool IsCurrent(uint64_t registration) const;
   void Check(uint64_t registration);

   Ref<Service::Logger> _logger;
   int32_t _interval TARVEX_GUARDED_BY(this) = 0;
   std::atomic<int32_t> _softLimit{0};
   std::atomic<int32_t> _hardLimit{0};
   Ref<ScheduledItem> _timer TARVEX_GUARDED_BY(this);  // null when stopped
   // Counts the starts: a check of an earlier one is ignored.
   uint64_t _registration TARVEX_GUARDED_BY(this) = 0;
};

// Checks the memory that the process has to itself, in KiB.
TARVEX_API void CreateMemoryChecker(Ref<ResourceChecker>& out);

}  // namespace Tarvex::System
