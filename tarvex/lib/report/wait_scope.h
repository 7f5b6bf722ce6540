#pragma once

namespace Tarvex {

// What WaitScope calls; the thread pool defines both. BeginWait answers whether EndWait has to
// follow.
bool BeginWait();
void EndWait();

// Stands on the stack while its thread waits for what others have to do: a peer, another process, a
// worker of the pool. A worker that waits so does not count as running, and the pool may start
// another in its place. So a callback can wait for what needs a worker itself.
//
// Make it before a lock is taken, and let it go after: it may start a thread, which writes a line
// to the log. It costs next to nothing, and may stand within another.
class WaitScope {
public:
   WaitScope() : _began(BeginWait()) {}
   WaitScope(const WaitScope&) = delete;
   WaitScope& operator=(const WaitScope&) = delete;
   ~WaitScope() {
      if (_began) {
         EndWait();
      }
   }

private:
   const bool _began;
};

}  // namespace Tarvex
