#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>

#include "tarvex/platform/file.h"
#include "tarvex/platform/identity.h"

// Sockets between processes of this machine. Open files can travel with messages. When a time has
// passed, that is kErrorWaitTimeout.
namespace Tarvex::Platform {

enum class LocalSocketKind {
   kMessages,  // one write is one read
   kStream,
};

// Waits while the listener has too many callers, at last with kErrorPipeBusy; not at all, and with
// a socket that never waits, when the time is zero. Error 2 when nobody listens.
FileDescriptor ConnectLocalSocket(const std::string& path, std::chrono::milliseconds timeout,
                                  LocalSocketKind kind = LocalSocketKind::kMessages);

// As whom the other side runs. For the side that connected this is who began to listen.
bool GetPeerUser(int socket, uint32_t& user);
// The same with its groups.
bool GetPeerIdentity(int socket, Identity& identity);

// Both serve pipes and other sockets too. Reading gives what one read finds; error 109 when the
// other side has closed. Writing moves everything or fails, with `done` telling how much went out.
// An open file that came with a message goes to `passed`, close-on-exec; without that it is closed.
bool ReadWithin(int descriptor, void* buffer, size_t length, std::chrono::milliseconds timeout,
                size_t& done, FileDescriptor* passed = nullptr);
bool WriteWithin(int descriptor, const void* buffer, size_t length,
                 std::chrono::milliseconds timeout, size_t& done);

}  // namespace Tarvex::Platform
