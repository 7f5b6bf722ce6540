#pragma once

#include <atomic>
#include <cstdint>

#include "tarvex/api.h"

// The locks of the flat layer. Every lock has a name and a rank for dumps; ranks are not compared.
//
// A null name makes one from the address of the caller. A lock used against its contract (destroyed
// while held, released by a thread that does not hold it) is dumped as warnings and ends the
// process through Panic. Once the process is panicking these checks are silent, and a thread that
// cannot have a lock within a tenth of a second goes on without it: the last words of a process
// matter more than the order of its memory. Destroying null does nothing.

struct MXUserExclLock;
struct MXUserRecLock;
struct MXUserRWLock;
struct MXUserCondVar;
struct MXUserBarrier;
struct MXUserSemaphore;

// ---- Exclusive and recursive locks: mutex_locks.cpp

// The owner of either may take it again; each acquisition needs its release, by the same thread.
TARVEX_API MXUserExclLock* MXUser_CreateExclLock(const char* name, uint32_t rank);
TARVEX_API void MXUser_AcquireExclLock(MXUserExclLock* lock);
TARVEX_API bool MXUser_TryAcquireExclLock(MXUserExclLock* lock);
TARVEX_API void MXUser_ReleaseExclLock(MXUserExclLock* lock);
TARVEX_API bool MXUser_IsCurThreadHoldingExclLock(const MXUserExclLock* lock);
TARVEX_API void MXUser_DestroyExclLock(MXUserExclLock* lock);

TARVEX_API MXUserRecLock* MXUser_CreateRecLock(const char* name, uint32_t rank);
TARVEX_API void MXUser_AcquireRecLock(MXUserRecLock* lock);
TARVEX_API bool MXUser_TryAcquireRecLock(MXUserRecLock* lock);
TARVEX_API void MXUser_ReleaseRecLock(MXUserRecLock* lock);
TARVEX_API bool MXUser_IsCurThreadHoldingRecLock(const MXUserRecLock* lock);
TARVEX_API void MXUser_DestroyRecLock(MXUserRecLock* lock);

// ---- Read-write locks: rw_lock.cpp

// Many readers or one writer; a waiting writer goes before new readers. A thread may hold it once
// only: there is no recursion, no upgrade and no downgrade.
enum MXUserRWQuery : int32_t {
   kMXUserHeldForRead = 0,
   kMXUserHeldForWrite = 1,
   kMXUserHeld = 2,
};
TARVEX_API MXUserRWLock* MXUser_CreateRWLock(const char* name, uint32_t rank);
TARVEX_API void MXUser_AcquireForRead(MXUserRWLock* lock);
TARVEX_API void MXUser_AcquireForWrite(MXUserRWLock* lock);
TARVEX_API void MXUser_ReleaseRWLock(MXUserRWLock* lock);
TARVEX_API bool MXUser_IsCurThreadHoldingRWLock(MXUserRWLock* lock, int32_t query);
TARVEX_API void MXUser_DestroyRWLock(MXUserRWLock* lock);

// ---- Condition variables: cond_var.cpp

// Each is bound to the lock it is made for. A wait needs that lock held; it gives up every level of
// it while it sleeps and restores them. It may return without a signal and does not tell a
// time-out: test the condition again.
TARVEX_API MXUserCondVar* MXUser_CreateCondVarExclLock(MXUserExclLock* lock);
TARVEX_API MXUserCondVar* MXUser_CreateCondVarRecLock(MXUserRecLock* lock);
TARVEX_API void MXUser_WaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar);
TARVEX_API void MXUser_WaitCondVarRecLock(MXUserRecLock* lock, MXUserCondVar* condVar);
TARVEX_API void MXUser_TimedWaitCondVarExclLock(MXUserExclLock* lock, MXUserCondVar* condVar,
                                                uint32_t milliseconds);
