#include "tarvex/channel/channel_manager.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <utility>

#include "tarvex/core/check_callback.h"
#include "tarvex/core/exception.h"
#include "tarvex/core/op_id_scope.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/process_pool.h"
#include "tarvex/logging/log_exception.h"

namespace Tarvex::Service {

using System::Synchronized;

// An object on its way through one channel.
struct ChannelManager::Message {
   Ref<Object> object;
   bool propagated;      // from above by a recursive write: the channels above have their own
   uint64_t generation;  // the readers made before this message was written
   Service::OpId opId;   // the writer's
};

// One channel. The manager's lock guards all but the name.
class ChannelManager::Queue : public ObjectImpl {
public:
   explicit Queue(const std::string& channelName) : name(channelName) {}

   bool HasReaders() const { return !readers.empty() || !treeReaders.empty(); }
   bool IsUsed() const { return HasReaders() || numWriters > 0 || scheduled; }

   const std::string name;
   std::vector<Ref<ReaderImpl>> readers;
   std::vector<Ref<ReaderImpl>> treeReaders;
   int32_t numWriters = 0;
   std::deque<Message> pending;
   bool scheduled = false;  // its delivery is posted or running
};

class ChannelManager::EndpointBase : public ObjectImpl, public virtual ChannelEndpoint {
public:
   EndpointBase(ChannelManager* manager, Queue* queue) : _manager(manager), _queue(queue) {}

   void GetName(std::string& out) override { out = _queue->name; }

protected:
   const Ref<ChannelManager> _manager;
   const Ref<Queue> _queue;  // off the manager's map when the endpoint was its last and is closed
};

class ChannelManager::ReaderImpl : public EndpointBase, public virtual ChannelReader {
public:
   using Callback = std::shared_ptr<const ChannelCallback>;

   ReaderImpl(ChannelManager* manager, Queue* queue, const Callback& callback)
         : ReaderImpl(manager, queue, callback, queue->readers) {}

   void Subscribe() { _siblings.emplace_back(this); }

   void Close() override {
      // The channel may hold the last reference. What the callback holds is released without the
      // lock, or after a call that is running.
      const Ref<ReaderImpl> self(this);
      Callback callback;
      const Synchronized lock(_manager);
      if (_callback) {
         callback.swap(_callback);
         std::erase(_siblings, self);
         _manager->RemoveIfUnused(_queue.Get());
      }
   }

   // What to call with the message; null when the reader is closed or younger than the message.
   Callback GetCallback(const Message& message) const {
      const Synchronized lock(_manager);
      return message.generation >= _generation ? _callback : nullptr;
   }

protected:
   ReaderImpl(ChannelManager* manager, Queue* queue, const Callback& callback,
              std::vector<Ref<ReaderImpl>>& siblings)
         : EndpointBase(manager, queue),
           _generation(++manager->_createGeneration),
           _siblings(siblings),
           _callback(callback) {}

private:
   const uint64_t _generation;
   std::vector<Ref<ReaderImpl>>& _siblings;         // in the queue
   Callback _callback TARVEX_GUARDED_BY(_manager);  // null once closed
};

class ChannelManager::TreeReaderImpl : public ReaderImpl {
public:
   TreeReaderImpl(ChannelManager* manager, Queue* queue, const Callback& callback)
         : ReaderImpl(manager, queue, callback, queue->treeReaders) {}
};

class ChannelManager::WriterImpl : public EndpointBase, public virtual ChannelWriter {
public:
   WriterImpl(ChannelManager* manager, Queue* queue) : EndpointBase(manager, queue) {
      ++queue->numWriters;
   }

   void Write(Object* message, bool recursive) override;

   void Close() override {
      const Synchronized lock(_manager);
      if (!std::exchange(_closed, true)) {
         --_queue->numWriters;
         _manager->RemoveIfUnused(_queue.Get());
      }
   }

private:
   // Nobody can write any more.
   void FinalDecRef() override { Close(); }

