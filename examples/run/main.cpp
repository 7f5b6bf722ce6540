// Runs a command as if it had been called itself, and sees to it that nothing is left of it but
// daemons.
// Usage: run [-t SECONDS] COMMAND [ARGUMENT...]
//
// Ends with the command's exit code; with 124 when the time limit has passed, 127 when the command
// cannot be started, and 128 and its number after a signal that ends programs. Whatever the command
// has started ends with it, except what has made itself a daemon; what that writes later is lost.

#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <future>
#include <sstream>
#include <thread>

#include "tarvex/tarvex.h"

using namespace Tarvex;
using System::SysCommand;

namespace {

constexpr int32_t kPieceSize = 64 * 1024;  // what a pipe holds

// Where a shell would find the command.
std::string FindProgram(const std::string& name) {
   const char* const path = getenv("PATH");
   if (name.find('/') != name.npos || !path) {
      return name;
   }
   std::istringstream folders(path);
   for (std::string folder; std::getline(folders, folder, ':');) {
      const std::string program = (folder.empty() ? "." : folder) + "/" + name;
      if (access(program.c_str(), X_OK) == 0) {
         return program;
      }
   }
   return name;
}

// Until either side has no more to say.
void PumpInput(SysCommand* command) {
   std::string piece(kPieceSize, '\0');
   for (ssize_t length; (length = read(0, piece.data(), kPieceSize)) > 0;) {
      if (!command->Write(piece.substr(0, length))) {
         break;
      }
   }
   command->CloseStream(0);
}

// Copies an output of the command to ours.
class OutputPump {
public:
   void Start(SysCommand* command, int32_t stream, FILE* out) {
      std::thread([=, this] { Run(command, stream, out); }).detach();
   }

   // The command has ended, but a daemon may hold the pipe for ever. What the command has left
   // there comes at once. Who reads our output gets all the time, unless that is over.
   void Finish(bool inTime) {
      _isRest = true;
      const std::future<void> end = _done.get_future();
      uint32_t seen = _steps;
      while (end.wait_for(std::chrono::milliseconds(200)) == std::future_status::timeout) {
         const uint32_t now = _steps;
         const bool isReading = now % 2 == 1;
         if (now == seen && (isReading || !inTime)) {
            break;
         }
         seen = now;
      }
   }

private:
   void Run(SysCommand* command, int32_t stream, FILE* out) {
      for (int64_t rest = kPieceSize; rest > 0;) {
         const bool isRest = _isRest;
         ++_steps;
         const std::string piece = command->Read(stream, kPieceSize, false);
         ++_steps;
         if (piece.empty() || fwrite(piece.data(), 1, piece.size(), out) != piece.size() ||
             fflush(out) != 0) {
            break;
         }
         rest -= isRest ? piece.size() : 0;
      }
      // Nobody reads on, which the command has to notice.
      command->CloseStream(stream);
      _done.set_value();
   }

   std::atomic<uint32_t> _steps{0};  // odd while it reads
   std::atomic<bool> _isRest{false};
   std::promise<void> _done;
};

int Run(SysCommand* command, int64_t limit, const sigset_t& endSignals) {
   if (!command->Invoke(false)) {
      fprintf(stderr, "%s\n", command->GetLastErrorText().c_str());
      return 127;
   }
   // These may all wait for ever, and end with the process.
   static std::atomic<int> signal{0};
   static OutputPump output, errors;
   std::thread([command, endSignals] {
      int received = 0;
      sigwait(&endSignals, &received);
      signal = received;
      command->Kill();
   }).detach();
   std::thread(PumpInput, command).detach();
   output.Start(command, 1, stdout);
   errors.Start(command, 2, stderr);
   const bool inTime = command->WaitForExit(limit);
   if (!inTime) {
      command->Kill();
      command->WaitForExit(-1);
   }
   output.Finish(inTime);
   errors.Finish(inTime);
   int32_t code = 0;
   command->GetExitCode(code);
   return signal != 0 ? 128 + signal : inTime ? code : 124;
}

}  // namespace

int main(int argc, char** argv) {
   int first = 1;
   int64_t limit = -1;
   if (argc > 3 && strcmp(argv[1], "-t") == 0) {
      limit = static_cast<int64_t>(atof(argv[2]) * 1'000'000);
      first = 3;
   }
   if (first >= argc || limit == 0) {
      fprintf(stderr, "Usage: run [-t SECONDS] COMMAND [ARGUMENT...]\n");
      return 127;
   }
   // Before any thread starts, so that only sigwait above takes them.
   sigset_t endSignals;
   sigemptyset(&endSignals);
   for (const int number : {SIGHUP, SIGINT, SIGTERM}) {
      sigaddset(&endSignals, number);
   }
   pthread_sigmask(SIG_BLOCK, &endSignals, nullptr);
   try {
      Ref<Service::Config> config;
      Ref<Service::Config::View> settings;
      Service::CreateScratchConfig(config);
      config->GetRootView(settings);
      settings->Set("log/outputToConsole", false);  // the streams are the command's
      settings->Set("log/outputToFiles", false);
      Service::InitApp(config.Get());
      Ref<SysCommand> command;
      System::GetSystemFactorySafe()->CreateSysCommand(
            {FindProgram(argv[first]), {argv + first + 1, argv + argc}, {}, ""}, command);
      System::QuickExit(Run(command.Get(), limit, endSignals));
   } catch (const std::exception& error) {
      fprintf(stderr, "%s\n", error.what());
      System::QuickExit(127);
   }
}
