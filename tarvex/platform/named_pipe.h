#pragma once

#include <cstdint>
#include <string>

#include "tarvex/platform/file.h"

// Named pipes: stream sockets by which processes of this machine find each other. Root's are in a
// folder for all, those of another user in one that only this user can enter; a client looks in its
// own first. "\\.\pipe\" before a name makes no difference. A name that begins with "/" is the
// socket's own path.
namespace Tarvex::Platform {

// Connects without waiting: kErrorPipeBusy while the server has too many callers. Error 2 when
// there is no server.
FileDescriptor ConnectToPipe(const std::string& name);

// The place of a server's pipe in the file system. It goes with the object.
class PipeFile {
public:
   PipeFile() = default;
   explicit PipeFile(std::string path);
   PipeFile(PipeFile&& other) noexcept { *this = std::move(other); }
   PipeFile& operator=(PipeFile&& other) noexcept;
   ~PipeFile();

private:
   std::string _path;
   FileStatus _status{};  // tells it from another that somebody has put there
};

// Begins to listen, with room for so many callers. kErrorPipeBusy when the name has a server; the
// file of one that is dead is replaced.
bool ListenOnPipe(const std::string& name, bool forEveryone, int32_t callers,
                  FileDescriptor& listener, PipeFile& file);

}  // namespace Tarvex::Platform
