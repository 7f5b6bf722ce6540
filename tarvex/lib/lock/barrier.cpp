#include "tarvex/lib/lock/guard.h"
#include "tarvex/lib/lock/lock_header.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/report/report.h"

// Cycles alternate between two contexts, so that the threads of one cycle can leave while the next
// one gathers. More threads than one cycle takes may use a barrier: each waits for the end of its
// own cycle, whose number it remembers, however many more end before it runs again.

namespace {

struct Context {
   uint32_t count = 0;  // threads that have entered and not yet left
   MXUserCondVar* condVar = nullptr;
};

}  // namespace

struct MXUserBarrier : MXUserHeader {
   using MXUserHeader::MXUserHeader;
   MXUserExclLock* lock = nullptr;
   uint32_t configuredCount = 0;
   uint32_t gathered = 0;  // threads of the present cycle
   uint64_t cycle = 0;     // its lowest bit is the current context
   Context contexts[2];
};

namespace {

void MXUserDumpBarrier(const MXUserHeader* header) {
   const auto* const barrier = static_cast<const MXUserBarrier*>(header);
   const auto current = static_cast<uint32_t>(barrier->cycle & 1);
   MXUserDumpHeader(header, "%s: Barrier @ 0x%p\n", __func__);
   Warning("\tlock 0x%p\n", static_cast<void*>(barrier->lock));
   Warning("\tconfigured count %u\n", barrier->configuredCount);
   Warning("\tcurrent context %u\n", current);
   for (const uint32_t index : {current, 1 - current}) {
      const Context& context = barrier->contexts[index];
      Warning("\tcontext[%u] count %u\n", index, context.count);
      Warning("\tcontext[%u] condVar 0x%p\n", index, static_cast<const void*>(&context.condVar));
   }
}

}  // namespace

MXUserBarrier* MXUser_CreateBarrier(const char* name, uint32_t rank, uint32_t count) {
   auto* const barrier =
         MXUserNew<MXUserBarrier>(MXUserKind::kBarrier, name, "Barrier-%p",
                                  __builtin_return_address(0), rank, MXUserDumpBarrier);
   barrier->lock = MXUser_CreateExclLock(barrier->name, rank);
   barrier->configuredCount = count;
   for (Context& context : barrier->contexts) {
      context.condVar = MXUser_CreateCondVarExclLock(barrier->lock);
   }
   return barrier;
}

MXUserBarrier* MXUser_CreateSingletonBarrier(MXUserStorage<MXUserBarrier>* storage,
                                             const char* name, uint32_t rank, uint32_t count) {
   return MXUserSingleton(
         storage, [&] { return MXUser_CreateBarrier(name, rank, count); }, MXUser_DestroyBarrier);
}

void MXUser_EnterBarrier(MXUserBarrier* barrier) {
   const MXUserExclGuard hold(barrier->lock);
   const uint64_t mine = barrier->cycle;
   Context& context = barrier->contexts[mine & 1];
   ++context.count;
   if (++barrier->gathered >= barrier->configuredCount) {
      barrier->gathered = 0;
      ++barrier->cycle;
      MXUser_BroadcastCondVar(context.condVar);
   }
   while (barrier->cycle == mine) {
      MXUser_WaitCondVarExclLock(barrier->lock, context.condVar);
   }
   --context.count;
}

void MXUser_DestroyBarrier(MXUserBarrier* barrier) {
   if (barrier == nullptr) {
      return;
   }
   bool inUse;
   {
      // The last thread to leave may still hold the lock.
      const MXUserExclGuard hold(barrier->lock);
      inUse = barrier->contexts[0].count != 0 || barrier->contexts[1].count != 0;
   }
   if (inUse) {
      MXUserDumpAndPanic(barrier, "%s: Attempted destroy on barrier while in use\n", __func__);
      return;
   }
   for (const Context& context : barrier->contexts) {
      MXUser_DestroyCondVar(context.condVar);
   }
   MXUser_DestroyExclLock(barrier->lock);
   MXUserDelete(barrier);
}
