#include "tarvex/process/sys_command_base.h"

#include <algorithm>

#include "tarvex/core/print_formatter.h"
#include "tarvex/core/type_name.h"
#include "tarvex/lib/report/wait_scope.h"

namespace Tarvex::System {

void ParseRawCommand(const std::string& line, SysCommandSpec& spec) {
   std::vector<std::string> words;
   StringUtil::ParseShellCommand(line, words);
   if (!words.empty()) {
      spec.command = words.front();
      spec.args.assign(words.begin() + 1, words.end());
   }
}

void SysCommandBase::SetCommand(const std::string& command) {
   const uint32_t limit = GetMaxCommandLength(command);
   const Synchronized lock(this);
   if (command.size() >= limit) {
      _lastError = ASPrint("command must be less than %1 characters", limit);
      throw InvalidArgumentException();
   }
   _command = command;
}

void SysCommandBase::SetRawCommand(const std::string& line) {
   SysCommandSpec spec;
   ParseRawCommand(line, spec);
   SetCommand(spec.command);
   SetArgs(spec.args);
}

std::string SysCommandBase::GetCommand() {
   const Synchronized lock(this);
   return _command;
}

void SysCommandBase::SetArgs(const std::vector<std::string>& args) {
   const Synchronized lock(this);
   _args = args;
}

std::vector<std::string> SysCommandBase::GetArgs() {
   const Synchronized lock(this);
   return _args;
}

void SysCommandBase::SetEnv(const std::vector<std::string>& env) {
   const Synchronized lock(this);
   _env = env;
}

std::vector<std::string> SysCommandBase::GetEnv() {
   const Synchronized lock(this);
   return _env;
}

void SysCommandBase::SetWorkingDir(const std::string& workingDir) {
   const Synchronized lock(this);
   _workingDir = workingDir;
}

std::string SysCommandBase::GetWorkingDir() {
   const Synchronized lock(this);
   return _workingDir;
}

std::string SysCommandBase::GetLastErrorText() {
   const Synchronized lock(this);
   return _lastError;
}

bool SysCommandBase::Refuse(const std::string& reason) {
   const Synchronized lock(this);
   _lastError = reason;
   return false;
}

Platform::Mutex& SysCommandBase::GetOutputLock(int32_t stream) {
   const Synchronized lock(this);
   if (_mergeStderr || stream == 1) {
      return _stdoutLock;
   }
   if (stream != 2) {
      throw InvalidArgumentException();
   }
   return _stderrLock;
}

bool& SysCommandBase::GetEof(int32_t stream) {
   if (stream < 1 || stream > 3) {
      throw InvalidArgumentException();
   }
   return _eof[stream == 2 && !_mergeStderr];
}

bool SysCommandBase::IsEof(int32_t stream) {
   const Synchronized lock(this);
   return GetEof(stream);
}

void SysCommandBase::SetEof(int32_t stream) {
   const Synchronized lock(this);
   GetEof(stream) = true;
}

bool SysCommandBase::Write(const std::string& text) {
   {
      const Synchronized lock(this);
      if (_procState != SC_RUNNING) {
         _lastError = "Write() can't be called unless Invoke() returned true";
         return false;
      }
   }
   const WaitScope wait;  // another thread may be at it for long
   const Platform::MutexLock lock(_stdinLock);
   return WriteStdin(text);
}

std::string SysCommandBase::Read(int32_t stream, int32_t size, bool readAll) {
   constexpr size_t kPieceSize = 64 * 1024;  // what a pipe holds
   std::string text;
   if (stream < 1 || stream > 3) {
      Refuse("invalid argument stream");
      return text;
   }
   if (size < 1) {
      Refuse("invalid argument bufsize");
      return text;
   }
   const WaitScope wait;
   const Platform::MutexLock lock(GetOutputLock(stream));
   const auto wanted = static_cast<size_t>(size);
   bool goesOn = true;
   while (goesOn && text.size() < wanted && !IsEof(stream)) {
      const size_t before = text.size();
      const size_t piece = std::min(wanted - before, kPieceSize);
      int32_t read = 0;
      text.resize(before + piece);
      goesOn = ReadSome(stream, &text[before], static_cast<int32_t>(piece), read) && readAll;
      text.resize(before + read);
   }
   return text;
}

std::string SysCommandBase::ReadLine(int32_t stream) {
   std::string line;
   if (stream < 1 || stream > 3) {
      Refuse("Invalid argument");
      return line;
   }
   const WaitScope wait;
   const Platform::MutexLock lock(GetOutputLock(stream));
   char piece[4096];
   int32_t read = 0;
   while (!line.ends_with('\n') && !IsEof(stream) && ReadSome(stream, piece, sizeof piece, read)) {
      const std::string_view text(piece, read);
      const size_t length = std::min(text.find('\n'), text.size() - 1) + 1;
      std::ranges::remove_copy(text.substr(0, length), std::back_inserter(line), '\0');
      Unread(stream, text.substr(length));
   }
   return line;
}

void SysCommandBase::CloseStream(int32_t stream) {
   if (stream < 0 || stream > 3) {
      Refuse("invalid argument stream");
      throw InvalidArgumentException();
   }
   CloseStreamImpl(stream);
}

bool SysCommandBase::GetExitCode(int32_t& exitCode) {
   const Synchronized lock(this);
   if (_procState != SC_IDLE) {
      _lastError = "Child process currently executing, call WaitForExit() instead";
      return false;
   }
   if (_invokeCalled == SC_INVK_NONE) {
      _lastError = "Call Invoke() first";
      return false;
   }
   exitCode = _exitCode;
   return true;
}

bool SysCommandBase::Kill() {
   const Synchronized lock(this);
   if (_procState != SC_RUNNING) {
      _lastError = "Kill() can't be called unless Invoke returned true";
      return false;
   }
   return KillTree();
}

std::string SysCommandBase::ToString() const {
   static constexpr const char* kInvokeNames[] = {"SC_INVK_NONE", "SC_INVK_CALLED",
                                                  "SC_INVK_ASYNC"};
   const Synchronized lock(this);
   // What the three counters in the middle counted, nothing does any more.
   return ASPrint(
         "OBJ: %1 @0x%2 { _eof[0](%3), _eof[1](%4), _invokeCalled(%5), _timesRun(%6), _ioxs(0), "
         "_cantSignal(0), _bytesRX(0), _bytesTX(0), _procState(%7), _lastError(%8) }",
         GetTypeName(typeid(this)), PrintFormatter(reinterpret_cast<uintptr_t>(this), "%lx"),
         _eof[0], _eof[1], kInvokeNames[_invokeCalled], int32_t{_timesRun},
         _procState == SC_IDLE      ? "SC_IDLE"
         : _procState == SC_RUNNING ? "SC_RUNNING"
                                    : "0",
         _lastError);
}

}  // namespace Tarvex::System
