/*
 * Wraps the system's socket calls so that callers need not read errno themselves. Failures are
 * told in two ways: accepting, creating, binding, connecting and sending a file hand out an Errno,
 * while the plain calls and the option calls set the last error. The options with a number pass
 * through one pair of helpers, and nothing is remembered about a socket here: what was set is read
 * back from the system.
 */
#include "tarvex/platform/socket.h"

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/sendfile.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

#include "tarvex/platform/standard_streams.h"

namespace Tarvex::Platform {

namespace {

bool FailFromSocketErrno() {
   return Fail(ErrorFromSocketErrno(Errno::Last()));
}

bool SetNumber(int socket, int32_t level, int32_t name, int32_t value) {
   return SetSocketOption(socket, level, name, reinterpret_cast<const char*>(&value), sizeof value);
}

bool GetNumber(int socket, int32_t level, int32_t name, int32_t& value) {
   socklen_t length = sizeof value;
   return getsockopt(socket, level, name, &value, &length) == 0 || FailFromSocketErrno();
}

// Rounds up and stays within what Linux takes: 1.5 s gives 2, 0 gives 1, and a day of 86400 s
// gives 32767. The bounds are applied in 64 bits, before the cast could cut anything off.
int32_t ToKeepAliveSeconds(std::chrono::microseconds time) {
   const auto seconds = std::chrono::ceil<std::chrono::seconds>(time).count();
   return static_cast<int32_t>(std::clamp<int64_t>(seconds, 1, 32767));
}

// The comma runs the helper for its effect on the last error and then yields -1. Byte counts fit,
// since the lengths asked for are int32_t themselves.
int32_t Finish(ssize_t result) {
   return result >= 0 ? static_cast<int32_t>(result) : (FailFromSocketErrno(), -1);
}

}  // namespace

int32_t ReceiveFromSocket(int32_t socket, void* buffer, int32_t length) {
   return Finish(recv(socket, buffer, length, 0));
}

int32_t SendToSocket(int32_t socket, const void* buffer, int32_t length) {
   // Without the flag, sending to a peer that has gone would raise SIGPIPE, which by default ends
   // the process.
   return Finish(send(socket, buffer, length, MSG_NOSIGNAL));
}

int32_t ShutDownSocket(int32_t socket) {
   return Finish(shutdown(socket, SHUT_RDWR));
}

int32_t CloseSocket(int32_t socket) {
   // Not repeated after EINTR: on Linux the number is free by then, and another thread may already
   // have it.
   return Finish(close(socket));
}

FileDescriptor AcceptConnection(int listener, void* address, uint32_t& length, Errno& error) {
   const uint32_t room = length;
   for (;;) {
      // accept4 overwrites the length with the size of the peer's address, so each try must start
      // from the caller's room again.
      length = room;
      const int accepted = accept4(listener, static_cast<sockaddr*>(address), &length,
                                   SOCK_CLOEXEC | SOCK_NONBLOCK);
      if (accepted >= 0) {
         error = {};
         return FileDescriptor(accepted);
      }
      // A caller that has gone again is none.
      if (errno != EINTR && errno != ECONNABORTED && errno != EPROTO) {
         error = Errno::Last();
         return {};
      }
   }
}

FileDescriptor CreateTcpSocket(int family, Errno& error) {
   FileDescriptor created(socket(family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_TCP));
   error = created ? Errno{} : Errno::Last();
   return created;
}

Errno BindSocket(int socket, const void* address, uint32_t length) {
   return bind(socket, static_cast<const sockaddr*>(address), length) == 0 ? Errno{}
                                                                           : Errno::Last();
}

// Repeated while the connection is being made, connect gives EALREADY on Linux, and 0 or the real
// error once that is settled. So the caller repeats this call with the same address while it gets
// EALREADY, and stops after a success, since one more call would give EISCONN.
Errno ConnectSocket(int socket, const void* address, uint32_t length) {
   const auto* const peer = static_cast<const sockaddr*>(address);
   // Whoever listens on this machine has answered by the second call.
   if (connect(socket, peer, length) == 0 ||
       (errno == EINPROGRESS && connect(socket, peer, length) == 0)) {
      return {};
   }
   return Errno::Last();
}

// sendfile takes no flags, so the signal cannot be turned off for one call as in SendToSocket.
size_t SendFile(int socket, int file, size_t length, Errno& error) {
   // Without this, a client that has gone would end the process.
   [[maybe_unused]] static const bool isSecured = (SecureStandardStreams(), true);
   ssize_t sent;
   do {
      // The null offset makes the system use and move the file's own position, so after a short
      // send the next call goes on where this one stopped.
      sent = sendfile(socket, file, nullptr, length);
   } while (sent < 0 && errno == EINTR);
   error = sent < 0 ? Errno::Last() : Errno{};
   // A failure gives 0 as the end of the file does; only `error` tells them apart.
   return static_cast<size_t>(std::max<ssize_t>(sent, 0));
}

const int kMoreFollows = MSG_MORE;

bool SetCloseOnExec(int descriptor) {
   return fcntl(descriptor, F_SETFD, FD_CLOEXEC) == 0 || FailFromErrno();
}

bool SetSocketOption(int socket, int32_t level, int32_t name, const char* value, int32_t length) {
   return setsockopt(socket, level, name, value, static_cast<socklen_t>(std::max(length, 0))) ==
                0 ||
          FailFromSocketErrno();
}

// The timeout of 0 makes poll answer at once. It reports errors and hang-ups unasked, so a broken
// connection counts as ended too.
bool HasPeerEnded(int socket) {
   pollfd end{socket, POLLRDHUP, 0};
   return poll(&end, 1, 0) > 0;
}

void FreePortOnClose(int socket) {
   // The connection is forgotten as soon as the peer has got its end.
   SetNumber(socket, IPPROTO_TCP, TCP_LINGER2, -1);
}

// The option itself is the mark: it reads back negative after FreePortOnClose, and not otherwise.
// If it cannot be read, the answer is no.
bool FreesPortOnClose(int socket) {
   int32_t time = 0;
   return GetNumber(socket, IPPROTO_TCP, TCP_LINGER2, time) && time < 0;
}

bool SetKeepAlive(int socket, bool enabled) {
   return SetNumber(socket, SOL_SOCKET, SO_KEEPALIVE, enabled);
}

bool GetKeepAlive(int socket, bool& enabled) {
   int32_t value = 0;
   if (!GetNumber(socket, SOL_SOCKET, SO_KEEPALIVE, value)) {
      return false;
   }
   enabled = value != 0;
   return true;
}

bool SetUnsentLimit(int socket, int32_t bytes) {
   return SetNumber(socket, IPPROTO_TCP, TCP_NOTSENT_LOWAT, bytes);
}

// The two are set one after the other: when the second fails, the first is already in force.
bool SetKeepAliveTimes(int socket, std::chrono::microseconds idle,
                       std::chrono::microseconds probe) {
   return SetNumber(socket, IPPROTO_TCP, TCP_KEEPIDLE, ToKeepAliveSeconds(idle)) &&
          SetNumber(socket, IPPROTO_TCP, TCP_KEEPINTVL, ToKeepAliveSeconds(probe));
}

bool SetKeepAliveProbeCount(int socket, int32_t count) {
   return SetNumber(socket, IPPROTO_TCP, TCP_KEEPCNT, count);
}

bool GetKeepAliveProbeCount(int socket, int32_t& count) {
   return GetNumber(socket, IPPROTO_TCP, TCP_KEEPCNT, count);
}

// A fresh socket that nobody has set up shows the system's own numbers. Failures need no check,
// since a number that cannot be read keeps the default from KeepAlive, even when there is no
// socket at all.
KeepAlive GetUsualKeepAlive() {
   KeepAlive usual;
   const FileDescriptor fresh(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
   GetNumber(fresh.Get(), IPPROTO_TCP, TCP_KEEPIDLE, usual.idleSeconds);
   GetNumber(fresh.Get(), IPPROTO_TCP, TCP_KEEPINTVL, usual.probeSeconds);
   GetNumber(fresh.Get(), IPPROTO_TCP, TCP_KEEPCNT, usual.probeCount);
   return usual;
}

}  // namespace Tarvex::Platform
