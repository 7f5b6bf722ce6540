/*
 * Connects to local sockets, asks who is at the other end, and reads and writes with a time limit.
 * ReadWithin and WriteWithin wait until the descriptor is ready, then try without blocking, and
 * wait again with the same deadline if nothing could be moved. They also take pipes: Receive and
 * Send try the socket call first and fall back to read and write. Descriptors that arrive with a
 * message are owned from the moment they are unpacked, so none stays open by accident.
 */
#include "tarvex/platform/local_socket.h"

#include <sys/socket.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>

#include "tarvex/platform/deadline.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/wait.h"

namespace Tarvex::Platform {

namespace {

// Whether the descriptor became ready in time.
bool Wait(const Deadline& deadline, int descriptor, bool forWriting) {
   Watched watched{descriptor, forWriting, false};
   const int32_t ready = WaitForDescriptors(&watched, 1, deadline.GetLeft());
   // Zero means that the time ran out. A negative result fails too, with the error left as the
   // wait set it.
   return ready > 0 || (ready == 0 && Fail(kErrorWaitTimeout));
}

bool MustWait() {
   // Not failures: readiness may be gone by the time of the call, for instance when another reader
   // was faster, or a signal came in between. The callers then wait again.
   return errno == EAGAIN || errno == EWOULDBLOCK || errno == EINTR;
}

// Keeps the first descriptor that came with a message and closes the others.
void TakeDescriptors(msghdr& message, FileDescriptor& first) {
   for (cmsghdr* part = CMSG_FIRSTHDR(&message); part; part = CMSG_NXTHDR(&message, part)) {
      if (part->cmsg_level != SOL_SOCKET || part->cmsg_type != SCM_RIGHTS) {
         continue;
      }
      // The length includes the header: two descriptors leave 8 bytes, so the count is 2.
      const size_t count = (part->cmsg_len - CMSG_LEN(0)) / sizeof(int);
      for (size_t i = 0; i < count; ++i) {
         int descriptor;
         memcpy(&descriptor, CMSG_DATA(part) + i * sizeof descriptor, sizeof descriptor);
         // Every descriptor in the message is already open in this process. The owner closes it at
         // the end of the round unless it was moved to `first`.
         FileDescriptor owner(descriptor);
         if (!first) {
            first = std::move(owner);
         }
      }
   }
}

ssize_t Receive(int descriptor, void* buffer, size_t length, FileDescriptor& passed) {
   iovec place{buffer, length};
   // Room for eight descriptors, aligned as the system's headers need it.
   alignas(cmsghdr) char control[CMSG_SPACE(8 * sizeof(int))];
   msghdr message{};
   message.msg_iov = &place;
   message.msg_iovlen = 1;
   message.msg_control = control;
   message.msg_controllen = sizeof control;
   // Received descriptors are closed on exec from the start, so a process started by another
   // thread at this moment does not inherit them.
   const ssize_t got = recvmsg(descriptor, &message, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
   if (got >= 0) {
      TakeDescriptors(message, passed);
   } else if (errno == ENOTSOCK) {
      return read(descriptor, buffer, length);
   }
   return got;
}

ssize_t Send(int descriptor, const char* buffer, size_t length) {
   // A peer that has gone gives an error here instead of the signal SIGPIPE, which would end the
   // process.
   const ssize_t sent = send(descriptor, buffer, length, MSG_DONTWAIT | MSG_NOSIGNAL);
   // A pipe that is ready takes this much without blocking.
   return sent < 0 && errno == ENOTSOCK
                ? write(descriptor, buffer, std::min<size_t>(length, PIPE_BUF))
                : sent;
}

}  // namespace

FileDescriptor ConnectLocalSocket(const std::string& path, std::chrono::milliseconds timeout,
                                  LocalSocketKind kind) {
   using namespace std::chrono;
   sockaddr_un address{};
   address.sun_family = AF_UNIX;
   // One byte is kept for the zero at the end, which is there because the address starts out
   // zeroed.
   if (path.size() >= sizeof address.sun_path) {
      Fail(kErrorFilenameTooLong);
      return {};
   }
   memcpy(address.sun_path, path.data(), path.size());
   const int type = kind == LocalSocketKind::kStream ? SOCK_STREAM : SOCK_SEQPACKET;
   // A send timeout of zero would mean no limit, so a caller who does not want to wait gets a
   // socket that does not block. Other times go into the limit below: 1500 ms become 1 s and
   // 500,000 microseconds.
   const int waiting = timeout == timeout.zero() ? SOCK_NONBLOCK : 0;
   FileDescriptor socket(::socket(AF_UNIX, type | waiting | SOCK_CLOEXEC, 0));
   // Connecting waits for a place in the listener's queue, as long as sending may take.
   const timeval limit{duration_cast<seconds>(timeout).count(),
                       microseconds(timeout % seconds(1)).count()};
   if (!socket || setsockopt(socket.Get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit) != 0) {
      FailFromErrno();
      return {};
   }
   int result;
   do {
      result = connect(socket.Get(), reinterpret_cast<sockaddr*>(&address), sizeof address);
   } while (result != 0 && errno == EINTR);
   if (result == 0) {
      return socket;
   }
   switch (errno) {
      // Either there is no socket file or nobody listens on it any more; for the caller both mean
      // that there is no server.
      case ENOENT:
      case ECONNREFUSED:
         Fail(kErrorFileNotFound);
         break;
      // The listener's queue stayed full for as long as the caller would wait.
      case EAGAIN:
         Fail(kErrorPipeBusy);
         break;
      default:
         FailFromErrno();
   }
   return {};
}

bool GetPeerUser(int socket, uint32_t& user) {
   ucred peer;
   socklen_t size = sizeof peer;
   // The system recorded this user when the connection was made; a later change of the peer's
   // identity does not show.
   if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) {
      return FailFromErrno();
   }
   user = peer.uid;
   return true;
}

bool GetPeerIdentity(int socket, Identity& identity) {
   ucred peer;
   socklen_t size = sizeof peer;
   if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) {
      return FailFromErrno();
   }
   identity = {peer.uid, peer.gid, std::vector<uint32_t>(32), true};
   for (;;) {
      // Says how much room it needs when that is too little.
      size = static_cast<socklen_t>(identity.groups.size() * sizeof(uint32_t));
      const int result =
            getsockopt(socket, SOL_SOCKET, SO_PEERGROUPS, identity.groups.data(), &size);
      // Kept before the resize, which may allocate and change errno.
      const Errno error = Errno::Last();
      // Shrinks or grows: 5 groups report 20 bytes and leave 5 entries. With 40 groups the first
      // call fails with ERANGE and reports 160 bytes, so the next one has room for 40.
      identity.groups.resize(size / sizeof(uint32_t));
      if (result == 0) {
         return true;
      }
      if (error.value != ERANGE) {
         return Fail(ErrorFromErrno(error));
      }
   }
}

