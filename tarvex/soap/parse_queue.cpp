/*
 * Starts work on large documents as their estimated sizes fit a common limit. Run does the work at
 * once or puts it in line, and the end of a turn starts those in line that now fit. When the
 * bodies in line take too much, HoldsUp stores the work of others too, which End lets go once the
 * line is shorter.
 */
#include "tarvex/soap/parse_queue.h"

#include <iterator>

#include "tarvex/core/process_pool.h"
#include "tarvex/platform/memory.h"

namespace Tarvex::Soap {

using Platform::MutexLock;

namespace {

constexpr int64_t kSmall = 8 << 20;

}  // namespace

void ParseTurn::End() {
   // The exchange gives the size back once, however many threads call this; a turn that has not
   // begun holds 0.
   const int64_t size = _size.exchange(0);
   if (size > 0 && _queue->_forks == Platform::CountForks()) {  // those who wait are the parent's
      _queue->End(size);
   }
}

bool ParseQueue::Begin(ParseTurn& turn, int64_t size) {
   // With nothing under way any size may begin. Under a limit of 256 MiB a document of 300 MiB
   // starts alone, and one of 8 MiB then waits, since 308 is more than 256.
   if (_size > 0 && _size + size > _limit) {
      return false;
   }
   _size += size;
   turn._size = size;
   return true;
}

void ParseQueue::Run(const SpooledBody& body, const Work& work) {
   const int64_t size = body.EstimateDocument();
   if (size < kSmall) {
      work(nullptr);
      return;
   }
   const auto turn = std::make_shared<ParseTurn>(this);
   {
      const MutexLock lock(_mutex);
      // Whoever finds others in line joins them even if there is room, or smaller documents could
      // keep overtaking a large one.
      if (!_waiting.empty() || !Begin(*turn, size)) {
         _waiting.push_back(
               {turn, size, body.GetLength(),
                MakeWaiting(System::GetProcessPool()->GetIoQueue(), [work, turn] { work(turn); })});
         _waitingLength += body.GetLength();
         return;
      }
   }
   work(turn);
}

bool ParseQueue::HoldsUp(const SpooledBody& body, const std::function<void()>& work) {
   if (body.EstimateDocument() < kSmall) {
      return false;
   }
   const MutexLock lock(_mutex);
   const bool holdsUp = _waitingLength >= _mostWaiting;
   if (holdsUp) {
      _heldUp.push_back(MakeWaiting(GetBodyQueue(), work));
   }
   return holdsUp;
}

void ParseQueue::End(int64_t size) {
   std::vector<std::function<void()>> next;
   {
      const MutexLock lock(_mutex);
      _size -= size;
      while (!_waiting.empty() && Begin(*_waiting.front().turn, _waiting.front().size)) {
         next.push_back(std::move(_waiting.front().work));
         _waitingLength -= _waiting.front().bodyLength;
         _waiting.pop_front();
      }
      if (_waitingLength < _mostWaiting) {
         next.insert(next.end(), std::move_iterator(_heldUp.begin()),
                     std::move_iterator(_heldUp.end()));
         _heldUp.clear();
      }
   }
   // Runs after the mutex is released, since work that comes back to this queue needs it.
   for (const auto& work : next) {
      work();
   }
}

ParseQueue* GetParseQueue() {
   // Never released: requests may run until the process ends.
   static ParseQueue* const queue = [] {
      Platform::LimitFreeMemory();
      constexpr int64_t kLimit = 256 << 20;
      auto* const created = new ParseQueue(kLimit, GetBodySpool()->GetLongestBody());
      created->IncRef();
      return created;
   }();
   return queue;
}

}  // namespace Tarvex::Soap
