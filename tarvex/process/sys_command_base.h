#pragma once

#include "tarvex/core/lockable_impl.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/process/sys_command.h"

namespace Tarvex::System {

// What a command is without a process: its settings, its state, and the blocking operations on the
// streams. The object's lock guards the state and is never held while a stream is used; each stream
// has a lock of its own for that.
class SysCommandBase : public LockableObjectImpl, public virtual SysCommand {
public:
   void SetCommand(const std::string& command) override;
   void SetRawCommand(const std::string& line) override;
   std::string GetCommand() override;
   void SetArgs(const std::vector<std::string>& args) override;
   std::vector<std::string> GetArgs() override;
   void SetEnv(const std::vector<std::string>& env) override;
   std::vector<std::string> GetEnv() override;
   void SetWorkingDir(const std::string& workingDir) override;
   std::string GetWorkingDir() override;

   bool Write(const std::string& text) override;
   std::string Read(int32_t stream, int32_t size, bool readAll) override;
   std::string ReadLine(int32_t stream) override;
   void CloseStream(int32_t stream) override;
   bool IsEof(int32_t stream) override;

   bool GetExitCode(int32_t& exitCode) override;
   bool Kill() override;
   std::string GetLastErrorText() override;
   std::string ToString() const override;

protected:
   enum InvokeState : int32_t { SC_INVK_NONE = 0, SC_INVK_CALLED = 1, SC_INVK_ASYNC = 2 };
   // Unusable after the system has failed to start a program, or to tell how it ended.
   enum ProcState : int32_t { SC_UNUSABLE = 0, SC_IDLE = 1, SC_RUNNING = 2 };

   // One blocking read; 0 bytes are the end. False, with the reason as the last error, on failure.
   virtual bool ReadSome(int32_t stream, char* buffer, int32_t length, int32_t& read) = 0;
   // Gives back what was read beyond one's own, for whoever reads next.
   virtual void Unread(int32_t stream, std::string_view data) = 0;
   virtual bool WriteStdin(const std::string& text) = 0;
   virtual void CloseStreamImpl(int32_t stream) = 0;
   virtual bool KillTree() TARVEX_REQUIRES(this) = 0;
   // A path must be shorter than this.
   virtual uint32_t GetMaxCommandLength(const std::string& command) const = 0;

   void SetEof(int32_t stream);
   // Keeps the reason of a failure and returns false.
   bool Refuse(const std::string& reason) TARVEX_EXCLUDES(this);

   std::string _command TARVEX_GUARDED_BY(this);
   std::vector<std::string> _env TARVEX_GUARDED_BY(this);
   std::vector<std::string> _args TARVEX_GUARDED_BY(this);
   std::string _workingDir TARVEX_GUARDED_BY(this) = ".";
   bool _mergeStderr TARVEX_GUARDED_BY(this) = false;
   int32_t _exitCode TARVEX_GUARDED_BY(this) = 1;
   std::string _lastError TARVEX_GUARDED_BY(this) = "n/a";
   InvokeState _invokeCalled TARVEX_GUARDED_BY(this) = SC_INVK_NONE;
   bool _eof[2] TARVEX_GUARDED_BY(this) = {false, false};  // output, errors
   uint16_t _timesRun TARVEX_GUARDED_BY(this) = 0;
   ProcState _procState TARVEX_GUARDED_BY(this) = SC_IDLE;

private:
   // InvalidArgumentException for a stream that does not exist.
   Platform::Mutex& GetOutputLock(int32_t stream);
   bool& GetEof(int32_t stream) TARVEX_REQUIRES(this);

   Platform::Mutex _stdinLock;
   Platform::Mutex _stdoutLock;
   Platform::Mutex _stderrLock;
};

}  // namespace Tarvex::System
