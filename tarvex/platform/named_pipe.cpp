#include "tarvex/platform/named_pipe.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "tarvex/platform/error.h"
#include "tarvex/platform/local_socket.h"
#include "tarvex/platform/path.h"
#include "tarvex/platform/thread.h"

namespace Tarvex::Platform {

namespace {

constexpr char kCommonFolder[] = "/run/ostrel";
constexpr std::string_view kDevicePrefix = "\\\\.\\pipe\\";

// Not where the environment wants temporary files: both sides must find the same place.
std::string GetOwnFolder() {
   const uid_t user = geteuid();
   return user == 0 ? kCommonFolder : "/tmp/ostrel-pipes-" + std::to_string(user);
}

// Anybody could have made a folder of that name, to be taken for the user's server.
bool IsOwnFolder(const std::string& path) {
   FileStatus status;
   if (!GetFileStatus(path, status, false)) {
      return false;
   }
   const uint32_t others = geteuid() == 0 ? 0022 : 0077;
   return (status.type == FileType::kDirectory && status.owner == geteuid() &&
           (status.mode & others) == 0) ||
          Fail(kErrorAccessDenied);
}

bool MakeOwnFolder(const std::string& path) {
   // Others may use root's pipes, but not see which there are.
   const mode_t mode = geteuid() == 0 ? 0711 : 0700;
   if (mkdir(path.c_str(), mode) == 0) {
      return chmod(path.c_str(), mode) == 0 || FailFromErrno();
   }
   return errno == EEXIST ? IsOwnFolder(path) : FailFromErrno();
}

// The same for all programs of all versions.
std::string Hash(std::string_view text) {
   uint64_t hash = 0xcbf29ce484222325;
   for (const unsigned char byte : text) {
      hash = (hash ^ byte) * 0x100000001b3;
   }
   char digits[24];
   snprintf(digits, sizeof digits, "~%016llx", static_cast<unsigned long long>(hash));
   return digits;
}

std::string_view WithoutPrefix(std::string_view name) {
   const bool hasPrefix = name.size() >= kDevicePrefix.size() &&
                          strncasecmp(name.data(), kDevicePrefix.data(), kDevicePrefix.size()) == 0;
   return hasPrefix ? name.substr(kDevicePrefix.size()) : name;
}

std::string GetPath(const std::string& folder, std::string_view name) {
   const bool isFileName = !name.empty() && name != "." && name != ".." &&
                           name.find_first_of(std::string_view("/\0", 2)) == name.npos;
   const bool fits = folder.size() + 1 + name.size() < sizeof(sockaddr_un::sun_path);
   return folder + "/" + (isFileName && fits ? std::string(name) : Hash(name));
}

// Keeps two servers from finding the same dead file, each replacing the other's. Somebody else may
// hold the folder for reasons of their own, so nobody waits long.
FileDescriptor LockFolder(const std::string& path) {
   constexpr int kAttempts = 200;
   FileDescriptor folder(open(std::string(ParentPath(path)).c_str(), O_RDONLY | O_CLOEXEC));
   for (int i = 0; folder && i < kAttempts && !LockOpenFile(folder.Get(), true); ++i) {
      Sleep(std::chrono::milliseconds(5));
   }
   return folder;
}

// Whether the path is free now. The connection that it asks for is of a kind that the server does
// not have, so that a server which lives is not bothered.
bool RemoveDeadPipe(const std::string& path, const sockaddr_un& address) {
   const FileDescriptor probe(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0));
   if (!probe) {
      return FailFromErrno();
   }
   if (connect(probe.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 ||
       (errno != ECONNREFUSED && errno != ENOENT)) {
      return Fail(kErrorPipeBusy);
   }
   FileStatus status;
   if (errno == ENOENT || !GetFileStatus(path, status, false)) {
      return true;
   }
   // Other files refuse connections, too.
   return status.type == FileType::kSocket ? RemoveFile(path) : Fail(kErrorFileExists);
}

}  // namespace

FileDescriptor ConnectToPipe(const std::string& name) {
   const auto connect = [](const std::string& path) {
      return ConnectLocalSocket(path, std::chrono::milliseconds(0), LocalSocketKind::kStream);
   };
   std::string path;
   if (name.starts_with('/')) {
      return ToNativePath(name, path) ? connect(path) : FileDescriptor();
   }
   const std::string_view plain = WithoutPrefix(name);
   const std::string own = GetOwnFolder();
   if (own != kCommonFolder && IsOwnFolder(own)) {
      FileDescriptor socket = connect(GetPath(own, plain));
      if (socket || GetLastError() != kErrorFileNotFound) {
         return socket;
      }
   }
   return connect(GetPath(kCommonFolder, plain));
}

PipeFile::PipeFile(std::string path) : _path(std::move(path)) {
   GetFileStatus(_path, _status, false);
}

PipeFile& PipeFile::operator=(PipeFile&& other) noexcept {
   std::swap(_path, other._path);
   std::swap(_status, other._status);
   return *this;
}

PipeFile::~PipeFile() {
   FileStatus status;
   if (!_path.empty() && GetFileStatus(_path, status, false) && status.inode == _status.inode &&
       status.device == _status.device) {
      RemoveFile(_path);
   }
}

bool ListenOnPipe(const std::string& name, bool forEveryone, int32_t callers,
                  FileDescriptor& listener, PipeFile& file) {
   std::string path;
   if (name.starts_with('/')) {
      if (!ToNativePath(name, path)) {
         return false;
      }
   } else {
      const std::string folder = GetOwnFolder();
      if (!MakeOwnFolder(folder)) {
         return false;
      }
      path = GetPath(folder, WithoutPrefix(name));
   }
   sockaddr_un address{};
   address.sun_family = AF_UNIX;
   if (path.size() >= sizeof address.sun_path) {
      return Fail(kErrorFilenameTooLong);
   }
   memcpy(address.sun_path, path.data(), path.size());
   const FileDescriptor lock = LockFolder(path);
   if (!RemoveDeadPipe(path, address)) {
      return false;
   }
   FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
   if (!socket ||
       bind(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
      return errno == EADDRINUSE ? Fail(kErrorPipeBusy) : FailFromErrno();
   }
   PipeFile made(path);
   // Nobody can connect before it listens.
   if (chmod(path.c_str(), forEveryone ? 0666 : 0600) != 0 || listen(socket.Get(), callers) != 0) {
      return FailFromErrno();
   }
   listener = std::move(socket);
   file = std::move(made);
   return true;
}

}  // namespace Tarvex::Platform
