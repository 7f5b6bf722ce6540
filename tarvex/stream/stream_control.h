#pragma once

#include "tarvex/core/stream.h"

// What the layers above need of a stream beyond its interface. For every stream of the library:
// TCP, pipe, descriptor and TLS.
namespace Tarvex::System {

// Whether it is one of these. Of others the functions below know nothing.
bool IsOwnStream(Stream* stream);
// Whether a read would not have to wait: there is data, the end of the stream, or an error. On a
// connection that should be idle, true means that it is of no more use. Does not wait, and consumes
// nothing.
bool HasInput(Stream* stream);
// What goes without waiting: the number of bytes moved, 0 when that is none, -1 when only an
// ordinary operation can say more: at the end of the stream, after an error, and for foreign
// streams. For a direction in which nothing is pending.
int32_t TryRead(Stream* stream, char* buffer, int32_t length);
int32_t TryWrite(Stream* stream, const char* data, int32_t length);
// The same for what is followed by more at once, or by the end: they can share a packet.
int32_t TryWriteAhead(Stream* stream, const char* data, int32_t length);
// The same with a file, from its position on, which moves; -1 also at its end. Only TCP can.
int32_t TrySendFile(Stream* stream, int32_t file, int32_t length);
// Lets the peer read to the end of what was written, and still answer. No write may be pending or
// follow. False when the stream cannot: it is closed, broken, or of a kind without it.
bool EndSending(Stream* stream);
// Whether the peer has gone, or sends no more, be it behind input that nobody has read.
bool HasPeerEnded(Stream* stream);
// Has the system ask a TCP peer that is silent for so long, in microseconds, whether it is still
// there. The connection of one that is not ends.
void ProbePeer(Stream* stream, int64_t interval);
// For a connection whose peer need not answer any more when it is closed: the close then frees the
// port at once. The peer reads to the end as ever, but can't write.
void FreePortOnClose(Stream* stream);
// What messages call the pipe, in place of a name that is a secret. Before the connect.
void SetShownName(NamedPipeClientStream* pipe, const std::string& name);

}  // namespace Tarvex::System
