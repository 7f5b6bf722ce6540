/*
 * Starts child programs with posix_spawnp and collects their end with waitpid. SpawnProcess checks
 * the texts and converts the paths, then gathers in Actions what happens to the child's directory
 * and descriptors, and in Attributes its signal state and session. The spawn applies both in the
 * child. The id it returns is what WaitForProcess takes.
 */
#include "tarvex/platform/spawn.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "tarvex/platform/deadline.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

namespace {

// The system would take only what stands before it.
bool HasZeroByte(const std::vector<std::string>& texts) {
   return std::any_of(texts.begin(), texts.end(),
                      [](const std::string& text) { return text.find('\0') != text.npos; });
}

// The pointers lead into `texts`, which must outlive the array unchanged. The null marks its end:
// two texts give three entries.
std::vector<char*> ToPointers(const std::vector<std::string>& texts) {
   std::vector<char*> pointers;
   for (const std::string& text : texts) {
      pointers.push_back(const_cast<char*>(text.c_str()));
   }
   pointers.push_back(nullptr);
   return pointers;
}

class Attributes {
public:
   explicit Attributes(bool ownSession) {
      posix_spawnattr_init(&_value);
      const int session = ownSession ? POSIX_SPAWN_SETSID : 0;
      posix_spawnattr_setflags(&_value, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK | session);
      sigset_t signals;
      // Exec resets handlers by itself but leaves ignored signals ignored, hence the defaults. The
      // mask lasts through exec too, so it is emptied.
      sigfillset(&signals);
      posix_spawnattr_setsigdefault(&_value, &signals);
      sigemptyset(&signals);
      posix_spawnattr_setsigmask(&_value, &signals);
   }
   Attributes(const Attributes&) = delete;
   Attributes& operator=(const Attributes&) = delete;
   ~Attributes() { posix_spawnattr_destroy(&_value); }
   const posix_spawnattr_t* Get() const { return &_value; }

private:
   posix_spawnattr_t _value;
};

// What the child does before it becomes the program.
class Actions {
public:
   Actions() { posix_spawn_file_actions_init(&_value); }
   Actions(const Actions&) = delete;
   Actions& operator=(const Actions&) = delete;
   ~Actions() { posix_spawn_file_actions_destroy(&_value); }

   void ChangeDirectory(const std::string& path) {
      posix_spawn_file_actions_addchdir_np(&_value, path.c_str());
   }

   // A source below 3 would be overwritten by another stream, so copies above that are used.
   bool SetStreams(const int32_t (&sources)[3]) {
      for (int stream = 0; stream < 3; ++stream) {
         if (sources[stream] >= 0) {
            FileDescriptor& copy = _copies[stream];
            // With input 5 and output 0, dup2 of 5 onto 0 would run first, and output would then
            // get 5 as well. The copy of 0 is taken before any action runs.
            copy = FileDescriptor(fcntl(sources[stream], F_DUPFD_CLOEXEC, 3));
            if (!copy) {
               return FailFromErrno();
            }
            posix_spawn_file_actions_adddup2(&_value, copy.Get(), stream);
         }
      }
      // Comes last: actions run in the order they were added, and the dup2 calls need the copies
      // that this closes.
      posix_spawn_file_actions_addclosefrom_np(&_value, 3);
      return true;
   }

   const posix_spawn_file_actions_t* Get() const { return &_value; }

private:
   posix_spawn_file_actions_t _value;
   // The actions only name these by number and run at the spawn, so they must stay open until
   // then.
   FileDescriptor _copies[3];
};

}  // namespace

int32_t SpawnProcess(const SpawnRequest& request) {
   std::string program, directory;
   if (request.arguments.empty() || HasZeroByte(request.arguments) ||
       (request.environment && HasZeroByte(*request.environment))) {
      Fail(kErrorInvalidParameter);
      return -1;
   }
   if (!ToNativePath(request.arguments[0], program) ||
       !ToNativePath(request.workingDirectory, directory)) {
      return -1;
   }
   Actions actions;
   if (!directory.empty()) {
      actions.ChangeDirectory(directory);
   }
   if (!actions.SetStreams({request.input, request.output, request.error})) {
      return -1;
   }
   const std::vector<char*> arguments = ToPointers(request.arguments);
   const std::vector<char*> environment =
         request.environment ? ToPointers(*request.environment) : std::vector<char*>();
   pid_t id;
   // Must stand before the spawn, because a new process takes its identity from the thread that
   // starts it.
   const ProcessIdentityScope asProcess;
   const Errno error{posix_spawnp(&id, program.c_str(), actions.Get(),
                                  Attributes(request.ownSession).Get(), arguments.data(),
                                  request.environment ? environment.data() : environ)};
   if (error) {
      Fail(ErrorFromErrno(error));
      return -1;
   }
   return id;
}

// waitpid knows no time limit, so a limited wait asks every 5 ms instead of blocking. It asks
// before it looks at the deadline: a timeout of zero still finds a child that has ended.
bool WaitForProcess(int32_t id, std::chrono::milliseconds timeout, int32_t& exitCode) {
   const bool isLimited = timeout >= timeout.zero();
   const Deadline deadline(timeout);
   for (;;) {
      int status;
      const pid_t ended = waitpid(id, &status, isLimited ? WNOHANG : 0);
      if (ended == id) {
         // SIGKILL, number 9, gives 137, as does a plain exit with 137.
         exitCode = WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
         return true;
      }
      // Zero means still running, and an interrupted call is repeated. A child that was already
      // waited for fails here with ECHILD.
      if (ended < 0 && errno != EINTR) {
         return FailFromErrno();
      }
      if (isLimited) {
         if (deadline.IsOver()) {
            return Fail(kErrorTimeout);
         }
         Sleep(std::chrono::milliseconds(5));
      }
   }
}

}  // namespace Tarvex::Platform
