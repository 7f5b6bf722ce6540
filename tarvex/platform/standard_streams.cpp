#include "tarvex/platform/standard_streams.h"

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/wait.h"

namespace Tarvex::Platform {

namespace {

bool OpenClosedStreams() {
   for (int stream = 0; stream < 3; ++stream) {
      if (fcntl(stream, F_GETFD) < 0) {
         // Gets the lowest free number, which is this one.
         [[maybe_unused]] const int opened = open("/dev/null", O_RDWR);
      }
   }
   return true;
}

void DoNothing(int) {}

// Not ignored: that would last in the programs that the host starts by itself, and there a pipe's
// writer would never hear that its reader has gone.
void Survive(int signal) {
   struct sigaction action {};
   if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler == SIG_DFL) {
      action.sa_handler = DoNothing;
      action.sa_flags = SA_RESTART;
      sigaction(signal, &action, nullptr);
   }
}

// Before the host opens its first file.
[[maybe_unused]] const bool openedAtLoad = OpenClosedStreams();

}  // namespace

void SecureStandardStreams() {
   OpenClosedStreams();
   Survive(SIGPIPE);
   SecureFileWrites();
}

void SecureFileWrites() {
   [[maybe_unused]] static const bool isSecured = (Survive(SIGXFSZ), true);
}

bool WriteOutputInTime(const void* buffer, size_t length, std::chrono::microseconds patience) {
   // A pipe that is ready takes a piece of this size at once. A terminal may not; writes that don't
   // wait need an opening of their own, since this one is shared with other programs.
   constexpr size_t kPieceSize = 4096;
   FileDescriptor terminal;
   if (isatty(1)) {
      terminal =
            FileDescriptor(open("/proc/self/fd/1", O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
   }
   const int output = terminal ? terminal.Get() : 1;
   for (size_t done = 0; done < length;) {
      Watched ready{.descriptor = output, .forWriting = true, .ready = false};
      if (WaitForDescriptors(&ready, 1, patience) == 0) {
         return Fail(kErrorTimeout);
      }
      const ssize_t put = write(output, static_cast<const char*>(buffer) + done,
                                std::min(length - done, kPieceSize));
      if (put < 0 && errno != EAGAIN && errno != EINTR) {
         return FailFromErrno();
      }
      done += std::max<ssize_t>(put, 0);
   }
   return true;
}

}  // namespace Tarvex::Platform
