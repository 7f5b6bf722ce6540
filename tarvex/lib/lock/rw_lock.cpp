/*
 * Implements read-write locks that know what the calling thread has of them. Each thread keeps a
 * list of Holder records, one per lock, so queries and checks for a repeated acquisition look only
 * at its own data. MXUserAcquisition finds or adds the record, takes the native lock and notes the
 * hold; the release undoes this and drops the record once it is empty. In a panicking process an
 * acquisition that cannot be had is only counted in the record, so that its release leaves the
 * native lock alone.
 */
#include <atomic>

#include "tarvex/lib/lock/lock_header.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/platform/shared_lock.h"

namespace {

enum class Hold : uint32_t { kNone = 0, kRead = 1, kWrite = 2 };

// What one thread has of one lock, from the acquisition to the release.
struct Holder {
   // Null in usual means that this record is free.
   const MXUserRWLock* lock;
   Hold hold;
   uint32_t granted;  // acquisitions that a panicking process was granted without the lock
   Holder* next;
};

// Nothing destroys them at the end of the thread, whose last code may still log and so lock.
constinit thread_local Holder* holders = nullptr;
constinit thread_local Holder usual{};  // saves the allocation for a thread that holds one lock

Holder* FindHolder(const MXUserRWLock* lock) {
   Holder* holder = holders;
   while (holder != nullptr && holder->lock != lock) {
      holder = holder->next;
   }
   return holder;
}

// The caller must have made sure that the thread has no record of this lock yet. The hold stays
// kNone until the native lock is really taken.
Holder* AddHolder(const MXUserRWLock* lock) {
   Holder* const holder =
         usual.lock == nullptr ? &usual : static_cast<Holder*>(Util_MallocOrPanic(sizeof(Holder)));
   *holder = {lock, Hold::kNone, 0, holders};
   return holders = holder;
}

void RemoveHolder(Holder* holder) {
   Holder** link = &holders;
   // The holder must be in the list, as the loop does not look for its end. Following the links
   // themselves spares a special case for the first record.
   while (*link != holder) {
      link = &(*link)->next;
   }
   *link = holder->next;
   if (holder == &usual) {
      usual.lock = nullptr;
   } else {
      free(holder);
   }
}

}  // namespace

struct MXUserRWLock : MXUserHeader {
   using MXUserHeader::MXUserHeader;
   Tarvex::Platform::SharedLock native;
   // Counts real holds of all threads, three readers as 3, but not those granted in a panic.
   std::atomic<uint32_t> holderCount{0};
};

namespace {

void MXUserDumpRWLock(const MXUserHeader* header) {
   const auto* const lock = static_cast<const MXUserRWLock*>(header);
   MXUserDumpHeader(header, "%s: Read-write lock @ 0x%p\n", __func__);
   Warning("\taddress of native lock 0x%p\n", static_cast<const void*>(&lock->native));
   Warning("\tholderCount %d\n", lock->holderCount.load());
}

bool TryAcquire(MXUserRWLock* lock, Hold hold) {
   return hold == Hold::kRead ? lock->native.TryAcquireShared()
                              : lock->native.TryAcquireExclusive();
}

// False in a panicking process that cannot have the lock. Whether it is shared shows only at run
// time, which the check of the locks cannot follow.
bool AcquireNative(MXUserRWLock* lock, Hold hold) TARVEX_UNCHECKED_LOCKS {
   if (!Tarvex::Platform::IsPanicking()) [[likely]] {
      hold == Hold::kRead ? lock->native.AcquireShared() : lock->native.AcquireExclusive();
      return true;
   }
   // A panicking process only tries, as the owner may never release.
   while (!TryAcquire(lock, hold)) {
      if (!Tarvex::Platform::MayRetryInPanic()) {
         return false;
      }
   }
   return true;
}

// One real hold per thread: even a read after a read is refused.
void MXUserAcquisition(MXUserRWLock* lock, Hold hold) {
   Holder* mine = FindHolder(lock);
   if (mine == nullptr) [[likely]] {
      mine = AddHolder(lock);
   }
   if (mine->hold != Hold::kNone) [[unlikely]] {
      MXUserDumpAndPanic(lock, "%s: AcquireFor%s after AcquireFor%s\n", __func__,
                         hold == Hold::kRead ? "Read" : "Write",
                         mine->hold == Hold::kRead ? "Read" : "Write");
   } else if (AcquireNative(lock, hold)) [[likely]] {
      lock->holderCount.fetch_add(1, std::memory_order_relaxed);
      mine->hold = hold;
      return;
   }
   // Reached only without a new real hold. With a read held, a write in a panic leaves hold at
   // kRead and makes granted 1.
   ++mine->granted;
}

}  // namespace

MXUserRWLock* MXUser_CreateRWLock(const char* name, uint32_t rank) {
   return MXUserNew<MXUserRWLock>(MXUserKind::kRW, name, "RW-%p", __builtin_return_address(0), rank,
                                  MXUserDumpRWLock);
}

MXUserRWLock* MXUser_CreateSingletonRWLockInt(MXUserStorage<MXUserRWLock>* storage,
                                              const char* name, uint32_t rank) {
   return MXUserSingleton(
         storage, [&] { return MXUser_CreateRWLock(name, rank); }, MXUser_DestroyRWLock);
}

void MXUser_AcquireForRead(MXUserRWLock* lock) {
   MXUserAcquisition(lock, Hold::kRead);
}

void MXUser_AcquireForWrite(MXUserRWLock* lock) {
   MXUserAcquisition(lock, Hold::kWrite);
}

void MXUser_ReleaseRWLock(MXUserRWLock* lock) TARVEX_UNCHECKED_LOCKS {
   Holder* const mine = FindHolder(lock);
   if (mine == nullptr) [[unlikely]] {
      MXUserDumpAndPanic(lock, "%s: Release of an unacquired read-write lock\n", __func__);
      return;
   }
   // Granted acquisitions end first, like nested guards, so the real hold goes last.
   if (mine->granted > 0) [[unlikely]] {
      --mine->granted;
   } else {
      mine->hold = Hold::kNone;
      // Lowered before the native release, so the next owner does not find this hold still
      // counted.
      lock->holderCount.fetch_sub(1, std::memory_order_relaxed);
      lock->native.Release();
   }
   if (mine->hold == Hold::kNone && mine->granted == 0) [[likely]] {
      RemoveHolder(mine);
   }
}

bool MXUser_IsCurThreadHoldingRWLock(MXUserRWLock* lock, int32_t query) {
   const Holder* const mine = FindHolder(lock);
   // An acquisition merely granted in a panic does not count as holding.
   const Hold hold = mine != nullptr ? mine->hold : Hold::kNone;
   switch (query) {
      case kMXUserHeldForRead:
         return hold == Hold::kRead;
      case kMXUserHeldForWrite:
         return hold == Hold::kWrite;
      case kMXUserHeld:
         return hold != Hold::kNone;
   }
   if (!Tarvex::Platform::IsPanicking()) {
      Panic("%s: unknown query type %d\n", __func__, query);
   }
   return false;
}

void MXUser_DestroyRWLock(MXUserRWLock* lock) {
   if (lock == nullptr) {
      return;
   }
   if (lock->holderCount.load() != 0) {
      MXUserDumpAndPanic(lock, "%s: Destroy on an acquired read-write lock\n", __func__);
      return;
   }
   MXUserDelete(lock);
}
