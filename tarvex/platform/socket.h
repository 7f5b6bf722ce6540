#pragma once

#include <chrono>
#include <cstdint>

#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"

// What the I/O service does not do for sockets. Descriptors stay the caller's.
namespace Tarvex::Platform {

// Takes the next connection of a listening socket, close-on-exec and non-blocking, and never waits.
// `address` gets the peer's, `length` says how much there is room for and how much it takes. Sets
// errno's number in `error`: EAGAIN when nobody has called.
FileDescriptor AcceptConnection(int listener, void* address, uint32_t& length, Errno& error);
// A TCP socket for connecting, close-on-exec and non-blocking. The family is the system's number.
// The three functions set errno's number in `error`, or give it back.
FileDescriptor CreateTcpSocket(int family, Errno& error);
Errno BindSocket(int socket, const void* address, uint32_t length);
// Connects, and never waits: EALREADY while it goes on, and the next call tells how it has gone.
Errno ConnectSocket(int socket, const void* address, uint32_t length);
bool SetCloseOnExec(int descriptor);
// Sends a file from its position on, as much as goes without waiting, and moves the position. 0 at
// the end of the file, and with errno's number in `error`: EAGAIN when there is no room.
size_t SendFile(int socket, int file, size_t length, Errno& error);
// For the I/O service's `send`: what follows at once, be it the end, may come in the same packet.
extern const int kMoreFollows;

// The numbers of `level`, `name` and `value` are the system's own. False with the last error, a
// socket error.
bool SetSocketOption(int socket, int32_t level, int32_t name, const char* value, int32_t length);

// Whether the other side has ended the connection, or its sending, be it behind input that is still
// to be read.
bool HasPeerEnded(int socket);
// Lets the close that follows free the port once the peer has got all that was sent. The side that
// closes first in the ordinary way keeps its port for a minute. Not after a shutdown: a peer that
// answers at once would leave the port taken.
void FreePortOnClose(int socket);
// Whether it will.
bool FreesPortOnClose(int socket);

// How much may wait in the socket, beyond what is on its way, before it has no more room for a
// write; 0 for the system's usual. There is room again when half of that has gone.
bool SetUnsentLimit(int socket, int32_t bytes);

bool SetKeepAlive(int socket, bool enabled);
bool GetKeepAlive(int socket, bool& enabled);
// Rounded up to whole seconds, and brought into the range that the system takes.
bool SetKeepAliveTimes(int socket, std::chrono::microseconds idle, std::chrono::microseconds probe);
bool SetKeepAliveProbeCount(int socket, int32_t count);
bool GetKeepAliveProbeCount(int socket, int32_t& count);

// How the system probes the connections of sockets that do not say how.
struct KeepAlive {
   int32_t idleSeconds = 7200;
   int32_t probeSeconds = 75;
   int32_t probeCount = 9;
};
KeepAlive GetUsualKeepAlive();

// Plain calls on sockets that a host brings. Failures are socket errors, kErrorWouldBlock among
// them. The bytes moved, 0 at the end of what the other side sent, or -1.
int32_t ReceiveFromSocket(int32_t socket, void* buffer, int32_t length);
int32_t SendToSocket(int32_t socket, const void* buffer, int32_t length);
// Ends the connection both ways, for all who hold the socket. 0, or -1.
int32_t ShutDownSocket(int32_t socket);
// 0, or -1.
int32_t CloseSocket(int32_t socket);

}  // namespace Tarvex::Platform
