#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <utility>

#include "tarvex/http/server/request.h"

namespace Tarvex::Soap {

// As much of a body is read before anything is done for its client.
inline constexpr size_t kMostCollected = 262'144;
// Or so much, while all that is collected takes too much memory.
inline constexpr size_t kLeastCollected = 16'384;

// Counts what is kept of bodies whose requests are not served yet. Any thread may call it.
class CollectedMemory : public ObjectImpl {
public:
   explicit CollectedMemory(int64_t limit) : _limit(limit) {}

   bool IsFull() const { return _size > _limit; }
   void Add(int64_t size) { _size += size; }

private:
   const int64_t _limit;
   std::atomic<int64_t> _size{0};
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
