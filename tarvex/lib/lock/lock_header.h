#pragma once

#include <atomic>
#include <cstdint>
#include <new>

#include "tarvex/lib/memory/alloc.h"

// What every lock of the flat layer shares: its header, its place in the list of live locks, and
// the way an error in its state ends the process. The list has no reader here: it is for debuggers.

enum class MXUserKind : uint32_t {
   kRW = 1,
   kRec = 2,
   kExcl = 4,
   kSemaphore = 5,
   kCondVar = 6,
   kBarrier = 7,
};

struct MXUserHeader {
   using DumpFunction = void (*)(const MXUserHeader* lock);

   // Enters the lock into the list. The name is copied; when it is null, `defaultFormat` makes one
   // from the caller's address.
   MXUserHeader(MXUserKind kind, const char* name, const char* defaultFormat, const void* caller,
                uint32_t rank, DumpFunction dump);
   ~MXUserHeader();
   MXUserHeader(const MXUserHeader&) = delete;
   MXUserHeader& operator=(const MXUserHeader&) = delete;

   char* const name;
   uint32_t signature;
   const uint32_t rank;
   const DumpFunction dump;
   MXUserHeader* next;
   MXUserHeader* previous;
   const uint64_t serialNumber;
};

// The kind, and 28 bits that all locks of the process share.
uint32_t MXUserGetSignature(MXUserKind kind);

// 1 for the first lock of the process.
uint64_t MXUserAllocSerialNumber();

void MXUserAddToList(MXUserHeader* lock);
void MXUserRemoveFromList(MXUserHeader* lock);

// The lock entered last but still alive stands next to the head. Null when no lock lives.
MXUserHeader* MXUserListHead();

// Dumps the lock as warnings and ends the process with the message. Returns only when the process
// is panicking already, whose locks are not checked: go on as well as may be.
void MXUserDumpAndPanic(const MXUserHeader* lock, const char* format, ...);

// Writes the first line of a dump, from a format that takes the dump function's name and the lock's
// address, and the lines that all dumps share.
void MXUserDumpHeader(const MXUserHeader* lock, const char* format, const char* function);

// Lock objects come from the allocation that ends the process when there is no memory.
template <class Lock, class... Arguments>
Lock* MXUserNew(Arguments... arguments) {
   return new (Util_MallocOrPanic(sizeof(Lock))) Lock(arguments...);
}

template <class Lock>
void MXUserDelete(Lock* lock) {
   lock->~Lock();
   free(lock);
}

template <class Lock, class Create, class Destroy>
Lock* MXUserSingleton(std::atomic<Lock*>* storage, Create create, Destroy destroy) {
   Lock* lock = storage->load(std::memory_order_acquire);
   if (lock == nullptr) [[unlikely]] {
      Lock* const mine = create();
      if (storage->compare_exchange_strong(lock, mine, std::memory_order_acq_rel)) {
         return mine;
      }
      destroy(mine);
   }
   return lock;
}
