#include "tarvex/system/rw_lock_holds.h"

#include <algorithm>

namespace Tarvex::System {

RWLockHolds& RWLockHolds::MakeForThisThread() {
   threadRecord.lockHolds = new RWLockHolds;
   DetachAtThreadEnd();
   return *threadRecord.lockHolds;
}

void RWLockHolds::ReleaseOfThisThread() {
   delete threadRecord.lockHolds;
   threadRecord.lockHolds = nullptr;
}

void RWLockHolds::Grow() {
   Entry* entries = new Entry[_capacity + 10];
   std::copy_n(_entries, _size, entries);
   delete[] _entries;
   _entries = entries;
   _capacity += 10;
}

}  // namespace Tarvex::System
