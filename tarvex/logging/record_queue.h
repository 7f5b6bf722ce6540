#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "tarvex/core/logger.h"

namespace Tarvex::Service {

// A finished record, its line end included.
struct LogRecord {
   Logger::LogLevel level;
   int32_t number;  // 1, or more for one that was logged while a record of the thread was written
   std::string_view text;
};

// Who may write to an output: one thread at a time, in the order in which they came. The one whose
// turn it is can take the records of those that wait, write them together with its own, and send
// their threads home.
class RecordQueue {
public:
   // One waiting thread. Lives on its stack.
   class Entry {
   public:
      // Without a record the thread wants the turn for itself.
      explicit constexpr Entry(const LogRecord* record = nullptr) : _record(record) {}
      const LogRecord* GetRecord() const { return _record; }

   private:
      friend class RecordQueue;

      enum State : int32_t { kWaiting, kSleeping, kWritten, kMyTurn };

      // The entry may be gone as soon as its thread sees the new state. False, with the state
      // unchanged, when the thread sleeps: to wake it takes a system call.
      bool FinishAwake(State state);
      void FinishAsleep(State state);
      State Wait();

      const LogRecord* const _record;
      Entry* _next = nullptr;
      std::atomic<int32_t> _state{kWaiting};
   };

   // Returns when it is the caller's turn, or with false when another thread has written the
   // entry's record.
   bool Enter(Entry& entry);
   // Takes the turn if it is free.
   bool TryEnter();
   // Gives the turn to the thread that has waited longest.
   void Leave();

   // Makes the turn free and forgets who waits. For the one thread of a forked process.
   void Reset();

   // For the thread whose turn it is: adds the records that wait, up to a limit of the total size
   // of all and as long as the vector need not grow.
   void Take(std::vector<Entry*>& entries, size_t maxSize);
   // Sends home the threads whose records were taken, but adds those that sleep to a list for Wake.
   // To wake a thread takes longer than to write its record, so it is done when the turn is over.
   static void Finish(const std::vector<Entry*>& entries, Entry*& asleep);
   static void Wake(Entry* asleep);

private:
   void CollectArrivals();

   // Null when the turn is free; the newest arrival, or a mark when there is none, when taken.
   std::atomic<Entry*> _arrivals{nullptr};
   // The threads that came before those, oldest first. Only for the thread whose turn it is.
   Entry* _first = nullptr;
   Entry* _last = nullptr;
};

}  // namespace Tarvex::Service
