#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>

#include "tarvex/core/object.h"
#include "tarvex/core/op_id_scope.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Soap {

// Keeps most threads of the pool free of work that waits for clients: only a few pieces of it run
// at a time, the others wait without a thread. Any thread may call it.
class ThreadTurns : public ObjectImpl {
public:
   using Work = std::function<void(std::shared_ptr<void> turn)>;

   // How many may run now.
   explicit ThreadTurns(const std::function<int32_t()>& limit) : _limit(limit) {}

   // Runs the work on a pool thread, when its turn comes. The turn ends when its holders release
   // it.
   void Post(const Work& work);

private:
   void Start(const Work& work);
   void End();

   const std::function<int32_t()> _limit;
   Platform::Mutex _mutex;
   struct Waiting {
      Work work;
      Service::OpId opId;
   };
   std::deque<Waiting> _waiting TARVEX_GUARDED_BY(_mutex);
   int32_t _running TARVEX_GUARDED_BY(_mutex) = 0;
};

// Those of the application's pool: a third of its workers.
ThreadTurns* GetThreadTurns();

}  // namespace Tarvex::Soap
