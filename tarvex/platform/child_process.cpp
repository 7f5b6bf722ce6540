#include "tarvex/platform/child_process.h"

#include <dirent.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <set>
#include <string>
#include <string_view>

#include "tarvex/platform/error.h"
#include "tarvex/platform/wait.h"

namespace Tarvex::Platform {

namespace {

FileDescriptor OpenProcess(pid_t id) {
   return FileDescriptor(static_cast<int>(syscall(SYS_pidfd_open, id, 0)));
}

// The system numbers processes in turn. What a child has started within this time has a number
// between the child's and the newest; later the numbers may have come round.
constexpr std::chrono::milliseconds kNumbersInTurn{20};

// Whether the leader of the session, which has been running since then, is sure to be alone in it.
// Saves most short runs a look at every process of the system.
bool IsAlone(pid_t leader, std::chrono::steady_clock::time_point start) {
   char text[128];
   size_t length = 0;
   const FileDescriptor file(open("/proc/loadavg", O_RDONLY | O_CLOEXEC));
   if (!file || !ReadSome(file.Get(), text, sizeof text, length)) {
      return false;
   }
   // The last field is the newest number.
   const std::string_view fields(text, length);
   const pid_t newest = atoi(std::string(fields.substr(fields.rfind(' ') + 1)).c_str());
   if (newest < leader || std::chrono::steady_clock::now() - start > kNumbersInTurn) {
      return false;
   }
   for (pid_t id = leader + 1; id <= newest; ++id) {
      if (getsid(id) == leader) {
         return false;
      }
   }
   return true;
}

// False when it may not be ended.
bool Kill(const FileDescriptor& process) {
   return syscall(SYS_pidfd_send_signal, process.Get(), SIGKILL, nullptr, 0) == 0 || errno != EPERM;
}

// Ends all members but the leader. One that was told to end starts no others, so that each pass
// over the processes finds fewer new ones.
bool KillMembers(pid_t session) {
   const std::unique_ptr<DIR, int (*)(DIR*)> processes(opendir("/proc"), closedir);
   if (!processes) {
      return FailFromErrno();
   }
   std::set<pid_t> known{session};
   bool killed = true;
   for (bool found = true; found;) {
      found = false;
      rewinddir(processes.get());
      while (const dirent* entry = readdir(processes.get())) {
         const pid_t id = atoi(entry->d_name);
         if (id <= 0 || getsid(id) != session || !known.insert(id).second) {
            continue;
         }
         found = true;
         const FileDescriptor process = OpenProcess(id);
         // Asked again, since the number may have gone to another process before it was opened.
         if (process && getsid(id) == session) {
            killed &= Kill(process);
         }
      }
   }
   return killed || Fail(kErrorAccessDenied);
}

}  // namespace

std::shared_ptr<ChildProcess> ChildProcess::Start(SpawnRequest request) {
   request.ownSession = true;
   const auto start = std::chrono::steady_clock::now();
   const pid_t id = SpawnProcess(request);
   if (id < 0) {
      return nullptr;
   }
   FileDescriptor handle = OpenProcess(id);
   if (!handle) {
      FailFromErrno();
      kill(-id, SIGKILL);
      waitpid(id, nullptr, 0);
      return nullptr;
   }
   return std::shared_ptr<ChildProcess>(new ChildProcess(id, std::move(handle), start));
}

ChildProcess::~ChildProcess() {
   siginfo_t ended;
   waitid(P_PIDFD, _handle.Get(), &ended, WEXITED | WNOHANG);
}

bool ChildProcess::Wait(std::chrono::milliseconds timeout) const {
   Watched end{_handle.Get(), false, false};
   const int32_t ended = WaitForDescriptors(&end, 1, timeout);
   return ended > 0 || (ended == 0 && Fail(kErrorWaitTimeout));
}

bool ChildProcess::GetExitCode(int32_t& exitCode) const {
   siginfo_t ended{};
   if (waitid(P_PIDFD, _handle.Get(), &ended, WEXITED | WNOHANG | WNOWAIT) != 0) {
      return FailFromErrno();
   }
   if (ended.si_pid == 0) {
      return Fail(kErrorBusy);
   }
   exitCode = ended.si_code == CLD_EXITED ? ended.si_status : 128 + ended.si_status;
   return true;
}

bool ChildProcess::KillSession() const {
   // Once somebody else has collected the child, its number may mean another.
   siginfo_t ended;
   if (waitid(P_PIDFD, _handle.Get(), &ended, WEXITED | WNOHANG | WNOWAIT) != 0) {
      return FailFromErrno();
   }
   const bool killed = Kill(_handle);
   // Most are in the child's group, of which none can start another meanwhile.
   kill(-_id, SIGKILL);
   return (IsAlone(_id, _start) || KillMembers(_id)) && (killed || Fail(kErrorAccessDenied));
}

}  // namespace Tarvex::Platform
