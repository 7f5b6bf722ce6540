#include "tarvex/lib/lock/lock_header.h"

#include <chrono>
#include <cstdarg>
#include <cstdlib>

#include "tarvex/lib/lock/lock_core.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/platform/thread.h"

namespace {

constinit std::atomic<uint32_t> salt{0};
constinit std::atomic<uint64_t> nextSerialNumber{1};

constinit MXUserLockCore listLock;
constinit MXUserHeader* listHead = nullptr;

}  // namespace

MXUserHeader::MXUserHeader(MXUserKind kind, const char* givenName, const char* defaultFormat,
                           const void* caller, uint32_t givenRank, DumpFunction dumpFunction)
      : name(givenName != nullptr ? Util_StrdupOrPanic(givenName)
                                  : Str_SafeAsprintf(nullptr, defaultFormat, caller)),
        signature(MXUserGetSignature(kind)),
        rank(givenRank),
        dump(dumpFunction),
        serialNumber(MXUserAllocSerialNumber()) {
   MXUserAddToList(this);
}

MXUserHeader::~MXUserHeader() {
   signature = 0;
   MXUserRemoveFromList(this);
   free(name);
}

uint32_t MXUserGetSignature(MXUserKind kind) {
   uint32_t value = salt.load(std::memory_order_relaxed);
   if (value == 0) {
      const auto now = std::chrono::steady_clock::now().time_since_epoch();
      const auto ticks = static_cast<uint32_t>(
            std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
      const uint32_t mine = ticks != 0 ? ticks : 1;
      if (salt.compare_exchange_strong(value, mine)) {
         value = mine;
      }
   }
   return (value & 0x0FFFFFFF) | static_cast<uint32_t>(kind) << 28;
}

uint64_t MXUserAllocSerialNumber() {
   const uint64_t number = nextSerialNumber.fetch_add(1, std::memory_order_relaxed);
   if (number == 0) {
      Panic("%s: too many locks!\n", "MXUserAllocSerialNumber");
   }
   return number;
}

void MXUserAddToList(MXUserHeader* lock) {
   listLock.Acquire();
   if (listHead == nullptr) {
      lock->next = lock->previous = listHead = lock;
   } else {
      lock->previous = listHead;
      lock->next = listHead->next;
      listHead->next->previous = lock;
      listHead->next = lock;
   }
   listLock.Release();
}

void MXUserRemoveFromList(MXUserHeader* lock) {
   listLock.Acquire();
   if (listHead == lock) {
      listHead = lock->previous != lock ? lock->previous : nullptr;
   }
   lock->previous->next = lock->next;
   lock->next->previous = lock->previous;
   listLock.Release();
}

MXUserHeader* MXUserListHead() {
   return listHead;
}

void MXUser_SetInPanic(int32_t) {
   Tarvex::Platform::isPanicking.store(true);
}

void MXUserDumpAndPanic(const MXUserHeader* lock, const char* format, ...) {
   // Marked first: the dump goes through outputs that may take the very lock that is wrong.
   if (Tarvex::Platform::isPanicking.exchange(true)) {
      return;
   }
   lock->dump(lock);
   va_list arguments;
   va_start(arguments, format);
   char* const message = Str_SafeVasprintf(nullptr, format, arguments);
   va_end(arguments);
   Panic("%s", message);
}

void MXUserDumpHeader(const MXUserHeader* lock, const char* format, const char* function) {
   Warning(format, function, static_cast<const void*>(lock));
   Warning("\tsignature 0x%X\n", lock->signature);
   Warning("\tname %s\n", lock->name);
   Warning("\trank 0x%X\n", lock->rank);
   Warning("\tserial number %I64u\n", lock->serialNumber);
}

bool MXUser_EnableStatsExclLock(MXUserExclLock*, ...) {
   return false;
}
bool MXUser_DisableStatsExclLock(MXUserExclLock*) {
   return false;
}
bool MXUser_SetContentionCountFloorExclLock(MXUserExclLock*, ...) {
   return false;
}
bool MXUser_SetContentionDurationFloorExclLock(MXUserExclLock*, ...) {
   return false;
}
bool MXUser_SetContentionRatioFloorExclLock(MXUserExclLock*, ...) {
   return false;
}
bool MXUser_EnableStatsRecLock(MXUserRecLock*, ...) {
   return false;
}
bool MXUser_DisableStatsRecLock(MXUserRecLock*) {
   return false;
}
bool MXUser_SetContentionCountFloorRecLock(MXUserRecLock*, ...) {
   return false;
}
bool MXUser_SetContentionDurationFloorRecLock(MXUserRecLock*, ...) {
   return false;
}
bool MXUser_SetContentionRatioFloorRecLock(MXUserRecLock*, ...) {
   return false;
}
