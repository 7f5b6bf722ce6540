#include "tarvex/soap/collect_body.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "tarvex/http/server/request_impl.h"

namespace Tarvex::Soap {

namespace {

constexpr size_t kUnknown = std::numeric_limits<size_t>::max();

class BodyCollector : public ObjectImpl {
public:
   BodyCollector(Http::Request* request, CollectedMemory* memory,
                 const std::function<void(Exception*, CollectedBody)>& callback)
         : _request(request),
           _memory(memory),
           _callback(callback),
           _length(request->IsChunked()
                         ? kUnknown
                         : static_cast<size_t>(std::max<int64_t>(request->GetContentLength(), 0))),
           _body(memory) {}

   void Continue() {
      // Of an unknown length, only one byte more can tell that a body is larger.
      const size_t most = kMostCollected + (_length == kUnknown ? 1 : 0);
      std::string& data = _body.GetData();
      const bool needsRoom = _count == data.size();
      if (_count == _length || _count == most ||
          (needsRoom && _count >= kLeastCollected && !_memory->MakeRoom())) {
         Finish(nullptr, _count == _length);
         return;
      }
      if (needsRoom) {
         // The length is what the client says: memory follows what it sends.
         _body.Resize(std::min({_length, most, std::max(kLeastCollected, 2 * _count)}));
         if (_count >= kLeastCollected && !_client) {
            _client = _memory->AddClient(_request.Get());
         }
      }
      _request->AsyncRead(&data[_count], data.size() - _count,
                          [self = Ref<BodyCollector>(this)](Http::Request*, Exception* exception,
                                                            uint64_t count) {
                             self->_count += count;
                             if (exception || count == 0) {
                                self->Finish(exception, true);
                             } else {
                                self->Continue();
                             }
                          });
   }

protected:
   ~BodyCollector() override { RemoveClient(); }

private:
   void RemoveClient() {
      if (_client) {
         _memory->RemoveClient(*std::exchange(_client, std::nullopt));
      }
   }

   void Finish(Exception* exception, bool isWhole) {
      RemoveClient();
      _body.Resize(_count);
      _body.isWhole = isWhole;
      _callback(exception, std::move(_body));
   }

   const Ref<Http::Request> _request;
   const Ref<CollectedMemory> _memory;
   const std::function<void(Exception*, CollectedBody)> _callback;
   const size_t _length;
   CollectedBody _body;
   size_t _count = 0;
   std::optional<CollectedMemory::Clients::iterator> _client;
};

}  // namespace

bool CollectedMemory::MakeRoom() {
   if (!IsFull()) {
      return true;
   }
   Ref<Http::Request> request;
   {
      const Platform::MutexLock lock(_mutex);
      if (_clients.empty() || !_clients.front().end.IsOver()) {
         return false;
      }
      request = _clients.front().request;
      _clients.front().end = Platform::Deadline();
      _clients.splice(_clients.end(), _clients, _clients.begin());
   }
   if (auto* const own = dynamic_cast<Http::RequestImpl*>(request.Get())) {
      own->GetStream()->Close();
   }
   return true;
}

CollectedMemory::Clients::iterator CollectedMemory::AddClient(Http::Request* request) {
   const Platform::MutexLock lock(_mutex);
   return _clients.insert(_clients.end(),
                          {Ref<Http::Request>(request), Platform::Deadline(_patience)});
}

void CollectedMemory::RemoveClient(Clients::iterator client) {
   Clients removed;  // released without the lock
   const Platform::MutexLock lock(_mutex);
   removed.splice(removed.end(), _clients, client);
}

CollectedMemory* GetCollectedMemory() {
   // Never released: requests may run until the process ends.
   static CollectedMemory* const memory = [] {
      constexpr int64_t kLimit = 128 << 20;
      auto* const created = new CollectedMemory(kLimit, std::chrono::seconds(45));
      created->IncRef();
      return created;
   }();
   return memory;
}

void CollectBody(Http::Request* request, CollectedMemory* memory,
                 const std::function<void(Exception*, CollectedBody)>& callback) {
   MakeRef<BodyCollector>(request, memory, callback)->Continue();
}

}  // namespace Tarvex::Soap
