/*
 * Keeps a running total of what the shares report and makes threads wait when it passes the limit.
 * One share may then grow alone until it is removed or runs out of time, and the first in line is
 * the next to do so. The state is under one mutex, and a condition variable wakes the waiters.
 */
#include "tarvex/soap/parse_memory.h"

#include "tarvex/core/exception.h"
#include "tarvex/lib/report/wait_scope.h"

namespace Tarvex::Soap {

using Platform::Deadline;
using Platform::MutexLock;

void ParseMemory::Update(ParseShare& share, int64_t size, bool isSmall) {
   {
      const MutexLock lock(_mutex);
      Count(share, size);
      if (share._isLate) {
         throw TimeoutException("Others wait for the memory that this request takes");
      }
      if (isSmall || MayGoOn(share)) {
         return;
      }
   }
   Ref<System::Stream> late;
   {
      const WaitScope wait;
      const MutexLock lock(_mutex);
      Wait(share);
      // Taken out under the mutex but closed after its release, so that closing holds up no other
      // share.
      late.Swap(_late);
   }
   if (late) {
      late->Close();
   }
}

void ParseMemory::Remove(ParseShare& share) {
   const MutexLock lock(_mutex);
   if (_alone == &share) {
      _alone = nullptr;
   }
   Count(share, 0);
   _changed.NotifyAll();
}

void ParseMemory::Count(ParseShare& share, int64_t size) {
   _size += size - share._size;
   if (size < share._size && !_waiting.empty()) {
      _changed.NotifyAll();
   }
   share._size = size;
}

bool ParseMemory::MayGoOn(ParseShare& share) {
   if (_size > _limit && !_alone && _waiting.empty()) {
      _alone = &share;
   }
   return _size <= _limit || _alone == &share;
}

void ParseMemory::Wait(ParseShare& share) {
   // The clock starts with the first waiter; time spent alone while nobody waits does not count.
   if (_waiting.empty()) {
      _end = Deadline(_longest);
   }
   _waiting.push_back(&share);
   while (_size > _limit && _alone != &share) {
      if (!_alone && _waiting.front() == &share) {
         _alone = &share;
         _end = Deadline(_longest);
      } else if (!_changed.WaitUntil(_mutex, _end) && _end.IsOver()) {
         // Another waiter may have set a new end meanwhile, hence the second test above. The late
         // share learns of it at its next Update, which throws.
         if (_alone) {
            _alone->_isLate = true;
            _late = _alone->_client;
            _alone = nullptr;
         }
         _end = Deadline(_longest);
         _changed.NotifyAll();
      }
   }
   std::erase(_waiting, &share);
   _changed.NotifyAll();  // another one is the first now
}

ParseMemory* GetParseMemory() {
   // Never released: threads parse until the process ends.
   static ParseMemory* const memory = [] {
      constexpr int64_t kLimit = 256 << 20;
      auto* const created = new ParseMemory(kLimit, std::chrono::minutes(1));
      created->IncRef();
      return created;
   }();
   return memory;
}

}  // namespace Tarvex::Soap
