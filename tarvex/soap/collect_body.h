#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <list>
#include <string>
#include <utility>

#include "tarvex/http/server/request.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Soap {

// As much of a body is read before anything is done for its client.
inline constexpr size_t kMostCollected = 262'144;
// Or so much, while all that is collected takes too much memory.
inline constexpr size_t kLeastCollected = 16'384;

// Counts what is kept of bodies whose requests are not served yet. Any thread may call it.
class CollectedMemory : public ObjectImpl {
public:
   struct Client {
      Ref<Http::Request> request;
      Platform::Deadline end;
   };
   // The longest ones first.
   using Clients = std::list<Client>;

   // While there is no room for others, a client has so much time for its body.
   CollectedMemory(int64_t limit, std::chrono::microseconds patience)
         : _limit(limit), _patience(patience) {}

   // Whether more may be collected of a body: when there is no room, the connection of a client
   // ends that has had its time.
   bool MakeRoom();
   void Add(int64_t size) { _size += size; }
   bool IsFull() const { return _size > _limit; }

   // Of whom more is collected than of everybody.
   Clients::iterator AddClient(Http::Request* request);
   void RemoveClient(Clients::iterator client);

private:
   const int64_t _limit;
   const std::chrono::microseconds _patience;
   std::atomic<int64_t> _size{0};
   Platform::Mutex _mutex;
   Clients _clients TARVEX_GUARDED_BY(_mutex);
};

// That of the process.
CollectedMemory* GetCollectedMemory();

// The beginning of a body, or all of it.
class CollectedBody {
public:
   explicit CollectedBody(CollectedMemory* memory) : _memory(memory) {}
   CollectedBody(CollectedBody&& other) noexcept
         : isWhole(other.isWhole),
           _memory(other._memory),
           _data(std::move(other._data)),
           _counted(std::exchange(other._counted, 0)) {}
   CollectedBody& operator=(CollectedBody&&) = delete;
   ~CollectedBody() { Count(0); }

   std::string& GetData() { return _data; }
   void Resize(size_t size) {
      _data.resize(size);
      Count(static_cast<int64_t>(_data.capacity()));
   }
   // For the one who serves the request: from here on it counts no more.
   std::string Take() {
      Count(0);
      return std::move(_data);
   }

   bool isWhole = false;

private:
   void Count(int64_t size) { _memory->Add(size - std::exchange(_counted, size)); }

   Ref<CollectedMemory> _memory;
   std::string _data;
   int64_t _counted = 0;
};

// Reads a request's body, without holding a thread, to its end or until there is as much as is
// collected of one. The callback runs once, with an exception if the body could not be read: on a
// pool thread, or at once when there is nothing to read.
void CollectBody(Http::Request* request, CollectedMemory* memory,
                 const std::function<void(Exception*, CollectedBody)>& callback);

}  // namespace Tarvex::Soap
