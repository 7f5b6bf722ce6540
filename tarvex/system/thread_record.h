#pragma once

namespace Tarvex::System {

class Thread;
class RWLockHolds;

// What this folder keeps for each thread, reached without a lock and touched by its own thread
// only. Its address tells threads apart. Other folders keep what they need in variables of their
// own, made like this one.
struct ThreadRecord {
   RWLockHolds* lockHolds;  // the reader-writer locks that the thread holds for reading
   Thread* thread;          // holds a reference; made on first need
   bool detached;           // the thread has released its values
};

// Zero when a thread begins. Small, so that it may stand in the part of the thread-local memory
// that needs no call to reach.
extern thread_local constinit ThreadRecord threadRecord __attribute__((tls_model("initial-exec")));

// Has the calling thread give up what its record holds when it ends: first its thread-local values,
// then, marked as detached, its log state and the rest. Whoever puts something into the record, or
// makes a log state, calls this.
void DetachAtThreadEnd();

// What releases the log state of a thread that detaches. Logging sets it before threads end.
// Returns the one that was set before.
using LogStateRelease = void (*)();
LogStateRelease SetLogStateRelease(LogStateRelease release);

}  // namespace Tarvex::System
