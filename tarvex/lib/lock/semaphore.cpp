/*
 * Implements a counting semaphore with a mutex, a condition variable and a count that starts at
 * zero. The down operations share MXUserTimedDown and differ in how long they may wait: without
 * limit, for some milliseconds or not at all. An up adds one unit and wakes one waiter. Apart from
 * the count, active tracks the threads inside a down, so that a destroy can be refused while one
 * is there.
 */
#include <chrono>
#include <optional>

#include "tarvex/lib/lock/lock_core.h"
#include "tarvex/lib/lock/lock_header.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/mutex.h"

namespace {

constexpr uint32_t kMaximum = 0x7FFFFFFF;
constexpr int32_t kErrorTooManyPosts = 298;

}  // namespace

struct MXUserSemaphore : MXUserHeader {
   using MXUserHeader::MXUserHeader;
   std::atomic<uint32_t> active{0};  // threads inside a down operation
   Tarvex::Platform::Mutex mutex;
   Tarvex::Platform::ConditionVariable raised;
   uint32_t count TARVEX_GUARDED_BY(mutex) = 0;
};

namespace {

void MXUserDumpSemaphore(const MXUserHeader* header) {
   const auto* const semaphore = static_cast<const MXUserSemaphore*>(header);
   MXUserDumpHeader(header, "%s: semaphore @ %p\n", __func__);
   Warning("\treference count %u\n", semaphore->active.load());
   Warning("\taddress of native semaphore %p\n", static_cast<const void*>(&semaphore->count));
}

bool MXUserTimedDown(MXUserSemaphore* semaphore, uint32_t milliseconds) {
   using Tarvex::Platform::Deadline;
   const Deadline end = milliseconds == MXUserLockCore::kInfinite
                              ? Deadline()
                              : Deadline(std::chrono::milliseconds(milliseconds));
   // Counted before the mutex is taken, so a thread still queuing for the mutex already blocks a
   // destroy.
   semaphore->active.fetch_add(1);
   bool taken;
   {
      // Opened only when the call may wait. Declared before the mutex lock, it ends after the
      // mutex is free.
      std::optional<Tarvex::WaitScope> wait;
      if (milliseconds > 0) {
         wait.emplace();
      }
      const Tarvex::Platform::MutexLock hold(semaphore->mutex);
      // Looks at the count after each wake, as another thread may have taken the unit first.
      while (semaphore->count == 0 && semaphore->raised.WaitUntil(semaphore->mutex, end)) {
      }
      // The count decides, not the end of the wait: a unit that arrives just as time runs out is
      // still taken.
      taken = semaphore->count > 0;
      semaphore->count -= taken ? 1 : 0;
   }
   semaphore->active.fetch_sub(1);
   return taken;
}

}  // namespace

MXUserSemaphore* MXUser_CreateSemaphore(const char* name, uint32_t rank) {
   return MXUserNew<MXUserSemaphore>(MXUserKind::kSemaphore, name, "Sema-%p",
                                     __builtin_return_address(0), rank, MXUserDumpSemaphore);
}

MXUserSemaphore* MXUser_CreateSingletonSemaphore(MXUserStorage<MXUserSemaphore>* storage,
                                                 const char* name, uint32_t rank) {
   return MXUserSingleton(
         storage, [&] { return MXUser_CreateSemaphore(name, rank); }, MXUser_DestroySemaphore);
}

void MXUser_DownSemaphore(MXUserSemaphore* semaphore) {
   // The result can be dropped, because a wait without limit ends only with a unit taken.
   MXUserTimedDown(semaphore, MXUserLockCore::kInfinite);
}

bool MXUser_TimedDownSemaphore(MXUserSemaphore* semaphore, uint32_t milliseconds) {
   return MXUserTimedDown(semaphore, milliseconds);
}

bool MXUser_TryDownSemaphore(MXUserSemaphore* semaphore) {
   return MXUserTimedDown(semaphore, 0);
}

void MXUser_UpSemaphore(MXUserSemaphore* semaphore) {
   {
      const Tarvex::Platform::MutexLock hold(semaphore->mutex);
      if (semaphore->count < kMaximum) {
         ++semaphore->count;
         // Under the mutex: the thread that wakes may destroy the semaphore at once.
         semaphore->raised.NotifyOne();
         return;
      }
   }
   // Reached only with the count at its maximum, which stays unchanged, and after the mutex has
   // been released.
   MXUserDumpAndPanic(semaphore, "%s: Internal error (%d)\n", __func__, kErrorTooManyPosts);
}

void MXUser_DestroySemaphore(MXUserSemaphore* semaphore) {
   if (semaphore == nullptr) {
      return;
   }
   if (semaphore->active.load() != 0) {
      MXUserDumpAndPanic(semaphore, "%s: Attempted destroy on semaphore while in use\n", __func__);
      return;
   }
   MXUserDelete(semaphore);
}
