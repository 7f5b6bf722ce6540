#pragma once

#include <functional>
#include <string>

#include "tarvex/core/object.h"

// Channels are named queues inside the process: every reader of a channel receives each object that
// is written to it, in order, on a thread of the pool. Names form a tree by "/"; "/a" and "/a/" are
// the same channel.
namespace Tarvex::Service {

class TARVEX_API ChannelEndpoint : public virtual Object {
public:
   // The channel's name, with a "/" at its end.
   virtual void GetName(std::string& out) = 0;
   // Leaves the channel; a second call does nothing.
   virtual void Close() = 0;
};

// Stays subscribed until it is closed, even when nobody holds it any more. Close does not wait: a
// call that has begun goes on; no other follows.
class TARVEX_API ChannelReader : public virtual ChannelEndpoint {};

// Closed when it is released.
class TARVEX_API ChannelWriter : public virtual ChannelEndpoint {
public:
   // Posts the object to the channel, where tree readers of the channels above receive it too; a
   // recursive write also reaches all channels below. What nobody could receive is dropped.
   // InvalidStateException when the writer is closed, WrongThreadException when there is no thread
   // pool.
   virtual void Write(Object* message, bool recursive) = 0;
};

using ChannelCallback = std::function<void(ChannelReader*, Object*)>;

}  // namespace Tarvex::Service
