#pragma once

#include <chrono>
#include <deque>
#include <functional>
#include <memory>

#include "tarvex/core/object.h"
#include "tarvex/core/op_id_scope.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Soap {

class BodyTurns;

// The right to read one large body. Ends when its last holder releases it.
class BodyTurn {
public:
   // The client has a time for each piece of its body that is read.
   BodyTurn(BodyTurns* turns, std::chrono::microseconds timeout)
         : _turns(turns), _timeout(timeout) {}
   BodyTurn(const BodyTurn&) = delete;
   BodyTurn& operator=(const BodyTurn&) = delete;
   ~BodyTurn();

   // So much has come, after a time in which the reader did nothing but wait for it. Returns
   // whether the turn goes on: not for a client that is too slow while others wait.
   [[nodiscard]] bool Advance(int32_t count, std::chrono::steady_clock::duration waited);

private:
   const Ref<BodyTurns> _turns;
   const std::chrono::microseconds _timeout;
   // Of the piece that is being read.
   int64_t _count = 0;
   std::chrono::steady_clock::duration _waited{0};
};

// Bounds how many large bodies are read at a time, since each may become a document as large as the
// settings allow; the others wait without a thread. Any thread may call it.
class BodyTurns : public ObjectImpl {
public:
   using Work = std::function<void(std::shared_ptr<BodyTurn> turn)>;

   // How many have their turn at a time.
   explicit BodyTurns(int32_t limit) : _limit(limit) {}

   // Runs the work on a pool thread, when its turn comes. A negative time-out is none.
   void Post(std::chrono::microseconds timeout, const Work& work);

private:
   friend class BodyTurn;

   struct Waiting {
      std::chrono::microseconds timeout;
      Work work;
      Service::OpId opId;
   };

   void Start(std::chrono::microseconds timeout, const Work& work);
   void End();
   bool IsAnybodyWaiting() const;

   const int32_t _limit;
   mutable Platform::Mutex _mutex;
   std::deque<Waiting> _waiting TARVEX_GUARDED_BY(_mutex);
   int32_t _running TARVEX_GUARDED_BY(_mutex) = 0;
};

// Those of the process.
BodyTurns* GetBodyTurns();

}  // namespace Tarvex::Soap