   bool _closed TARVEX_GUARDED_BY(_manager) = false;
};

ChannelManager::ChannelManager() = default;
ChannelManager::~ChannelManager() = default;

void ChannelManager::CreateReader(const std::string& name, const ChannelCallback& callback,
                                  bool tree, Ref<ChannelReader>& out) {
   CheckCallback(callback);
   const auto kept = std::make_shared<const ChannelCallback>(callback);
   Ref<ReaderImpl> reader;
   {
      const Synchronized lock(this);
      Queue* const queue = GetQueue(name);
      reader = tree ? new TreeReaderImpl(this, queue, kept) : new ReaderImpl(this, queue, kept);
      reader->Subscribe();
   }
   out = reader;
}

void ChannelManager::CreateWriter(const std::string& name, Ref<ChannelWriter>& out) {
   Ref<WriterImpl> writer;
   {
      const Synchronized lock(this);
      writer = new WriterImpl(this, GetQueue(name));
   }
   out = writer;
}

std::string ChannelManager::ToString() const {
   const Synchronized lock(this);
   std::string text =
         ASPrint("%1 generation=%2 createGeneration=%3 numTriggered=%4\n", ObjectImpl::ToString(),
                 _generation, _createGeneration, _numTriggered);
   for (const auto& [name, queue] : _queues) {
      const std::vector<Queue*> above = GetQueuesAbove(queue.Get());
      AppendToString(text, "%1 name=%2 parent=0x%3 numReaders=%4 numTreeReaders=%5 numWriters=%6\n",
                     queue, name, above.empty() ? nullptr : static_cast<const void*>(above.front()),
                     queue->readers.size(), queue->treeReaders.size(), queue->numWriters);
   }
   return text;
}

ChannelManager::Queue* ChannelManager::GetQueue(const std::string& name) {
   if (!name.starts_with('/')) {
      throw InvalidArgumentException();
   }
   const std::string normalized = name.ends_with('/') ? name : name + "/";
   Ref<Queue>& queue = _queues[normalized];
   if (!queue) {
      queue = new Queue(normalized);
   }
   return queue.Get();
}

std::vector<ChannelManager::Queue*> ChannelManager::GetQueuesAbove(const Queue* queue) const {
   std::vector<Queue*> above;
   std::string name = queue->name;
   while (name.size() > 1) {
      name.resize(name.rfind('/', name.size() - 2) + 1);
      if (const auto entry = _queues.find(name); entry != _queues.end()) {
         above.push_back(entry->second.Get());
      }
   }
   return above;
}

void ChannelManager::RemoveIfUnused(const Queue* queue) {
   if (!queue->IsUsed()) {
      _queues.erase(queue->name);
   }
}

void ChannelManager::WriterImpl::Write(Object* message, bool recursive) {
   // Taken first, so that it is released without the lock if nobody receives it.
   const Ref<Object> kept(message);
   std::vector<Ref<Queue>> triggered;
   {
      const Synchronized lock(_manager);
      if (_closed) {
         throw InvalidStateException();
      }
      const std::string& name = _queue->name;
      const auto end = _manager->_queues.end();
      for (auto entry = _manager->_queues.find(name);
           entry != end && entry->first.starts_with(name); ++entry) {
         Queue* const queue = entry->second.Get();
         if (_manager->Post(queue, message, queue != _queue)) {
            triggered.emplace_back(queue);
         }
         if (!recursive) {
            break;
         }
      }
   }
   _manager->StartDeliveries(triggered);
}

bool ChannelManager::Post(Queue* queue, Object* object, bool propagated) {
   if (!queue->HasReaders()) {
      const std::vector<Queue*> above = propagated ? std::vector<Queue*>() : GetQueuesAbove(queue);
      if (std::ranges::all_of(above, [](Queue* each) { return each->treeReaders.empty(); })) {
         return false;
      }
   }
   if (!System::GetProcessPool()) {
      throw WrongThreadException();
   }
   queue->pending.push_back({object, propagated, _createGeneration, Service::GetOpId()});
   if (queue->scheduled) {
      return false;
   }
   queue->scheduled = true;
   ++_numTriggered;
   return true;
}

void ChannelManager::StartDeliveries(const std::vector<Ref<Queue>>& queues) {
   const Ref<ChannelManager> self(this);
   auto next = queues.begin();
   try {
      for (; next != queues.end(); ++next) {
         System::GetProcessPool()->PostLongTask(
               [self, queue = *next] { self->Deliver(queue.Get()); });
      }
   } catch (...) {
      // What is pending there goes out with the next write.
      const Synchronized lock(this);
      for (; next != queues.end(); ++next) {
         EndDelivery(next->Get());
      }
      throw;
   }
}

void ChannelManager::EndDelivery(Queue* queue) {
   queue->scheduled = false;
   if (--_numTriggered == 0) {
      _generation = _createGeneration;
   }
   RemoveIfUnused(queue);
}

void ChannelManager::Deliver(Queue* queue) {
   System::ThreadPool* const pool = System::GetProcessPool();
   while (true) {
      std::deque<Message> messages;
      std::vector<Ref<ReaderImpl>> readers, readersAbove;
      {
         const Synchronized lock(this);
         // The end of the pool would otherwise wait for writes that never end, or for slow readers.
         if (queue->pending.empty() || pool->IsStopped()) {
            return EndDelivery(queue);
         }
         messages.swap(queue->pending);
         readers = queue->readers;
         readers.insert(readers.end(), queue->treeReaders.begin(), queue->treeReaders.end());
         for (const Queue* above : GetQueuesAbove(queue)) {
            readersAbove.insert(readersAbove.end(), above->treeReaders.begin(),
                                above->treeReaders.end());
         }
      }
      for (; !messages.empty() && !pool->IsStopped(); messages.pop_front()) {
         const Message& message = messages.front();
         const Service::OpIdScope opId(message.opId);
         for (const auto& reader : readers) {
            Deliver(reader.Get(), message);
         }
         if (!message.propagated) {
            for (const auto& reader : readersAbove) {
               Deliver(reader.Get(), message);
            }
         }
      }
   }
}

void ChannelManager::Deliver(ReaderImpl* reader, const Message& message) {
   const ReaderImpl::Callback callback = reader->GetCallback(message);
   if (!callback) {
      return;
   }
   try {
      (*callback)(reader, message.object.Get());
   } catch (...) {
      std::string name;
      reader->GetName(name);
      LogCurrentException("A reader of the channel " + name);
   }
}

}  // namespace Tarvex::Service
