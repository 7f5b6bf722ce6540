#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "tarvex/core/backtrace.h"
#include "tarvex/core/config.h"
#include "tarvex/core/file_roller.h"
#include "tarvex/core/lockable.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/core/stream.h"
#include "tarvex/core/thread_pool.h"

namespace Tarvex::System {

class File;
class FileHandle;
class Impersonator;
class SharedLibrary;
class SysCommand;
struct SysCommandSpec;
class ThreadControl;

// The one place through which the library obtains platform objects. A host that wants others
// derives from it, overrides the operations it cares about and installs an instance, which must
// live until the process ends. Holds no data; any thread may call it. When an operation throws,
// `out` is unchanged.
class TARVEX_API SystemFactory {
public:
   SystemFactory(const SystemFactory&) = default;

   // Without a queue, only threads of the pool can make sockets: WrongThreadException on others,
   // unless they have called ThreadPool::EnlistThread.
   virtual void CreateTCPClientSocket(WorkQueue* queue, Ref<TCPClientSocket>& out);
   virtual void CreateTCPClientSocket(Ref<TCPClientSocket>& out);
   virtual void CreateTCPServerSocket(Ref<TCPServerSocket>& out);
   virtual void CreateSimpleMutex(Ref<LockableObject>& out);
   virtual void CreateRWLock(RWLockableObject::LockMode mode, Ref<RWLockableObject>& out);
   virtual void CreateCondition(Ref<Condition>& out);
   // A started pool, configured by the view (which may be null). A pool keeps three descriptors
   // until the process ends, also when it has stopped: make few.
   virtual void CreateThreadPool(Service::Config::View* view, Ref<ThreadPool>& out);
   virtual void CreateConsoleWriter(Ref<Writer>& out);
   virtual void CreateErrorWriter(Ref<Writer>& out);
   virtual void CreateConsoleReader(Ref<Reader>& out);
   // `mode` is octal text for the permissions of a new file; empty for the usual ones.
   virtual void CreateFileWriter(const std::string& path, const std::string& mode, bool append,
                                 Ref<Writer>& out);
   virtual void CreateFileWriter(const std::string& path, bool append, Ref<Writer>& out);
   virtual void CreateFileReader(const std::string& path, Ref<Reader>& out);
   virtual void CreateFileRoller(const std::string& directory, const std::string& name,
                                 const std::string& separator, const std::string& extension,
                                 const std::string& fileMode, int32_t maxFileNum,
                                 int32_t compressionLevel, uint32_t flags, Ref<FileRoller>& out);
   virtual void CreateRolloverLogWriter(const std::string& directory, const std::string& name,
                                        int64_t maxFileSize, int32_t maxFileNum,
                                        const std::string& fileMode, bool compress,
                                        int32_t compressionLevel, Ref<Writer>& out);
   virtual void CreateBacktrace(Ref<Backtrace>& out);
   virtual void CreateQuickBacktrace(Ref<Backtrace>& out);
   virtual void CreateSysCommand(const SysCommandSpec& spec, Ref<SysCommand>& out);
   virtual void CreateSysCommand(Ref<SysCommand>& out);
   virtual void GetFile(const std::string& path, Ref<File>& out);
   virtual void GetTempDir(Ref<File>& out);
   virtual void GetFileHandle(const std::string& path, Ref<FileHandle>& out);
   virtual void GetSharedLibrary(const std::string& path, Ref<SharedLibrary>& out);
   // A user's pipes are found by that user's processes, root's by all. A name that begins with "/"
   // is the path of a socket, which anybody finds: so root reaches the pipe NAME of a user as
   // "/tmp/ostrel-pipes-UID/NAME".
   virtual void CreateNamedPipeClientStream(const std::string& name, bool allowImpersonation,
                                            Ref<NamedPipeClientStream>& out);
   virtual void CreateNamedPipeClientStream(const std::string& name, bool allowImpersonation,
                                            WorkQueue* queue, Ref<NamedPipeClientStream>& out);
   // Who may connect beside this user and root: with 2 or 4 in the flags the other users of this
   // machine, with 8 those whom it cannot tell, from a container say.
   virtual void CreateNamedPipeServer(const std::string& name, int32_t accessFlags,
                                      Ref<NamedPipeServer>& out);
   virtual void CreateImpersonator(Ref<Impersonator>& out);
   // The handle is the number of a descriptor, which the stream then owns.
   virtual void CreateDescriptorStream(void* handle, WorkQueue* queue, WorkQueue* completionQueue,
                                       Ref<DescriptorStream>& out);
   virtual void CreateDescriptorStream(void* handle, WorkQueue* queue, Ref<DescriptorStream>& out);
   virtual void CreateDescriptorStream(void* handle, Ref<DescriptorStream>& out);

   // Shorter forms; each calls the operation above with the usual values.
   void CreateRWLock(Ref<RWLockableObject>& out) {
      CreateRWLock(RWLockableObject::LOCKMODE_DEFAULT, out);
   }
   void CreateFileRoller(const std::string& directory, const std::string& name,
                         const std::string& separator, const std::string& extension,
                         const std::string& fileMode, int32_t maxFileNum, uint32_t flags,
                         Ref<FileRoller>& out) {
      CreateFileRoller(directory, name, separator, extension, fileMode, maxFileNum, -1, flags, out);
   }
   void CreateFileRoller(const std::string& directory, const std::string& name,
                         const std::string& separator, const std::string& extension,
                         int32_t maxFileNum, uint32_t flags, Ref<FileRoller>& out) {
      CreateFileRoller(directory, name, separator, extension, "", maxFileNum, -1, flags, out);
   }
   void CreateRolloverLogWriter(const std::string& directory, const std::string& name,
                                int64_t maxFileSize, int32_t maxFileNum,
                                const std::string& fileMode, bool compress, Ref<Writer>& out) {
      CreateRolloverLogWriter(directory, name, maxFileSize, maxFileNum, fileMode, compress, -1,
                              out);
   }
   void CreateRolloverLogWriter(const std::string& directory, const std::string& name,
                                int64_t maxFileSize, int32_t maxFileNum, bool compress,
                                Ref<Writer>& out) {
      CreateRolloverLogWriter(directory, name, maxFileSize, maxFileNum, "", compress, -1, out);
   }

protected:
   SystemFactory() = default;
   virtual ~SystemFactory() = default;

private:
   friend TARVEX_API void SetSystemFactory(SystemFactory* factory);
   friend TARVEX_API SystemFactory* GetSystemFactorySafe();

   void CreateThreadControl(Ref<ThreadControl>& out);

   static std::atomic<SystemFactory*> sInstance;
   static std::atomic<SystemFactory*> sDefaultInstance;
};

// Installs a host's factory for every later request. Takes no ownership.
TARVEX_API void SetSystemFactory(SystemFactory* factory);
// The installed factory; the default one when the host has installed none. Never null.
TARVEX_API SystemFactory* GetSystemFactorySafe();

}  // namespace Tarvex::System
