#include "tarvex/core/system_factory.h"

#include <cstdlib>
#include <memory>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/lib/file/temp.h"
#include "tarvex/logging/file_roller_impl.h"
#include "tarvex/logging/rollover_log_writer_impl.h"
#include "tarvex/pool/thread_pool_fair.h"
#include "tarvex/process/sys_command_win32.h"
#include "tarvex/stream/descriptor_stream.h"
#include "tarvex/stream/named_pipe_stream.h"
#include "tarvex/stream/tcp_client_socket.h"
#include "tarvex/stream/tcp_server_socket.h"
#include "tarvex/system/backtrace_impl.h"
#include "tarvex/system/condition.h"
#include "tarvex/system/file_handle_impl.h"
#include "tarvex/system/file_impl.h"
#include "tarvex/system/file_stream.h"
#include "tarvex/system/impersonator_impl.h"
#include "tarvex/system/rw_lock.h"
#include "tarvex/system/shared_library_win32.h"
#include "tarvex/system/thread_control.h"

// The one file that names every implementation.
namespace Tarvex::System {

namespace {

// A handle is the number of a descriptor.
int32_t ToDescriptor(void* handle) {
   return static_cast<int32_t>(reinterpret_cast<intptr_t>(handle));
}

}  // namespace

constinit std::atomic<SystemFactory*> SystemFactory::sInstance{nullptr};
constinit std::atomic<SystemFactory*> SystemFactory::sDefaultInstance{nullptr};

void SetSystemFactory(SystemFactory* factory) {
   SystemFactory::sInstance = factory;
}

SystemFactory* GetSystemFactorySafe() {
   SystemFactory* installed = SystemFactory::sInstance.load(std::memory_order_acquire);
   if (installed) [[likely]] {
      return installed;
   }
   // Never destroyed: threads may still ask for objects while the process ends.
   static SystemFactory* const standard = new SystemFactory;
   SystemFactory::sDefaultInstance = standard;
   SystemFactory::sInstance.compare_exchange_strong(installed, standard);
   return SystemFactory::sInstance;
}

void SystemFactory::CreateTCPClientSocket(WorkQueue* queue, Ref<TCPClientSocket>& out) {
   out = new TCPClientSocketAsio(queue);
}

void SystemFactory::CreateTCPClientSocket(Ref<TCPClientSocket>& out) {
   out = new TCPClientSocketAsio;
}

void SystemFactory::CreateTCPServerSocket(Ref<TCPServerSocket>& out) {
   out = new TCPServerSocketAsio;
}

void SystemFactory::CreateSimpleMutex(Ref<LockableObject>& out) {
   out = new MutexImpl;
}

void SystemFactory::CreateRWLock(RWLockableObject::LockMode mode, Ref<RWLockableObject>& out) {
   switch (mode) {
      case RWLockableObject::LOCKMODE_UNFAIR_TLS:
         out = new RWLockObjImpl<RWLockWithTls<UnfairRWLockImpl>>;
         break;
      case RWLockableObject::LOCKMODE_FAIR_TLS:
      case RWLockableObject::LOCKMODE_DEFAULT:
         out = new RWLockObjImpl<RWLockWithTls<FairRWLockImpl>>;
         break;
      default:
         out = new RWLockObjImpl<FairRWLockImpl>;
   }
}

void SystemFactory::CreateCondition(Ref<Condition>& out) {
   out = new ConditionWin32;
}

void SystemFactory::CreateThreadPool(Service::Config::View* view, Ref<ThreadPool>& out) {
   Ref<ThreadControl> control;
   CreateThreadControl(control);
   const Ref<ThreadPoolFair> pool(new ThreadPoolFair(view, control.Get()));
   pool->Start();
   out = pool;
}

void SystemFactory::CreateConsoleWriter(Ref<Writer>& out) {
   out = new ConsoleWriterWin32;
}

void SystemFactory::CreateErrorWriter(Ref<Writer>& out) {
   out = new ErrorWriterWin32;
}

void SystemFactory::CreateConsoleReader(Ref<Reader>& out) {
   out = new ConsoleReaderWin32;
}

void SystemFactory::CreateFileWriter(const std::string& path, const std::string& mode, bool append,
                                     Ref<Writer>& out) {
   out = new FileWriterWin32(path, mode, append);
}

void SystemFactory::CreateFileWriter(const std::string& path, bool append, Ref<Writer>& out) {
   CreateFileWriter(path, "", append, out);
}

void SystemFactory::CreateFileReader(const std::string& path, Ref<Reader>& out) {
   out = new FileReaderWin32(path);
}

void SystemFactory::CreateFileRoller(const std::string& directory, const std::string& name,
                                     const std::string& separator, const std::string& extension,
                                     const std::string& fileMode, int32_t maxFileNum,
                                     int32_t compressionLevel, uint32_t flags,
                                     Ref<FileRoller>& out) {
   out = new FileRollerImpl(directory, name, separator, extension, fileMode, maxFileNum,
                            compressionLevel, flags);
}

void SystemFactory::CreateRolloverLogWriter(const std::string& directory, const std::string& name,
                                            int64_t maxFileSize, int32_t maxFileNum,
                                            const std::string& fileMode, bool compress,
                                            int32_t compressionLevel, Ref<Writer>& out) {
   if (maxFileSize <= 0) {
      throw InvalidArgumentException("Log file size must be greater than 0");
   }
   if (maxFileNum < 2 && maxFileNum != -1) {
      throw InvalidArgumentException(
            ASPrint("At least two log files required. %1 specified", maxFileNum));
   }
   uint32_t flags = FileRollerImpl::kKeepPlainName;
   if (compress) {
      flags |= FileRollerImpl::kCompress;
   }
   Ref<FileRoller> roller;
   CreateFileRoller(directory, name, "-", ".log", fileMode, maxFileNum, compressionLevel, flags,
                    roller);
   out = new RolloverLogWriterImpl(maxFileSize, roller.Get());
}

void SystemFactory::CreateBacktrace(Ref<Backtrace>& out) {
   out = new BacktraceImpl(true);
}

void SystemFactory::CreateQuickBacktrace(Ref<Backtrace>& out) {
   out = new BacktraceImpl(false);
}

void SystemFactory::CreateSysCommand(const SysCommandSpec& spec, Ref<SysCommand>& out) {
   Ref<SysCommand> command;
   CreateSysCommand(command);
   command->SetCommand(spec.command);
   command->SetArgs(spec.args);
   command->SetEnv(spec.env);
   command->SetWorkingDir(spec.workingDir);
   out = command;
}

void SystemFactory::CreateSysCommand(Ref<SysCommand>& out) {
   out = new SysCommandWin32;
}

void SystemFactory::GetFile(const std::string& path, Ref<File>& out) {
   out = new FileImpl(path);
}

void SystemFactory::GetTempDir(Ref<File>& out) {
   const std::unique_ptr<char, decltype(&std::free)> path(File_GetSafeTmpDir(false), &std::free);
   if (!path) {
      throw FileIOException("", "No temp directory is accessible");
   }
   out = new FileImpl(path.get());
}

void SystemFactory::GetFileHandle(const std::string& path, Ref<FileHandle>& out) {
   out = new FileHandleImpl(path);
}

void SystemFactory::GetSharedLibrary(const std::string& path, Ref<SharedLibrary>& out) {
   out = new SharedLibraryWin32(path);
}

// Every server may learn who its client is, so that there is nothing to allow.

void SystemFactory::CreateNamedPipeClientStream(const std::string& name, bool,
                                                Ref<NamedPipeClientStream>& out) {
   out = new NamedPipeClientStreamAsio(name);
}

void SystemFactory::CreateNamedPipeClientStream(const std::string& name, bool, WorkQueue* queue,
                                                Ref<NamedPipeClientStream>& out) {
   out = new NamedPipeClientStreamAsio(name, queue);
}

void SystemFactory::CreateNamedPipeServer(const std::string& name, int32_t accessFlags,
                                          Ref<NamedPipeServer>& out) {
   out = new NamedPipeServerAsio(name, accessFlags);
}

void SystemFactory::CreateImpersonator(Ref<Impersonator>& out) {
   out = new ImpersonatorWin32;
}

void SystemFactory::CreateDescriptorStream(void* handle, WorkQueue* queue,
                                           WorkQueue* completionQueue, Ref<DescriptorStream>& out) {
   out = new DescriptorStreamAsio(ToDescriptor(handle), queue, completionQueue);
}

void SystemFactory::CreateDescriptorStream(void* handle, WorkQueue* queue,
                                           Ref<DescriptorStream>& out) {
   out = new DescriptorStreamAsio(ToDescriptor(handle), queue);
}

void SystemFactory::CreateDescriptorStream(void* handle, Ref<DescriptorStream>& out) {
   out = new DescriptorStreamAsio(ToDescriptor(handle));
}

void SystemFactory::CreateThreadControl(Ref<ThreadControl>& out) {
   out = new ThreadControlWin32;
}

}  // namespace Tarvex::System