bool ReadWithin(int descriptor, void* buffer, size_t length, std::chrono::milliseconds timeout,
                size_t& done, FileDescriptor* passed) {
   const Deadline deadline(timeout);
   FileDescriptor received;
   done = 0;
   while (Wait(deadline, descriptor, false)) {
      const ssize_t got = Receive(descriptor, buffer, length, received);
      if (got > 0) {
         // Returns with what one call brought, which may be less than `length`.
         done = got;
         // Replaces what the caller had there, even if no descriptor came along.
         if (passed) {
            *passed = std::move(received);
         }
         return true;
      }
      if (got == 0) {
         // Nothing read means that the other end has closed, unless nothing was asked for.
         return length == 0 || Fail(kErrorBrokenPipe);
      }
      if (!MustWait()) {
         return FailFromErrno();
      }
   }
   return false;
}

bool WriteWithin(int descriptor, const void* buffer, size_t length,
                 std::chrono::milliseconds timeout, size_t& done) {
   const Deadline deadline(timeout);
   done = 0;
   // Goes on until everything is written. On failure `done` still tells how much went out before,
   // and a length of zero succeeds without waiting.
   while (done < length) {
      if (!Wait(deadline, descriptor, true)) {
         return false;
      }
      const ssize_t sent = Send(descriptor, static_cast<const char*>(buffer) + done, length - done);
      if (sent >= 0) {
         done += sent;
      } else if (!MustWait()) {
         return FailFromErrno();
      }
   }
   return true;
}

}  // namespace Tarvex::Platform