TARVEX_API void MXUser_SignalCondVar(MXUserCondVar* condVar);
TARVEX_API void MXUser_BroadcastCondVar(MXUserCondVar* condVar);
TARVEX_API void MXUser_DestroyCondVar(MXUserCondVar* condVar);

// ---- Barriers: barrier.cpp

// A barrier lets its threads go on when `count` of them have entered; it can be entered again at
// once.
TARVEX_API MXUserBarrier* MXUser_CreateBarrier(const char* name, uint32_t rank, uint32_t count);
TARVEX_API void MXUser_EnterBarrier(MXUserBarrier* barrier);
TARVEX_API void MXUser_DestroyBarrier(MXUserBarrier* barrier);

// ---- Semaphores: semaphore.cpp

// A counting semaphore that starts at 0. The timed and the trying form return false when the time
// has passed without a count to take.
TARVEX_API MXUserSemaphore* MXUser_CreateSemaphore(const char* name, uint32_t rank);
TARVEX_API void MXUser_DownSemaphore(MXUserSemaphore* semaphore);
TARVEX_API bool MXUser_TimedDownSemaphore(MXUserSemaphore* semaphore, uint32_t milliseconds);
TARVEX_API bool MXUser_TryDownSemaphore(MXUserSemaphore* semaphore);
TARVEX_API void MXUser_UpSemaphore(MXUserSemaphore* semaphore);
TARVEX_API void MXUser_DestroySemaphore(MXUserSemaphore* semaphore);

// ---- Creation once per process, each beside its lock

// Returns what the storage holds, and fills it first when it is empty. Threads that come at the
// same time all get the same lock, which lives until the process ends.
template <class Lock>
using MXUserStorage = std::atomic<Lock*>;
TARVEX_API MXUserExclLock* MXUser_CreateSingletonExclLockInt(MXUserStorage<MXUserExclLock>* storage,
                                                             const char* name, uint32_t rank);
TARVEX_API MXUserRecLock* MXUser_CreateSingletonRecLockInt(MXUserStorage<MXUserRecLock>* storage,
                                                           const char* name, uint32_t rank);
TARVEX_API MXUserRWLock* MXUser_CreateSingletonRWLockInt(MXUserStorage<MXUserRWLock>* storage,
                                                         const char* name, uint32_t rank);
TARVEX_API MXUserSemaphore* MXUser_CreateSingletonSemaphore(MXUserStorage<MXUserSemaphore>* storage,
                                                            const char* name, uint32_t rank);
TARVEX_API MXUserBarrier* MXUser_CreateSingletonBarrier(MXUserStorage<MXUserBarrier>* storage,
                                                        const char* name, uint32_t rank,
                                                        uint32_t count);

// ---- For all of them: lock_header.cpp

// Records that the process is panicking. There is no way back.
TARVEX_API void MXUser_SetInPanic(int32_t ignored = 0);

// The locks keep no statistics: these accept any settings, do nothing and return false.
TARVEX_API bool MXUser_EnableStatsExclLock(MXUserExclLock* lock, ...);
TARVEX_API bool MXUser_DisableStatsExclLock(MXUserExclLock* lock);
TARVEX_API bool MXUser_SetContentionCountFloorExclLock(MXUserExclLock* lock, ...);
TARVEX_API bool MXUser_SetContentionDurationFloorExclLock(MXUserExclLock* lock, ...);
TARVEX_API bool MXUser_SetContentionRatioFloorExclLock(MXUserExclLock* lock, ...);
TARVEX_API bool MXUser_EnableStatsRecLock(MXUserRecLock* lock, ...);
TARVEX_API bool MXUser_DisableStatsRecLock(MXUserRecLock* lock);
TARVEX_API bool MXUser_SetContentionCountFloorRecLock(MXUserRecLock* lock, ...);
TARVEX_API bool MXUser_SetContentionDurationFloorRecLock(MXUserRecLock* lock, ...);
TARVEX_API bool MXUser_SetContentionRatioFloorRecLock(MXUserRecLock* lock, ...);
