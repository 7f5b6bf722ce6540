#include <atomic>

#include "tarvex/lib/lock/lock_header.h"
#include "tarvex/lib/lock/mutex_locks.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/platform/thread.h"

struct MXUserCondVar {
   const uint32_t signature;
   const MXUserHeader* const lock;
   MXUserLockCore* const core;
   std::atomic<uint32_t> waiters{0};
   Tarvex::System::EventWaitQueue waiting{};
};

namespace {

MXUserCondVar* MXUserCreateCondVar(const MXUserHeader* lock, MXUserLockCore* core) {
   return new (Util_MallocOrPanic(sizeof(MXUserCondVar)))
         MXUserCondVar{MXUserGetSignature(MXUserKind::kCondVar), lock, core};
}

void MXUserWaitCondVar(const MXUserHeader* lock, MXUserLockCore* core, MXUserCondVar* condVar,
                       uint32_t milliseconds) {
   if (core == condVar->core) {
      condVar->waiters.fetch_add(1);
      const bool waited = core->Wait(condVar->waiting, milliseconds);
      condVar->waiters.fetch_sub(1);
      if (waited) {
         return;
      }
   }
   if (!Tarvex::Platform::IsPanicking()) {
      if (core == condVar->core) {
         MXUserDumpAndPanic(lock, "%s: wait without holding the lock\n", __func__);
      }
      Panic("%s: invalid use of lock %s with condVar (0x%p; %s)\n", __func__, lock->name,
            static_cast<void*>(condVar), condVar->lock->name);
   }
   // The caller tests its condition again and comes back: let others run meanwhile.
   Tarvex::Platform::Sleep(std::chrono::milliseconds(1));
}

}  // namespace

MXUserCondVar* MXUser_CreateCondVarExclLock(MXUserExclLock* lock) {
   return MXUserCreateCondVar(lock, &lock->core);
}

MXUserCondVar* MXUser_CreateCondVarRecLock(MXUserRecLock* lock) {
   return MXUserCreateCondVar(lock, &lock->core);
}

void MXUser_WaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar) {
   MXUserWaitCondVar(lock, &lock->core, condVar, MXUserLockCore::kInfinite);
}

void MXUser_WaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar) {
   MXUserWaitCondVar(lock, &lock->core, condVar, MXUserLockCore::kInfinite);
}

void MXUser_TimedWaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar,
                                     uint32_t milliseconds) {
   MXUserWaitCondVar(lock, &lock->core, condVar, milliseconds);
}

void MXUser_SignalCondVar(MXUserCondVar* condVar) {
   condVar->waiting.Signal();
}

void MXUser_BroadcastCondVar(MXUserCondVar* condVar) {
   condVar->waiting.Broadcast();
}

void MXUser_DestroyCondVar(MXUserCondVar* condVar) {
   if (condVar == nullptr) {
      return;
   }
   if (condVar->waiters.load() != 0) {
      if (!Tarvex::Platform::IsPanicking()) {
         Panic("%s: Attempted destroy on active condVar (0x%p; %s)\n", __func__,
               static_cast<void*>(condVar), condVar->lock->name);
      }
      return;
   }
   MXUserDelete(condVar);
}
