#include "tarvex/platform/socket.h"

#include <sys/socket.h>
#include <unistd.h>

#include "tarvex/platform/error.h"

namespace Tarvex::Platform {

namespace {

int32_t Finish(ssize_t result) {
   if (result < 0) {
      SetLastError(ErrorFromSocketErrno(Errno::Last()));
   }
   return static_cast<int32_t>(result);
}

}  // namespace

int32_t ReceiveFromSocket(int32_t socket, void* buffer, int32_t length) {
   return Finish(recv(socket, buffer, length, 0));
}

int32_t SendToSocket(int32_t socket, const void* buffer, int32_t length) {
   return Finish(send(socket, buffer, length, MSG_NOSIGNAL));
}

int32_t CloseSocket(int32_t socket) {
   return Finish(close(socket));
}

}  // namespace Tarvex::Platform
