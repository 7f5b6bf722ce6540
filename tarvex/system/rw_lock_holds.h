#pragma once

#include <cstdint>

#include "tarvex/system/reader_slots.h"
#include "tarvex/system/thread_record.h"

namespace Tarvex::System {

// How often the thread holds each reader-writer lock for reading. An entry exists exactly while it
// does. Few locks are held at once and the newest is asked for most, so a search from the end beats
// any index.
class RWLockHolds {
public:
   struct Entry {
      const void* lock;
      ReaderSlots::Slot* slot;  // null when the lock counts the hold itself
      int32_t count;
   };

   RWLockHolds(const RWLockHolds&) = delete;
   RWLockHolds& operator=(const RWLockHolds&) = delete;

   // The calling thread's table, made on first use.
   static RWLockHolds& OfThisThread() {
      return threadRecord.lockHolds ? *threadRecord.lockHolds : MakeForThisThread();
   }
   // Frees the calling thread's table. It is made anew should the thread read again.
   static void ReleaseOfThisThread();

   // Null without an entry. An entry moves when others are added and removed.
   Entry* Find(const void* lock) {
      for (Entry* entry = _entries + _size; entry != _entries;) {
         if ((--entry)->lock == lock) [[likely]] {
            return entry;
         }
      }
      return nullptr;
   }

   // With a count of 1.
   Entry* Add(const void* lock) {
      if (_size == _capacity) [[unlikely]] {
         Grow();
      }
      _entries[_size] = {lock, nullptr, 1};
      return &_entries[_size++];
   }

   void Remove(Entry* entry) {
      --_size;
      for (; entry != _entries + _size; ++entry) {
         *entry = entry[1];
      }
   }

   const ReaderSlots& Slots() const { return _slots; }

private:
   RWLockHolds() { Grow(); }
   ~RWLockHolds() { delete[] _entries; }

   static RWLockHolds& MakeForThisThread();
   void Grow();

   const ReaderSlots _slots;
   int32_t _capacity = 0;
   int32_t _size = 0;
   Entry* _entries = nullptr;
};

}  // namespace Tarvex::System
