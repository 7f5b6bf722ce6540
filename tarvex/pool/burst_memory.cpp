#include "tarvex/pool/burst_memory.h"

#include <utility>

#include "tarvex/platform/memory.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::System {

void BurstMemory::StartTimer() {
   _timer.expires_after(_interval);
   _timer.async_wait([this](const boost::system::error_code&) { Look(); });
}

void BurstMemory::Look() {
   const int32_t reports = _reports.exchange(0);
   _hasSeenBurst = _hasSeenBurst || reports >= kBurstReports;
   if (reports <= kIdleReports && std::exchange(_hasSeenBurst, false)) {
      // Where the system refuses a thread, the memory stays until after the next burst.
      Platform::StartThread(Platform::ReturnFreeMemoryIfCheap, 0);
   }
   if (reports > 0) {
      StartTimer();
   } else {
      _isWatching = false;
   }
}

}  // namespace Tarvex::System
