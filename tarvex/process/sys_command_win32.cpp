#include "tarvex/process/sys_command_win32.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "tarvex/core/process_pool.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/pipe.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/process/command_line.h"

namespace Tarvex::System {

using Service::Logger;
using Service::LogTo;

namespace {

// How a kill of ours reads: as an exit code, and as what the system tells of it.
constexpr int32_t kKilledExitCode = 1;
constexpr int32_t kKilledBySignal = 128 + 9;

std::string FormatErrorText(const std::string& text, int32_t error = Platform::GetLastError()) {
   const std::string detail = Platform::ErrorText(error);
   return ASPrint("Error: %1, code: %2, detail: %3", text, error, detail.empty() ? "n/a" : detail);
}

bool IsRegularFile(const std::string& path) {
   Platform::FileStatus status;
   return Platform::GetFileStatus(path, status) && status.type == Platform::FileType::kRegular;
}

// `program` is where the system finds the command.
void CheckProgram(const std::string& command, const std::string& program) {
   const bool isProgram =
         IsRegularFile(program) && Platform::CheckAccess(program, Platform::kAccessExecute);
   if (isProgram) {
      return;
   }
   if (command.ends_with(".exe")) {
      throw FileIOException(command, FormatErrorText("Command not found or not executable"));
   }
   if (!command.ends_with(".bat") && !command.ends_with(".cmd") && !command.ends_with(".com")) {
      throw FileIOException(command, "Command is not executable");
   }
   if (!Platform::CheckAccess(program, Platform::kAccessExists)) {
      throw FileIOException(command, "Command is not found");
   }
}

ThreadPool* GetPool() {
   ThreadPool* const pool = GetProcessPool();
   if (!pool) {
      throw WrongThreadException();
   }
   return pool;
}

// A pipe for a standard stream of a child. Either side gets a copy of its end, or takes it over.
struct CmdPipe {
   CmdPipe() {
      if (!Platform::CreatePipe(readHandle, writeHandle)) {
         throw SystemException();
      }
   }

   Platform::FileDescriptor readHandle;
   Platform::FileDescriptor writeHandle;
};

// A thread outside the pool has no current queue.
WorkQueue* GetQueue() {
   ThreadPool* const pool = GetPool();
   return IsEnlisted() ? pool->GetCurrentWorkQueue() : pool->GetLongTaskQueue();
}

// A child that lives on needs somebody to collect it in the end.
void LeaveToPool(ThreadPool* pool, const std::shared_ptr<const Platform::ChildProcess>& child) {
   if (child->Wait(std::chrono::milliseconds(0))) {
      return;
   }
   try {
      Ref<ScheduledItem> registration;
      pool->WaitOnHandle([child] {}, static_cast<uint32_t>(child->GetHandle()), registration);
   } catch (const Exception& failure) {
      Service::LogDefault(Logger::kWarning, "Nobody watches a child process that goes on: %1",
                          static_cast<const Throwable*>(&failure));
   }
}

}  // namespace

// Who waits for the end of a run. The first that has something to tell takes the callback: the end
// of the child, or the time limit.
class SysCommandWin32::Completion : public ObjectImpl {
public:
   Completion(SysCommandWin32* command, const CompletionCallback& callback)
         : _command(command), _callback(callback) {}

