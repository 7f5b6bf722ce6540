#pragma once

#include "tarvex/core/stream.h"

// What the layers above need of a stream beyond its interface. For every stream of the library:
// TCP, pipe, descriptor and TLS.
namespace Tarvex::System {

// Whether a read would not have to wait: there is data, the end of the stream, or an error. On a
// connection that should be idle, true means that it is of no more use. Does not wait, and consumes
// nothing.
bool HasInput(Stream* stream);
// Lets the peer read to the end of what was written, and still answer. No write may be pending or
// follow. False when the stream cannot: it is closed, broken, or of a kind without it.
bool EndSending(Stream* stream);

}  // namespace Tarvex::System
