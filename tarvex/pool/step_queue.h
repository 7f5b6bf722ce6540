#pragma once

namespace Tarvex::System {

class ThreadPool;
class WorkQueue;

// The queue for the library's own steps: what somebody may wait for who holds a lock or a worker,
// such as that a connection has been made. It goes before all priorities. What is posted there is
// short, never waits and calls no host. It completes on itself.
//
// For a host's own kind of pool it is the queue for I/O.
WorkQueue* GetStepQueue(ThreadPool* pool);
bool IsStepQueue(const WorkQueue* queue);

}  // namespace Tarvex::System
