#pragma once

#include <cstdint>

// What the library keeps for each thread, reached without a lock and touched by its own thread
// only.
namespace Tarvex {

namespace Service {
class LogThreadState;
}

namespace System {

class Thread;
class ThreadPool;
class WorkQueue;
class RWLockHolds;

enum class PoolState : int32_t { kNotAttached = 0, kAttached = 1, kLeaving = 2, kEnlisted = 3 };

struct ThreadRecord {
   Service::LogThreadState* logState;  // made by the first record or lock of the thread
   uint64_t stackTracerDepth;
   ThreadPool* pool;  // holds a reference
   int32_t enlistCount;
   bool applicationThread;  // the thread that initialised the pool
   PoolState poolState;
   RWLockHolds* lockHolds;       // the reader-writer locks that the thread holds for reading
   WorkQueue* currentWorkQueue;  // whose item the thread runs; no reference
   Thread* thread;               // holds a reference; made on first need
   bool detached;                // the thread has released its values
};

// Zero when a thread begins. Small, so that it may stand in the part of the thread-local memory
// that needs no call to reach.
extern thread_local constinit ThreadRecord threadRecord __attribute__((tls_model("initial-exec")));

// Has the calling thread give up what its record holds when it ends: first its thread-local values,
// then, marked as detached, its log state and the rest. Whoever puts something into the record
// calls this.
void DetachAtThreadEnd();

// What releases the log state of a thread that detaches. Logging sets it before threads end.
// Returns the one that was set before.
using LogStateRelease = void (*)();
LogStateRelease SetLogStateRelease(LogStateRelease release);

}  // namespace System
}  // namespace Tarvex
