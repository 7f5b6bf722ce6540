#pragma once

#include <cstdint>

namespace Tarvex::System {

class ThreadPool;
class WaitMark;
class WorkQueue;

enum class PoolState : int32_t { kNotAttached = 0, kAttached = 1, kLeaving = 2, kEnlisted = 3 };

// How a thread belongs to a pool; touched by that thread only. Zero when a thread begins.
struct PoolThread {
   ThreadPool* pool;  // holds a reference
   int32_t enlistCount;
   PoolState state;
   WorkQueue* currentWorkQueue;  // whose item the thread runs; no reference
   WaitMark* waitMark;           // the worker's; null for other threads
};

extern thread_local constinit PoolThread poolThread __attribute__((tls_model("initial-exec")));

}  // namespace Tarvex::System
