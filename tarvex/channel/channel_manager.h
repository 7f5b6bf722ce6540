#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "tarvex/channel/channel.h"
#include "tarvex/core/lockable_impl.h"

namespace Tarvex::Service {

// The channels of a process. A channel exists while it has an endpoint or something to deliver. One
// lock guards them all; it is not held while readers are called, so these may use channels freely.
class TARVEX_API ChannelManager : public System::LockableObjectImpl {
public:
   ChannelManager();

   // InvalidArgumentException for a name that does not begin with "/". A tree reader receives what
   // is written to the channels below as well. An exception of the callback is logged.
   void CreateReader(const std::string& name, const ChannelCallback& callback, bool tree,
                     Ref<ChannelReader>& out);
   void CreateWriter(const std::string& name, Ref<ChannelWriter>& out);

   std::string ToString() const override;

protected:
   ~ChannelManager() override;

private:
   class Queue;
   class EndpointBase;
   class ReaderImpl;
   class TreeReaderImpl;
   class WriterImpl;
   struct Message;

   Queue* GetQueue(const std::string& name) TARVEX_REQUIRES(this);
   // The channels that exist above this one, the nearest first.
   std::vector<Queue*> GetQueuesAbove(const Queue* queue) const TARVEX_REQUIRES(this);
   // Drops what nobody could receive. True when the delivery of the queue must be started.
   bool Post(Queue* queue, Object* object, bool propagated) TARVEX_REQUIRES(this);
   void EndDelivery(Queue* queue) TARVEX_REQUIRES(this);
   void RemoveIfUnused(const Queue* queue) TARVEX_REQUIRES(this);

   void StartDeliveries(const std::vector<Ref<Queue>>& queues);
   void Deliver(Queue* queue);
   void Deliver(ReaderImpl* reader, const Message& message);

   std::map<std::string, Ref<Queue>> _queues TARVEX_GUARDED_BY(this);
   // Queues whose delivery is posted or running.
   uint32_t _numTriggered TARVEX_GUARDED_BY(this) = 0;
   // _createGeneration when all deliveries last came to an end.
   uint64_t _generation TARVEX_GUARDED_BY(this) = 0;
   uint64_t _createGeneration TARVEX_GUARDED_BY(this) = 0;  // readers made so far
};

}  // namespace Tarvex::Service
