#pragma once

#include <cstdint>

#include "tarvex/core/stream.h"
#include "tarvex/core/work_queue.h"

namespace Tarvex::System {

// The end of a connection whose peer may still be sending: closes it so that the peer gets all that
// was written. Closing at once would reset the connection, and the reset would take away what the
// peer has not read yet. No write may be pending.
class FinalClose : public ObjectImpl {
public:
   static constexpr uint64_t kUnlimited = UINT64_MAX;

   // Reads away at most `mostInput` bytes. Holds `slot`, the connection's place among those that
   // are counted, while it reads.
   FinalClose(Stream* stream, uint64_t mostInput, Object* slot = nullptr)
         : _stream(stream), _slot(slot), _budget(mostInput) {}

   // Ends the sending side and gives the peer a few seconds. False when the stream cannot do that;
   // it is closed then.
   bool Begin();
   // Reads until the peer has closed too, or has sent too much. From then on nobody else may read.
   void ReadAway();

private:
   void Finish();

   const Ref<Stream> _stream;
   const Ref<Object> _slot;
   uint64_t _budget;
   Ref<ScheduledItem> _limit;
};

}  // namespace Tarvex::System
