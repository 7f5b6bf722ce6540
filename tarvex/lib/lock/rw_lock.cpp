#include <array>
#include <atomic>

#include "tarvex/lib/lock/lock_header.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/log/log.h"
#include "tarvex/lib/log/panic.h"
#include "tarvex/platform/shared_lock.h"
#include "tarvex/platform/thread.h"

namespace {

enum class Hold : uint32_t { kNone = 0, kRead = 1, kWrite = 2 };

// What one thread holds of one lock; changed by that thread alone.
struct Holder {
   uint32_t threadId;
   Hold hold;
   uint32_t granted;  // acquisitions that a panicking process was granted without the lock
   Holder* next;
};

// A record for each thread that has used the lock. Records are only added while the lock lives, so
// that looking one up takes no lock; a thread adds none but its own, so none comes twice.
class HolderTable {
public:
   HolderTable() = default;
   HolderTable(const HolderTable&) = delete;
   HolderTable& operator=(const HolderTable&) = delete;

   ~HolderTable() {
      for (std::atomic<Holder*>& bucket : _buckets) {
         for (Holder* holder = bucket.load(); holder != nullptr;) {
            Holder* const next = holder->next;
            MXUserDelete(holder);
            holder = next;
         }
      }
   }

   Holder& Mine() {
      const uint32_t threadId = Tarvex::Platform::ThreadId();
      std::atomic<Holder*>& bucket = _buckets[threadId % _buckets.size()];
      Holder* const first = bucket.load(std::memory_order_acquire);
      for (Holder* holder = first; holder != nullptr; holder = holder->next) {
         if (holder->threadId == threadId) {
            return *holder;
         }
      }
      auto* const holder =
            new (Util_MallocOrPanic(sizeof(Holder))) Holder{threadId, Hold::kNone, 0, first};
      while (!bucket.compare_exchange_weak(holder->next, holder, std::memory_order_acq_rel)) {
      }
      return *holder;
   }

private:
   std::array<std::atomic<Holder*>, 256> _buckets{};
};

}  // namespace

struct MXUserRWLock : MXUserHeader {
   using MXUserHeader::MXUserHeader;
   Tarvex::Platform::SharedLock native;
   std::atomic<uint32_t> holderCount{0};
   HolderTable holders;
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

// False in a panicking process that cannot have the lock.
bool AcquireNative(MXUserRWLock* lock, Hold hold) {
   if (!MXUserInPanic()) [[likely]] {
      hold == Hold::kRead ? lock->native.AcquireShared() : lock->native.AcquireExclusive();
      return true;
   }
   while (!TryAcquire(lock, hold)) {
      if (!MXUserMayRetryInPanic()) {
         return false;
      }
   }
   return true;
}

void MXUserAcquisition(MXUserRWLock* lock, Hold hold) {
   Holder& mine = lock->holders.Mine();
   if (mine.hold != Hold::kNone) [[unlikely]] {
      MXUserDumpAndPanic(lock, "%s: AcquireFor%s after AcquireFor%s\n", __func__,
                         hold == Hold::kRead ? "Read" : "Write",
                         mine.hold == Hold::kRead ? "Read" : "Write");
   } else if (AcquireNative(lock, hold)) [[likely]] {
      lock->holderCount.fetch_add(1, std::memory_order_relaxed);
      mine.hold = hold;
      return;
   }
   ++mine.granted;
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

void MXUser_ReleaseRWLock(MXUserRWLock* lock) {
   Holder& mine = lock->holders.Mine();
   if (mine.granted > 0) [[unlikely]] {
      --mine.granted;
   } else if (mine.hold == Hold::kNone) [[unlikely]] {
      MXUserDumpAndPanic(lock, "%s: Release of an unacquired read-write lock\n", __func__);
   } else {
      mine.hold = Hold::kNone;
      lock->holderCount.fetch_sub(1, std::memory_order_relaxed);
      lock->native.Release();
   }
}

bool MXUser_IsCurThreadHoldingRWLock(MXUserRWLock* lock, int32_t query) {
   const Hold hold = lock->holders.Mine().hold;
   switch (query) {
      case kMXUserHeldForRead:
         return hold == Hold::kRead;
      case kMXUserHeldForWrite:
         return hold == Hold::kWrite;
      case kMXUserHeld:
         return hold != Hold::kNone;
   }
   if (!MXUserInPanic()) {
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
