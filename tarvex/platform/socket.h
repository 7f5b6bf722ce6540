#pragma once

#include <cstdint>

#include "tarvex/api.h"

// Plain sockets that a host brings. Failures are the socket numbers of error.h, kErrorWouldBlock
// among them.
namespace Tarvex::Platform {

// The bytes moved, 0 at the end of what the other side sent, or -1.
TARVEX_API int32_t ReceiveFromSocket(int32_t socket, void* buffer, int32_t length);
TARVEX_API int32_t SendToSocket(int32_t socket, const void* buffer, int32_t length);

// 0, or -1.
TARVEX_API int32_t CloseSocket(int32_t socket);

}  // namespace Tarvex::Platform