   // Null for all but the first.
   Ref<SysCommandWin32> Take(CompletionCallback& callback) {
      const Platform::MutexLock lock(_mutex);
      callback.swap(_callback);
      return std::exchange(_command, nullptr);
   }

private:
   Platform::Mutex _mutex;
   Ref<SysCommandWin32> _command TARVEX_GUARDED_BY(_mutex);
   CompletionCallback _callback TARVEX_GUARDED_BY(_mutex);
};

SysCommandWin32::SysCommandWin32() : _logger(Service::CreateLogger("SysCommandWin32")) {}

SysCommandWin32::~SysCommandWin32() {
   Cleanup();
}

uint32_t SysCommandWin32::GetMaxCommandLength(const std::string& command) const {
   return Platform::GetPathForm(command) == Platform::PathForm::kDrive ? 260 : 4096;
}

bool SysCommandWin32::FailAndLog(const std::string& text) {
   _lastError = text;
   LogTo(_logger.Get(), Logger::kError, "%1", _lastError);
   return false;
}

void SysCommandWin32::Start(bool mergeStderr) {
   LogTo(_logger.Get(), Logger::kTrivia, "Checking command %1", _command);
   const Platform::ProcessIdentityScope asProcess;
   // The child looks from its own working directory, which need not be ours.
   const std::string program =
         Platform::IsAbsolutePath(_command) ? _command : Platform::AbsolutePath(_command);
   CheckProgram(_command, program);
   Cleanup();
   _exitCode = 1;
   if (_logger->IsLevel(Logger::kVerbose)) {
      LogTo(_logger.Get(), Logger::kVerbose, "Starting process: %1",
            FormatCommandLine(_command, _args));
   }
   CreateChild(program, mergeStderr);
   _mergeStderr = mergeStderr;
   _eof[0] = _eof[1] = false;
   _procState = SC_RUNNING;
   _invokeCalled = SC_INVK_CALLED;
   ++_timesRun;
   LogTo(_logger.Get(), Logger::kTrivia, "Command invoked");
}

void SysCommandWin32::CreateChild(const std::string& program, bool mergeStderr) {
   CmdPipe input;
   CmdPipe output;
   std::optional<CmdPipe> error;
   if (!mergeStderr) {
      error.emplace();
   }
   const Ref<WorkQueue> queue(GetQueue());
   LogTo(_logger.Get(), Logger::kTrivia, "Prepared command pipes");
   Platform::SpawnRequest request;
   request.arguments = {program};
   request.arguments.insert(request.arguments.end(), _args.begin(), _args.end());
   request.environment = _env.empty() ? nullptr : &_env;
   request.workingDirectory = _workingDir;
   request.input = input.readHandle.Get();
   request.output = output.writeHandle.Get();
   request.error = error ? error->writeHandle.Get() : request.output;
   _child = Platform::ChildProcess::Start(std::move(request));
   if (!_child) {
      const int32_t code = Platform::GetLastError();
      if (!_workingDir.empty()) {
         LogTo(_logger.Get(), Logger::kError, "Cannot start %1 in the folder %2", _command,
               _workingDir);
      }
      throw SystemException(code, "CreateProcessW");
   }
   const Platform::MutexLock lock(_streamMutex);
   _pipes.input.descriptor = std::move(input.writeHandle);
   _pipes.output.descriptor = std::move(output.readHandle);
   if (error) {
      _pipes.error.descriptor = std::move(error->readHandle);
   }
   _pipes.areMerged = mergeStderr;
   _pipes.queue = queue;
}

void SysCommandWin32::NoteStartFailure(const Exception& failure, const char* message) {
   const auto* const system = dynamic_cast<const SystemException*>(&failure);
   _lastError = system ? FormatErrorText(system->what(), system->ErrorId()) : failure.what();
   LogTo(_logger.Get(), Logger::kError, message, _command, _lastError);
   const Platform::MutexLock lock(_streamMutex);
   _pipes.startFailure = _lastError;
}

bool SysCommandWin32::Invoke(bool mergeStderr) {
   const Synchronized lock(this);
   if (_procState == SC_UNUSABLE) {
      return FailAndLog("Initialization Error  - Resource issues during object construction");
   }
   if (_procState == SC_RUNNING) {
      return FailAndLog("Sequence Error  - Invoke() in process or WaitForExit() not called yet");
   }
   try {
      Start(mergeStderr);
      return true;
   } catch (const FileIOException& failure) {
      NoteStartFailure(failure, "Process '%1' failed %2");
   } catch (const Exception& failure) {
      _procState = SC_UNUSABLE;
      NoteStartFailure(failure, "Process '%1' failed %2");
   }
   return false;
}

bool SysCommandWin32::AsyncInvoke(bool mergeStderr, int64_t timeout,
                                  const CompletionCallback& callback) {
   if (!callback) {
      return AsyncInvoke(mergeStderr, timeout, [](SysCommand*, Exception*) {});
   }
   ThreadPool* const pool = GetPool();
   std::shared_ptr<Exception> failure;
   {
      const Synchronized lock(this);
      if (_procState == SC_UNUSABLE) {
         failure = std::make_shared<InvalidStateException>();
      } else if (_procState == SC_RUNNING) {
         failure = std::make_shared<InProgressException>();
      } else {
         try {
            Start(mergeStderr);
            WatchChild(timeout, callback);
            return true;
         } catch (const FileIOException& exception) {
            failure.reset(exception.Clone());
         } catch (const Exception& exception) {
            failure.reset(exception.Clone());
            _procState = SC_UNUSABLE;
         }
      }
      NoteStartFailure(*failure, "Process '%1' failed: %2");
   }
   pool->PostLongTask([self = Ref<SysCommandWin32>(this), callback, failure] {
      callback(self.Get(), failure.get());
   });
   return false;
}

void SysCommandWin32::WatchChild(int64_t timeout, const CompletionCallback& callback) {
   ThreadPool* const pool = GetPool();
   const Ref<Completion> completion(new Completion(this, callback));
   try {
      if (timeout != -1) {
         pool->ScheduleLongTaskAfter(
               [completion](ScheduledItem*) {
                  CompletionCallback taken;
                  if (const Ref<SysCommandWin32> command = completion->Take(taken)) {
                     command->OnAsyncTimeout(taken);
                  }
               },
               std::max<int64_t>(timeout, 0), _timeoutTimer);
         _invokeCalled = SC_INVK_ASYNC;
      }
      // Never cancelled: the child needs somebody to collect it.
      Ref<ScheduledItem> registration;
      pool->WaitOnHandle(
            [completion, child = _child] {
               CompletionCallback taken;
               if (const Ref<SysCommandWin32> command = completion->Take(taken)) {
                  command->OnProcessExit(child, taken);
               }
            },
            static_cast<uint32_t>(_child->GetHandle()), registration);
   } catch (...) {
      CompletionCallback unused;
      completion->Take(unused);
      KillTree();
      throw;
   }
}

void SysCommandWin32::OnAsyncTimeout(const CompletionCallback& callback) {
   {
      const Synchronized lock(this);
      _lastError = "AsyncInvoke: timeout occured";
      LogTo(_logger.Get(), Logger::kWarning, "%1", _lastError);
   }
   TimeoutException error;
   callback(this, &error);
}

void SysCommandWin32::OnProcessExit(const Child& child, const CompletionCallback& callback) {
   std::unique_ptr<Exception> error;
   Ref<ScheduledItem> timer;
   {
      const Synchronized lock(this);
      // Otherwise somebody has waited for the exit, and started the next run.
      if (child == _child) {
         timer.Swap(_timeoutTimer);
         error = NoteExit(*child, "GetExitCodeProcess",
                          "Kill was issued, expected exit code: %1, returned exit code: %2. "
                          "Ignoring ...");
      }
   }
   if (timer) {
      timer->Cancel();
   }
   callback(this, error.get());
}

std::unique_ptr<Exception> SysCommandWin32::NoteExit(const Platform::ChildProcess& child,
                                                     const char* queryFailure,
                                                     const char* unexpectedCode) {
   if (_procState != SC_RUNNING) {
      return nullptr;  // it is known already
   }
   int32_t code = 0;
   if (!child.GetExitCode(code)) {
      const int32_t error = Platform::GetLastError();
      FailAndLog(FormatErrorText(queryFailure, error));
      auto exception = std::make_unique<SystemException>(error, _lastError);
      KillTree();
      _procState = SC_UNUSABLE;
      return exception;
   }
   _procState = SC_IDLE;
   if (_killIssued && code == kKilledBySignal) {
      code = kKilledExitCode;
   }
   if (_killIssued && code != kKilledExitCode) {
      LogTo(_logger.Get(), Logger::kError, unexpectedCode, kKilledExitCode, code);
   } else {
      _exitCode = code;
   }
   LogTo(_logger.Get(), Logger::kTrivia, "Process exited with %1", _exitCode);
   KillTree();
   _killIssued = false;
   return nullptr;
}

bool SysCommandWin32::WaitForExit(int64_t timeout) {
   Child child;
   {
      const Synchronized lock(this);
      if (_procState == SC_UNUSABLE) {
         return FailAndLog("Initialization Error - Resource issues during object construction");
      }
      if (_invokeCalled == SC_INVK_NONE) {
         return FailAndLog("Invoke() was not called or did not complete" + _lastError);
      }
      child = _child;
   }
   const std::chrono::milliseconds limit(timeout < 0 ? -1 : timeout / 1000);
   const bool ended = [&] {
      const WaitScope wait;
      return child->Wait(limit);
   }();
   const int32_t error = Platform::GetLastError();
   const Synchronized lock(this);
   if (!ended && error == Platform::kErrorWaitTimeout) {
      return FailAndLog(ASPrint("Timeout occured after %1 seconds", limit.count() / 1000));
   }
   if (child != _child) {
      return ended;  // another thread has waited, too, and started the next run
   }
   if (!ended) {
      _procState = SC_UNUSABLE;
      return FailAndLog(FormatErrorText("WaitForSingleObject failed", error));
   }
   return !NoteExit(*child, "GetExitCodeProcess failed",
                    "Kill was issued, exit code should be %1, ignoring exit code returned: %2");
}

bool SysCommandWin32::HasExited() {
   const Synchronized lock(this);
   return _procState != SC_RUNNING || _child->Wait(std::chrono::milliseconds(0));
}

bool SysCommandWin32::KillTree() {
   LogTo(_logger.Get(), Logger::kTrivia, "Killing child process tree ...");
   if (!_child) {
      _lastError = "No child job to kill";
      return false;
   }
   if (!_child->KillTree()) {
      return FailAndLog(FormatErrorText("TerminateJobObject failed"));
   }
   _killIssued = true;
   return true;
}

void SysCommandWin32::Cleanup() {
   Pipes pipes;
   {
      const Platform::MutexLock lock(_streamMutex);
      std::swap(_pipes, pipes);
   }
   for (const PipeEnd* end : {&pipes.input, &pipes.output, &pipes.error}) {
      if (end->stream) {
         end->stream->Close();
      }
   }
   if (_child) {
      ThreadPool* const pool = GetProcessPool();
      LeaveToPool(pool ? pool : ThreadPoolFair::GetOf(pipes.queue.Get()),
                  std::exchange(_child, nullptr));
   }
}

Ref<DescriptorStreamAsio> SysCommandWin32::GetStreamObject(int32_t stream) {
   const Platform::MutexLock lock(_streamMutex);
   PipeEnd& end = stream == 0                        ? _pipes.input
                  : stream == 2 && !_pipes.areMerged ? _pipes.error
                                                     : _pipes.output;
   if (end.descriptor) {
      end.stream = new DescriptorStreamAsio(end.descriptor.Get(), _pipes.queue.Get());
      end.descriptor.Release();
   }
   return end.stream;
}

std::string SysCommandWin32::GetStartFailure() {
   const Platform::MutexLock lock(_streamMutex);
   return _pipes.startFailure;
}

void SysCommandWin32::HandOutStream(int32_t stream, Ref<Stream>& out) {
   out = GetStreamObject(stream);
   if (out) {
      return;
   }
   const std::string reason = GetStartFailure();
   const Synchronized lock(this);
   if (!reason.empty()) {
      FailAndLog(reason);
      throw InvalidStateException(reason);
   }
   FailAndLog(
         ASPrint("Stream (%1) is not initialized.Async/Invoke() must be called first", stream));
   throw InvalidStateException();
}

void SysCommandWin32::GetOutputStream(int32_t stream, Ref<Stream>& out) {
   out.Reset();
   if (stream < 1 || stream > 3) {
      const Synchronized lock(this);
      FailAndLog(ASPrint("Invalid stream type argument: %1", stream));
      throw InvalidArgumentException(_lastError);
   }
   HandOutStream(stream, out);
}

void SysCommandWin32::GetInputStream(Ref<Stream>& out) {
   out.Reset();
   HandOutStream(0, out);
}

template <typename Function>
bool SysCommandWin32::UseStream(int32_t stream, const char* missing, const Function& function) {
   try {
      const Ref<Stream> pipe = GetStreamObject(stream);
      if (!pipe) {
         const std::string reason = GetStartFailure();
         return Refuse(reason.empty() ? missing : reason);
      }
      function(*pipe);
      return true;
   } catch (const SystemException& failure) {
      const Synchronized lock(this);
      return FailAndLog(FormatErrorText(failure.what(), failure.ErrorId()));
   } catch (const Exception& failure) {
      return Refuse(failure.what());
   }
}

bool SysCommandWin32::ReadSome(int32_t stream, char* buffer, int32_t length, int32_t& read) {
   read = 0;
   return UseStream(stream,
                    "The specified stream does not exist.Invoke() must be called before reading "
                    "from stdout/stderr",
                    [&](Stream& pipe) {
                       read = pipe.Read(buffer, length);
                       if (read == 0) {
                          SetEof(stream);
                       }
                    });
}

void SysCommandWin32::Unread(int32_t stream, std::string_view data) {
   if (const Ref<DescriptorStreamAsio> pipe = GetStreamObject(stream); pipe && !data.empty()) {
      pipe->Unread(data);
   }
}

bool SysCommandWin32::WriteStdin(const std::string& text) {
   return UseStream(0, "Stdin does not exist.Invoke() must be called before writing to stdin",
                    [&](Stream& pipe) {
                       constexpr size_t kMost = std::numeric_limits<int32_t>::max();
                       for (size_t done = 0; done < text.size();) {
                          const size_t piece = std::min(text.size() - done, kMost);
                          pipe.Write(&text[done], static_cast<int32_t>(piece));
                          done += piece;
                       }
                    });
}

void SysCommandWin32::CloseStreamImpl(int32_t stream) {
   if (const Ref<Stream> pipe = GetStreamObject(stream)) {
      pipe->Close();
   }
}

}  // namespace Tarvex::System
