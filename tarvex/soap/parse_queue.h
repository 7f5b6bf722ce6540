#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "tarvex/core/object.h"
#include "tarvex/platform/fork.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/soap/body_spool.h"

namespace Tarvex::Soap {

class ParseQueue;

// The right to turn one large body into a document. Ends with its last holder at the latest.
class ParseTurn {
public:
   explicit ParseTurn(ParseQueue* queue) : _queue(queue) {}
   ParseTurn(const ParseTurn&) = delete;
   ParseTurn& operator=(const ParseTurn&) = delete;
   ~ParseTurn() { End(); }

   // Any thread may call it, and more than one.
   void End();

private:
   friend class ParseQueue;

   const Ref<ParseQueue> _queue;
   std::atomic<int64_t> _size{0};  // of its document, from its beginning to its end
};

// Bounds the memory of the documents that are made at a time. The others wait without a thread,
// first come, first served. Any thread may call it.
class ParseQueue : public ObjectImpl {
public:
   using Work = std::function<void(std::shared_ptr<ParseTurn> turn)>;

   // So much for all documents together, and so much for the bodies that wait before no more is
   // read of others.
   ParseQueue(int64_t limit, uint64_t mostWaiting) : _limit(limit), _mostWaiting(mostWaiting) {}

   // Does the work when there is room for the document, which is now or later on a pool thread. One
   // that is larger than the limit has its turn alone; a small one has none, and never waits. The
   // work may not throw.
   void Run(const SpooledBody& body, const Work& work);
   // Whether so much waits that no more is to be read of a body that will have to wait, too. Then
   // the work is done in the queue for bodies when there is less.
   bool HoldsUp(const SpooledBody& body, const std::function<void()>& work);

private:
   friend class ParseTurn;

   struct Waiting {
      std::shared_ptr<ParseTurn> turn;
      int64_t size;
      uint64_t bodyLength;
      std::function<void()> work;
   };

   // Begins the turn if there is room.
   bool Begin(ParseTurn& turn, int64_t size) TARVEX_REQUIRES(_mutex);
   void End(int64_t size);

   const int64_t _limit;
   const uint64_t _mostWaiting;
   const int32_t _forks = Platform::CountForks();
   Platform::Mutex _mutex;
   int64_t _size TARVEX_GUARDED_BY(_mutex) = 0;
   std::deque<Waiting> _waiting TARVEX_GUARDED_BY(_mutex);
   uint64_t _waitingLength TARVEX_GUARDED_BY(_mutex) = 0;
   std::vector<std::function<void()>> _heldUp TARVEX_GUARDED_BY(_mutex);
};

// That of the process.
ParseQueue* GetParseQueue();

}  // namespace Tarvex::Soap
