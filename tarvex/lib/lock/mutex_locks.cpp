#include "tarvex/lib/lock/mutex_locks.h"

#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/report/report.h"

// Exclusive and recursive locks differ in their dumps and in how they are destroyed.

namespace {

void DumpCore(const MXUserLockCore& core) {
   Warning("\tlock count %d\n", core.Count());
   Warning("\taddress of owner data %p\n", core.OwnerAddress());
}

void MXUserDumpExclLock(const MXUserHeader* header) {
   MXUserDumpHeader(header, "%s: Exclusive lock @ %p\n", __func__);
   DumpCore(static_cast<const MXUserExclLock*>(header)->core);
}

void MXUserDumpRecLock(const MXUserHeader* header) {
   const auto* const lock = static_cast<const MXUserRecLock*>(header);
   MXUserDumpHeader(header, "%s: Recursive lock @ %p\n", __func__);
   Warning("\treference count %u\n", lock->references.load());
   DumpCore(lock->core);
}

void MXUserCondDestroyRecLock(MXUserRecLock* lock) {
   if (lock == nullptr || lock->references.fetch_sub(1) != 1) {
      return;
   }
   if (lock->core.Count() > 0) {
      MXUserDumpAndPanic(lock, "%s: Destroy of an acquired recursive lock\n", __func__);
      return;
   }
   MXUserDelete(lock);
}

}  // namespace

MXUserExclLock* MXUser_CreateExclLock(const char* name, uint32_t rank) {
   return MXUserNew<MXUserExclLock>(MXUserKind::kExcl, name, "X-%p", __builtin_return_address(0),
                                    rank, MXUserDumpExclLock);
}

MXUserExclLock* MXUser_CreateSingletonExclLockInt(MXUserStorage<MXUserExclLock>* storage,
                                                  const char* name, uint32_t rank) {
   return MXUserSingleton(
         storage, [&] { return MXUser_CreateExclLock(name, rank); }, MXUser_DestroyExclLock);
}

void MXUser_AcquireExclLock(MXUserExclLock* lock) {
   lock->core.Acquire();
}

bool MXUser_TryAcquireExclLock(MXUserExclLock* lock) {
   return lock->core.TryAcquire();
}

void MXUser_ReleaseExclLock(MXUserExclLock* lock) {
   if (!lock->core.Release()) {
      MXUserDumpAndPanic(lock, "%s: Release of an unacquired exclusive lock\n", __func__);
   }
}

bool MXUser_IsCurThreadHoldingExclLock(const MXUserExclLock* lock) {
   return lock->core.IsMine();
}

void MXUser_DestroyExclLock(MXUserExclLock* lock) {
   if (lock == nullptr) {
      return;
   }
   if (lock->core.Count() > 0) {
      MXUserDumpAndPanic(lock, "%s: Destroy of an acquired exclusive lock\n", __func__);
      return;
   }
   MXUserDelete(lock);
}

MXUserRecLock* MXUser_CreateRecLock(const char* name, uint32_t rank) {
   return MXUserNew<MXUserRecLock>(MXUserKind::kRec, name, "R-%p", __builtin_return_address(0),
                                   rank, MXUserDumpRecLock);
}

MXUserRecLock* MXUser_CreateSingletonRecLockInt(MXUserStorage<MXUserRecLock>* storage,
                                                const char* name, uint32_t rank) {
   return MXUserSingleton(
         storage, [&] { return MXUser_CreateRecLock(name, rank); }, MXUser_DestroyRecLock);
}

void MXUser_AcquireRecLock(MXUserRecLock* lock) {
   lock->core.Acquire();
}

bool MXUser_TryAcquireRecLock(MXUserRecLock* lock) {
   return lock->core.TryAcquire();
}

void MXUser_ReleaseRecLock(MXUserRecLock* lock) {
   if (!lock->core.Release()) {
      MXUserDumpAndPanic(lock, "%s: Release of an unacquired recursive lock\n", __func__);
   }
}

bool MXUser_IsCurThreadHoldingRecLock(const MXUserRecLock* lock) {
   return lock->core.IsMine();
}

void MXUser_DestroyRecLock(MXUserRecLock* lock) {
   MXUserCondDestroyRecLock(lock);
}
