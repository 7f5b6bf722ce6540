#pragma once

#include <chrono>
#include <cstdint>
#include <deque>

#include "tarvex/core/stream.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Soap {

class ParseShare;

// Bounds what the envelopes take that are read and parsed at the same time. Beyond the limit one
// goes on, to the end of its parse, and the others wait. Any thread may call it.
class ParseMemory : public ObjectImpl {
public:
   // While others wait, one may go on alone for so long.
   ParseMemory(int64_t limit, std::chrono::microseconds longest)
         : _limit(limit), _longest(longest) {}

private:
   friend class ParseShare;

   void Update(ParseShare& share, int64_t size, bool isSmall);
   void Remove(ParseShare& share);
   void Count(ParseShare& share, int64_t size) TARVEX_REQUIRES(_mutex);
   // Whether the share need not wait.
   bool MayGoOn(ParseShare& share) TARVEX_REQUIRES(_mutex);
   void Wait(ParseShare& share) TARVEX_REQUIRES(_mutex);

   const int64_t _limit;
   const std::chrono::microseconds _longest;
   Platform::Mutex _mutex;
   Platform::ConditionVariable _changed;
   int64_t _size TARVEX_GUARDED_BY(_mutex) = 0;
   ParseShare* _alone TARVEX_GUARDED_BY(_mutex) = nullptr;
   std::deque<ParseShare*> _waiting TARVEX_GUARDED_BY(_mutex);
   Platform::Deadline _end TARVEX_GUARDED_BY(_mutex);  // of whoever is alone, while others wait
   // The client of the last one that was late. Whoever goes on next closes it.
   Ref<System::Stream> _late TARVEX_GUARDED_BY(_mutex);
};

// What one envelope takes, from its text to the end of its parse.
class ParseShare {
public:
   // The client, if there is one, is who sends the text: one that is late may never send again, and
   // its connection ends.
   explicit ParseShare(ParseMemory* memory, System::Stream* client = nullptr)
         : _memory(memory), _client(client) {}
   ParseShare(const ParseShare&) = delete;
   ParseShare& operator=(const ParseShare&) = delete;
   ~ParseShare() {
      if (_isCounted) {
         _memory->Remove(*this);
      }
   }

   // The envelope takes so much now. Unless it is small, waits while all together take too much and
   // another one goes on alone. TimeoutException for one that has done so for too long.
   void Update(int64_t size, bool isSmall) {
      // Most envelopes never come so far.
      constexpr int64_t kStep = 65'536;
      if (size >= _size + kStep || size <= _size - kStep) {
         _isCounted = true;
         _memory->Update(*this, size, isSmall);
      }
   }

private:
   friend class ParseMemory;

   const Ref<ParseMemory> _memory;
   const Ref<System::Stream> _client;
   bool _isCounted = false;
   // Changed under the mutex of the memory; the size by the share's own thread alone.
   int64_t _size = 0;
   bool _isLate = false;
};

// That of the process.
ParseMemory* GetParseMemory();

}  // namespace Tarvex::Soap
