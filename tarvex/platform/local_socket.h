#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>

#include "tarvex/api.h"
#include "tarvex/platform/file.h"

// Sockets between processes of this machine that carry whole messages: one write is one read. Open
// files can travel with them. When a time has passed, that is kErrorWaitTimeout.
namespace Tarvex::Platform {

// Waits while the listener has too many callers, at last with kErrorPipeBusy. Error 2 when nobody
// listens.
TARVEX_API FileDescriptor ConnectLocalSocket(const std::string& path,
                                             std::chrono::milliseconds timeout);

// As whom the other side runs. For the side that connected this is who began to listen.
TARVEX_API bool GetPeerUser(int socket, uint32_t& user);

// Both serve pipes and other sockets too. Reading gives what one read finds; error 109 when the
// other side has closed. Writing moves everything or fails, with `done` telling how much went out.
// An open file that came with a message goes to `passed`, close-on-exec; without that it is closed.
TARVEX_API bool ReadWithin(int descriptor, void* buffer, size_t length,
                           std::chrono::milliseconds timeout, size_t& done,
                           FileDescriptor* passed = nullptr);
TARVEX_API bool WriteWithin(int descriptor, const void* buffer, size_t length,
                            std::chrono::milliseconds timeout, size_t& done);

}  // namespace Tarvex::Platform
