#include "tarvex/system/thread_record.h"

#include <atomic>
#include <utility>

#include "tarvex/platform/thread.h"
#include "tarvex/system/rw_lock_holds.h"
#include "tarvex/system/thread_impl.h"

namespace Tarvex::System {

thread_local constinit ThreadRecord threadRecord{};

namespace {

constinit std::atomic<LogStateRelease> releaseLogState{nullptr};

// Runs again when destructors below have put something into the record anew.
void DetachThread() {
   if (threadRecord.thread) {
      // Reachable while its values go, since their destructors may ask for others.
      dynamic_cast<ThreadWin32&>(*threadRecord.thread).ReleaseTlsValues();
      std::exchange(threadRecord.thread, nullptr)->DecRef();
   }
   threadRecord.detached = true;
   if (const LogStateRelease release = releaseLogState) {
      release();
   }
   RWLockHolds::ReleaseOfThisThread();
}

}  // namespace

void DetachAtThreadEnd() {
   Platform::CallAtThreadEnd(DetachThread);
}

LogStateRelease SetLogStateRelease(LogStateRelease release) {
   return releaseLogState.exchange(release);
}

}  // namespace Tarvex::System
