#pragma once

#include <chrono>
#include <cstdint>
#include <memory>

#include "tarvex/platform/file.h"
#include "tarvex/platform/spawn.h"

namespace Tarvex::Platform {

// A program that this process has started, in a session of its own. While the object exists, the
// child can be waited for and asked, whether it runs or has ended; with the object the system
// forgets it. An object must not go before its child has ended, or the child stays in the list of
// processes. Any thread may call.
class ChildProcess {
public:
   // Null when it cannot be started, a missing program included.
   static std::shared_ptr<ChildProcess> Start(SpawnRequest request);

   ~ChildProcess();
   ChildProcess(const ChildProcess&) = delete;
   ChildProcess& operator=(const ChildProcess&) = delete;

   // Can be read from the moment the child has ended.
   int32_t GetHandle() const { return _handle.Get(); }
   // Waits for its end, at most so long (negative: no limit), which is kErrorWaitTimeout then.
   bool Wait(std::chrono::milliseconds timeout) const;
   // 128 and the signal's number for a child that a signal has ended. Fails with kErrorBusy while
   // it runs.
   bool GetExitCode(int32_t& exitCode) const;
   // Ends the child and all that it has started, in other sessions too. After the child's end, what
   // is left of its session; a program that has left that one goes on.
   bool KillTree() const;

private:
   using Time = std::chrono::steady_clock::time_point;

   ChildProcess(int32_t id, FileDescriptor handle, Time start)
         : _id(id), _handle(std::move(handle)), _start(start) {}

   const int32_t _id;
   const FileDescriptor _handle;
   const Time _start;
};

}  // namespace Tarvex::Platform
