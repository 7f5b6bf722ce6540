#pragma once

#include <memory>

#include "tarvex/core/logger.h"
#include "tarvex/core/thread_pool.h"
#include "tarvex/platform/child_process.h"
#include "tarvex/process/sys_command_base.h"
#include "tarvex/stream/descriptor_stream.h"

namespace Tarvex::System {

// The factory's child process: one in a session of its own, whose standard streams are pipes to
// asynchronous streams.
class SysCommandWin32 : public SysCommandBase {
public:
   SysCommandWin32();

   bool Invoke(bool mergeStderr) override;
   bool WaitForExit(int64_t timeout) override;
   bool AsyncInvoke(bool mergeStderr, int64_t timeout, const CompletionCallback& callback) override;
   bool HasExited() override;
   void GetOutputStream(int32_t stream, Ref<Stream>& out) override;
   void GetInputStream(Ref<Stream>& out) override;

protected:
   ~SysCommandWin32() override;

   bool ReadSome(int32_t stream, char* buffer, int32_t length, int32_t& read) override;
   void Unread(int32_t stream, std::string_view data) override;
   bool WriteStdin(const std::string& text) override;
   void CloseStreamImpl(int32_t stream) override;
   bool KillTree() override TARVEX_REQUIRES(this);
   uint32_t GetMaxCommandLength(const std::string& command) const override;

private:
   class Completion;
   using Child = std::shared_ptr<const Platform::ChildProcess>;
   // Our end of a pipe. It becomes a stream when it is first needed, which most never are.
   struct PipeEnd {
      Platform::FileDescriptor descriptor;
      Ref<DescriptorStreamAsio> stream;
   };
   struct Pipes {
      PipeEnd input;
      PipeEnd output;
      PipeEnd error;  // unused when merged
      bool areMerged = false;
      Ref<WorkQueue> queue;      // of whoever started the child; null before
      std::string startFailure;  // of the last start
   };

   void Start(bool mergeStderr) TARVEX_REQUIRES(this);
   void CreateChild(const std::string& program, bool mergeStderr) TARVEX_REQUIRES(this);
   void WatchChild(int64_t timeout, const CompletionCallback& callback) TARVEX_REQUIRES(this);
   void NoteStartFailure(const Exception& failure, const char* message) TARVEX_REQUIRES(this);
   // What is known of a child that has ended. Null on success.
   std::unique_ptr<Exception> NoteExit(const Platform::ChildProcess& child,
                                       const char* queryFailure, const char* unexpectedCode)
         TARVEX_REQUIRES(this);
   void OnProcessExit(const Child& child, const CompletionCallback& callback);
   void OnAsyncTimeout(const CompletionCallback& callback);
   void Cleanup() TARVEX_REQUIRES(this);
   // Keeps the text as the last error, logs it, and returns false.
   bool FailAndLog(const std::string& text) TARVEX_REQUIRES(this);
   // Null when there is none.
   Ref<DescriptorStreamAsio> GetStreamObject(int32_t stream);
   // Why there is no stream, if it is more than that nothing was started.
   std::string GetStartFailure();
   void HandOutStream(int32_t stream, Ref<Stream>& out);
   // Calls the function with the stream; false, with the reason as the last error, when it throws.
   template <typename Function>
   bool UseStream(int32_t stream, const char* missing, const Function& function);

   const Ref<Service::Logger> _logger;
   Child _child TARVEX_GUARDED_BY(this);  // of the last start
   bool _killIssued TARVEX_GUARDED_BY(this) = false;
   Ref<ScheduledItem> _timeoutTimer TARVEX_GUARDED_BY(this);
   Platform::Mutex _streamMutex;
   Pipes _pipes TARVEX_GUARDED_BY(_streamMutex);
};

}  // namespace Tarvex::System
