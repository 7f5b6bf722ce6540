/*
 * Hands out a bounded number of turns: Post starts work at once while fewer than the limit run,
 * and queues it otherwise. The work shares ownership of its BodyTurn, whose destructor calls End,
 * which starts the oldest waiting work or gives up the place.
 */
#include "tarvex/soap/body_turns.h"

#include "tarvex/core/process_pool.h"

namespace Tarvex::Soap {

using Platform::MutexLock;

BodyTurn::~BodyTurn() {
   _turns->End();
}

// Time adds up until 262,144 bytes have come, then both start again. After 200,000 bytes in 20 s
// and 100,000 in 5 s more, the count of 300,000 clears both, and the turn goes on even with a
// time-out of 22 s.
bool BodyTurn::Advance(int32_t count, std::chrono::steady_clock::duration waited) {
   constexpr int64_t kPiece = 262'144;
   _count += count;
   _waited += waited;
   if (_count >= kPiece) {
      _count = 0;
      _waited = {};
   }
   return _timeout.count() < 0 || _waited <= _timeout || !_turns->IsAnybodyWaiting();
}

void BodyTurns::Post(std::chrono::microseconds timeout, const Work& work) {
   {
      const MutexLock lock(_mutex);
      if (_running >= _limit) {
         _waiting.push_back({timeout, work, Service::GetOpId()});
         return;
      }
      ++_running;
   }
   Start(timeout, work);
}

void BodyTurns::Start(std::chrono::microseconds timeout, const Work& work) {
   auto turn = std::make_shared<BodyTurn>(this, timeout);
   // While it waits for its client, others may run in its place. It ends before the work does.
   System::GetProcessPool()->GetIoQueue()->Post(
         [work, turn = std::move(turn)]() mutable { work(std::move(turn)); });
}

void BodyTurns::End() {
   Waiting next;
   {
      const MutexLock lock(_mutex);
      // With nobody waiting the place is given up; otherwise it passes to the next work, and
      // `_running` stays as it is.
      if (_waiting.empty()) {
         --_running;
         return;
      }
      next = std::move(_waiting.front());
      _waiting.pop_front();
   }
   // This thread may carry the id of the work that has just ended, so the one saved in Post is set
   // before Start.
   const Service::OpIdScope opId(next.opId);
   Start(next.timeout, next.work);
}

bool BodyTurns::IsAnybodyWaiting() const {
   const MutexLock lock(_mutex);
   return !_waiting.empty();
}

BodyTurns* GetBodyTurns() {
   // Never released: requests may run until the process ends.
   static BodyTurns* const turns = [] {
      constexpr int32_t kMost = 64;
      auto* const created = new BodyTurns(kMost);
      created->IncRef();
      return created;
   }();
   return turns;
}

}  // namespace Tarvex::Soap
