#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/functor.h"
#include "tarvex/core/stream.h"

namespace Tarvex::System {

struct SysCommandSpec {
   std::string command;            // the program's path; PATH is not searched
   std::vector<std::string> args;  // without the program
   std::vector<std::string> env;   // "NAME=value"; empty: this process's own
   std::string workingDir;
};

// A child process: a program, how to start it, and what becomes of it. It can be started again when
// it has ended. No shell reads the arguments. Its standard streams lead to this object: 0 is its
// input, 1 its output, 2 its errors; 3 is both outputs, where a start has merged them.
//
// All that a program has started ends with it, except daemons: what has left its session and
// outlived its own parent. Most operations report a failure by their result and keep the reason for
// GetLastErrorText. Any thread may call. A host that ignores SIGCHLD, or collects children that it
// has not started, takes the exit codes away: waiting for the end fails then.
class TARVEX_API SysCommand : public virtual Object {
public:
   // The exception is null when the program has ended.
   using CompletionCallback = Functor<void, SysCommand*, Exception*>;

   virtual void SetCommand(const std::string& command) = 0;
   // The program and its arguments in one line, as ParseRawCommand splits it.
   virtual void SetRawCommand(const std::string& line) = 0;
   virtual std::string GetCommand() = 0;
   virtual void SetArgs(const std::vector<std::string>& args) = 0;
   virtual std::vector<std::string> GetArgs() = 0;
   virtual void SetEnv(const std::vector<std::string>& env) = 0;
   virtual std::vector<std::string> GetEnv() = 0;
   virtual void SetWorkingDir(const std::string& workingDir) = 0;
   virtual std::string GetWorkingDir() = 0;

   // Starts the program and returns. Somebody has to read its output, or it stops when the pipe is
   // full. Close stream 0 if you have no input for it: it may wait for that, or for its end. When
   // the system refuses the start, for a missing working directory say, this object cannot be used
   // any more.
   virtual bool Invoke(bool mergeStderr) = 0;
   // Microseconds, -1 for no limit. False when the time has passed; the program goes on.
   virtual bool WaitForExit(int64_t timeout) = 0;
   // As Invoke, and calls back exactly once, as a work item: when the program has ended, when it
   // could not be started, or when the time (as above) has passed; it goes on then. The callback
   // may be empty.
   virtual bool AsyncInvoke(bool mergeStderr, int64_t timeout,
                            const CompletionCallback& callback) = 0;

   // Writes all of it to the program's input, however long the program takes to read it. Somebody
   // has to read the output meanwhile, or both may wait for ever.
   virtual bool Write(const std::string& text) = 0;
   // What there is, at most so much, or all that comes up to that size. Waits while there is
   // nothing; empty at the end, which comes when all who have inherited the output, daemons too,
   // have closed it.
   virtual std::string Read(int32_t stream, int32_t size, bool readAll) = 0;
   // With its line feed. NUL bytes are left out.
   virtual std::string ReadLine(int32_t stream) = 0;
   virtual void CloseStream(int32_t stream) = 0;
   // Whether a read has come to the end.
   virtual bool IsEof(int32_t stream) = 0;

   virtual bool HasExited() = 0;
   // Once the end was observed, by WaitForExit or the callback. 1 after a kill; 128 and the
   // signal's number when another signal has ended the program.
   virtual bool GetExitCode(int32_t& exitCode) = 0;
   // Ends the program and all that it has started.
   virtual bool Kill() = 0;
   virtual std::string GetLastErrorText() = 0;

   // The streams themselves, for asynchronous use. They are new with every start. When nothing was
   // started they throw InvalidStateException, with the reason if a start has failed.
   virtual void GetOutputStream(int32_t stream, Ref<Stream>& out) = 0;
   virtual void GetInputStream(Ref<Stream>& out) = 0;
};

// Splits a command line as StringUtil::ParseShellCommand does. One without words leaves the spec as
// it was.
TARVEX_API void ParseRawCommand(const std::string& line, SysCommandSpec& spec);

}  // namespace Tarvex::System

namespace Tarvex::StringUtil {

// Splits at spaces and tabs. Double quotes hold a word together, also an empty one; those between
// the first and the last of a word stay in it. Outside quotes "^" is dropped, and "^^" is "^".
TARVEX_API void ParseShellCommand(const std::string& text, std::vector<std::string>& words);

}  // namespace Tarvex::StringUtil
