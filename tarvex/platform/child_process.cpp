#include "tarvex/platform/child_process.h"

#include <dirent.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/platform/error.h"
#include "tarvex/platform/thread.h"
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

// False when this process may not do that.
bool Signal(const FileDescriptor& process, int signal) {
   return syscall(SYS_pidfd_send_signal, process.Get(), signal, nullptr, 0) == 0 || errno != EPERM;
}

// Until a stopped or dying thread has come to rest: what it was about to start has started then.
// One that hangs in the system is not waited for.
void AwaitRest(const std::string& thread) {
   constexpr int kMostTries = 50;
   for (int i = 0; i < kMostTries; ++i) {
      std::ifstream file(thread + "/stat");
      const std::string text(std::istreambuf_iterator<char>(file), {});
      // The state stands behind the program's name in parentheses, which may hold anything.
      const size_t state = text.rfind(')') + 2;
      if (state >= text.size() ||
          std::string_view("TtZXx").find(text[state]) != std::string::npos) {
         return;
      }
      Sleep(std::chrono::milliseconds(1));
   }
}

// Of a process that was told to stop.
std::vector<pid_t> GetChildren(pid_t parent) {
   std::vector<pid_t> children;
   const std::string threads = "/proc/" + std::to_string(parent) + "/task/";
   const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(threads.c_str()), closedir);
   while (const dirent* const entry = folder ? readdir(folder.get()) : nullptr) {
      if (entry->d_name[0] != '.') {
         const std::string thread = threads + entry->d_name;
         AwaitRest(thread);
         std::ifstream list(thread + "/children");
         children.insert(children.end(), std::istream_iterator<pid_t>(list), {});
      }
   }
   return children;
}

// What the leader, who is stopped, has started in whatever session, as long as all between them are
// running. Each is stopped before its children are read, so that it starts no other unseen.
std::vector<FileDescriptor> StopDescendants(pid_t leader) {
   std::vector<FileDescriptor> stopped;
   std::vector<pid_t> parents{leader};
   while (!parents.empty()) {
      const pid_t parent = parents.back();
      parents.pop_back();
      std::map<pid_t, FileDescriptor> children;
      for (const pid_t id : GetChildren(parent)) {
         children.emplace(id, OpenProcess(id));
      }
      // Asked again, since a number may have gone to another process before it was opened.
      for (const pid_t id : GetChildren(parent)) {
         if (FileDescriptor& process = children[id]) {
            Signal(process, SIGSTOP);
            stopped.push_back(std::move(process));
            parents.push_back(id);
         }
      }
   }
   return stopped;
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
            killed &= Signal(process, SIGKILL);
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

bool ChildProcess::KillTree() const {
   // Once somebody else has collected the child, its number may mean another.
   siginfo_t ended{};
   if (waitid(P_PIDFD, _handle.Get(), &ended, WEXITED | WNOHANG | WNOWAIT) != 0) {
      return FailFromErrno();
   }
   bool killed = true;
   if (ended.si_pid == 0) {
      // Its whole group at once, which may start others faster than they are found.
      kill(-_id, SIGSTOP);
      for (const FileDescriptor& process : StopDescendants(_id)) {
         killed &= Signal(process, SIGKILL);
      }
   }
   killed &= Signal(_handle, SIGKILL);
   // Most are in the child's group, of which none can start another meanwhile.
   kill(-_id, SIGKILL);
   return (IsAlone(_id, _start) || KillMembers(_id)) && (killed || Fail(kErrorAccessDenied));
}

}  // namespace Tarvex::Platform
