/*
 * Gives one thread at a time the turn to write records to the named destinations. WriteRecord
 * either gets the turn or leaves its record to the thread that has it, which works through the
 * queue in rounds and joins records for the destinations that allow it. Lock, the fork hooks and
 * changes to the destinations use the same turn, and _depth counts how often its thread has taken
 * it. In a panic a thread may give up waiting and write without the turn.
 */
#include "tarvex/logging/log_output_impl.h"

#include <algorithm>
#include <new>
#include <optional>

#include "tarvex/core/exception.h"
#include "tarvex/logging/log_settings.h"
#include "tarvex/logging/log_thread_state.h"
#include "tarvex/logging/panic_log.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/platform/thread.h"
#include "tarvex/system/thread_record.h"

namespace Tarvex::Service {

namespace {

// What threads share one write for, at most: a destination may keep no more at a time.
constexpr size_t kMaxJoinedSize = 32 * 1024;
// Reserved in the constructor, so that up to this many entries are collected without allocating in
// the middle of a write.
constexpr size_t kMaxTaken = 64;

// How often a thread writes for others before it passes the turn on and goes home.
constexpr int32_t kMaxRounds = 4;

// Holds a log writer for a scope.
class WriterHold {
public:
   explicit WriterHold(LogWriter* writer) : _writer(writer) { _writer->BeginWrite(); }
   WriterHold(const WriterHold&) = delete;
   WriterHold& operator=(const WriterHold&) = delete;
   ~WriterHold() { _writer->EndWrite(); }

private:
   LogWriter* _writer;
};

// How many threads are writing in a panicking process; the highest bit tells that it ends.
constinit std::atomic<uint32_t> panicWrites{0};
// Stands beside the count: with three threads still writing, the value is this bit plus 3, and
// FinishLogInPanic waits until the bit is left alone.
constexpr uint32_t kNoMorePanicWrites = 1u << 31;

class PanicWrite {
public:
   // Once the process is ending, the thread takes its count back, so as not to hold up
   // FinishLogInPanic, and sleeps here for good. The constructor then never returns and nothing
   // more is written.
   PanicWrite() {
      if (panicWrites.fetch_add(1) & kNoMorePanicWrites) {
         panicWrites.fetch_sub(1);
         for (;;) {
            Platform::Sleep(std::chrono::seconds(1));
         }
      }
   }
   PanicWrite(const PanicWrite&) = delete;
   PanicWrite& operator=(const PanicWrite&) = delete;
   ~PanicWrite() { panicWrites.fetch_sub(1); }
};

// The level is asked before the writer is held, so a writer that does not want the record is not
// locked for it. Without `lockWriter` the caller accepts that another thread may be in the middle
// of a write.
void WriteTo(LogWriter* writer, const LogRecord& record, bool lockWriter = true) {
   try {
      if (writer->IsLevel(record.level)) {
         std::optional<WriterHold> hold;
         if (lockWriter) {
            hold.emplace(writer);
         }
         writer->Write(record.level, record.text.data(), static_cast<int32_t>(record.text.size()));
      }
   } catch (...) {
      // The other writers still get it.
   }
}

}  // namespace

// A ring refuses texts that are longer than it is.
LogOutputImpl::Destination::Destination(LogWriter* log)
      : writer(log),
        takesJoinedRecords(dynamic_cast<PlainLogWriter*>(log) &&
                           !dynamic_cast<RingBufferWriter*>(log->GetWriter().Get())) {}

LogOutputImpl::LogOutputImpl(const std::map<std::string, Ref<LogWriter>>& writers,
                             int32_t traceHistorySize)
      : _traceHistory(new TraceHistory(traceHistorySize)) {
   auto destinations = std::make_shared<Destinations>();
   for (const auto& [name, writer] : writers) {
      destinations->emplace(name, Destination(writer.Get()));
   }
   _destinations = std::move(destinations);
   _taken.reserve(kMaxTaken);
}

LogOutputImpl::~LogOutputImpl() {
   Close(*_destinations);
}

void LogOutputImpl::Close(const Destinations& destinations) {
   {
      // The scope ends before Settle is called, so the mark is gone by then.
      const LogThreadState::DestinationInUse inUse(1);
      for (const auto& [name, destination] : destinations) {
         try {
            destination.writer->Close();
         } catch (...) {
            // The others are closed all the same.
         }
      }
   }
   LogThreadState::Settle();
}

bool LogOutputImpl::IsMyTurn() const {
   // Relaxed order is enough: a thread can find its own address here only if it stored it itself,
   // and any other value means the same to it.
   return _owner.load(std::memory_order_relaxed) == &System::threadRecord;
}

// The caller must have entered the queue. _depth needs no atomic, as it belongs to the thread that
// has the turn.
void LogOutputImpl::BeginTurn() {
   _owner.store(&System::threadRecord, std::memory_order_relaxed);
   _depth = 1;
}

void LogOutputImpl::EndTurn() {
   if (--_depth == 0) {
      // The owner is cleared before the queue is left. The other way round, this store could wipe
      // out the address of the next thread.
      _owner.store(nullptr, std::memory_order_relaxed);
      _queue.Leave();
   }
}

// Does not wait: false when another thread has the turn. Otherwise the hold counts as one more
// level, which ReleaseAfterFork or ResetInForkedChild takes off.
bool LogOutputImpl::TryHoldForFork() {
   if (IsMyTurn()) {
      ++_depth;
      return true;
   }
   if (!_queue.TryEnter()) {
      return false;
   }
   BeginTurn();
   return true;
}

// The threads that waited are not there.
void LogOutputImpl::ResetInForkedChild(bool wasHeld) {
   // Takes off the level that TryHoldForFork added. From a depth of 3 the child goes on with 2 and
   // enters the fresh queue again; from 1 it gets to 0 and the turn is free.
   _depth = wasHeld ? _depth - 1 : 0;
   _queue.Reset();
   if (_depth > 0) {
      _queue.TryEnter();
   } else {
      _owner = nullptr;
   }
}

void LogOutputImpl::Lock() {
   if (IsMyTurn()) {
      ++_depth;
      return;
   }
   // Carries no record: this thread wants the turn itself, not a write done by another.
   RecordQueue::Entry entry;
   _queue.Enter(entry);
   BeginTurn();
}

void LogOutputImpl::Unlock() {
   EndTurn();
   LogThreadState::Settle();
}

void LogOutputImpl::AddLogWriter(const std::string& name, LogWriter* writer) {
   const Hold hold(this);
   // The change is made on a copy. If the name is taken, the exception leaves the current map as
   // it was and Hold gives the turn back.
   auto changed = std::make_shared<Destinations>(*_destinations);
   if (!changed->emplace(name, Destination(writer)).second) {
      throw AlreadyExistsException();
   }
   _destinations = std::move(changed);
}

bool LogOutputImpl::RemoveLogWriter(const std::string& name, Ref<LogWriter>& removed) {
   const Hold hold(this);
   const auto found = _destinations->find(name);
   if (found == _destinations->end()) {
      return false;
   }
   // A reference of its own, since replacing the map below may destroy the entry that `found`
   // points to.
   const Ref<LogWriter> writer = found->second.writer;
   auto changed = std::make_shared<Destinations>(*_destinations);
   changed->erase(name);
   _destinations = std::move(changed);
   removed = writer;
   return true;
}

void LogOutputImpl::CloseAll() {
   std::shared_ptr<const Destinations> closed = std::make_shared<Destinations>();
   {
      const Hold hold(this);
      // Swapped under the turn but closed after it, so slow writers do not keep other threads
      // waiting. Those meanwhile log to an empty map.
      _destinations.swap(closed);
   }
   Close(*closed);
}

void LogOutputImpl::WriteLocked(Logger::LogLevel level, const char* text, int32_t length) {
   // Also keeps a negative length from becoming a huge size in the cast.
   if (length > 0) {
      WriteToAll({level, 1, {text, static_cast<size_t>(length)}});
   }
}

void LogOutputImpl::Write(Logger::LogLevel level, const char* text, int32_t length) {
   if (length > 0) {
      LogThreadState::Get().Write(this, level, {text, static_cast<size_t>(length)});
      LogThreadState::Settle();
   }
}

void LogOutputImpl::WriteRecord(const LogRecord& record) {
   // The thread has locked the output, or a writer logs while it is being written to. Queueing
   // would make the thread wait for itself.
   if (IsMyTurn()) {
      WriteToAll(record);
      return;
   }
   RecordQueue::Entry entry(&record);
   // False means that another thread has dealt with the record. Until then the entry and the
   // record stay on the waiting thread's side, so this call must not return earlier.
   if (!_queue.Enter(entry)) {
      return;
   }
   BeginTurn();
   RecordQueue::Entry* asleep = nullptr;
   _taken.assign(1, &entry);
   // The first round has the thread's own record and, on the fast path, those that wait. Later
   // rounds hold only records of others; without the fast path _taken stays empty and the second
   // round ends the loop.
   for (int32_t round = 0; round < kMaxRounds; ++round) {
      if (IsUsingLogFastPath()) {
         _queue.Take(_taken, kMaxJoinedSize);
      }
      if (_taken.empty()) {
         break;
      }
      WriteTakenToAll();
      RecordQueue::Finish(_taken, asleep);
      _taken.clear();
   }
   EndTurn();
   // Done after the turn has ended, so that the next writer does not wait for the waking.
   RecordQueue::Wake(asleep);
}

void FinishLogInPanic() {
   // From here on PanicWrite lets no new thread through. The loop then gives those already writing
   // about a second, 1000 times 1 ms.
   panicWrites.fetch_or(kNoMorePanicWrites);
   // This thread may itself have failed while it was writing.
   for (int32_t i = 0; i < 1000 && panicWrites != kNoMorePanicWrites; ++i) {
      Platform::Sleep(std::chrono::milliseconds(1));
   }
}

void LogOutputImpl::WriteInPanic(const LogRecord& record) {
   const PanicWrite scope;
   if (IsMyTurn()) {
      WriteToAll(record);
      return;
   }
   if (!TryBeginTurnInPanic()) {
      // The thread that writes may never finish. Better a mixed line than none.
      WriteToAll(record, false);
      return;
   }
   WriteToAll(record);
   EndTurn();
}

// Tries for as long as the platform allows another attempt. On success the caller owes an EndTurn.
bool LogOutputImpl::TryBeginTurnInPanic() {
   while (!_queue.TryEnter()) {
      if (!Platform::MayRetryInPanic()) {
         return false;
      }
   }
   BeginTurn();
   return true;
}

// The turn may not be had. WriteToNextInPanic therefore asks IsMyTurn and leaves the writers' own
// locks out if it is not.
void LogOutputImpl::HoldInPanic() {
   if (!IsMyTurn()) {
      TryBeginTurnInPanic();
   }
}

void LogOutputImpl::ReleaseInPanic() {
   if (IsMyTurn()) {
      _depth = 1;  // what the thread had begun before it failed is over
      EndTurn();
   }
}

bool LogOutputImpl::WriteToNextInPanic(const LogRecord& record, size_t& next) {
   const Destinations& destinations = *_destinations;
   if (next >= destinations.size()) {
      return false;
   }
   // A thread that comes back here has crashed in the destination that is marked.
   const uint64_t mark = uint64_t{1} << (next % 64);
   // `next` moves on before the write, so a caller that returns after a crash in this writer
   // continues with the following one.
   LogWriter* const writer = std::next(destinations.begin(), next++)->second.writer.Get();
   if (!(_brokenInPanic & mark)) {
      // Set during the write and cleared after it, so it stays set if the write never returns, and
      // later passes skip this destination. Index 2 has the bit of value 4; index 64 shares the
      // bit of index 0.
      _brokenInPanic |= mark;
      WriteTo(writer, record, IsMyTurn());
      _brokenInPanic &= ~mark;
   }
   return true;
}

void LogOutputImpl::WriteToAll(const LogRecord& record, bool lockWriters) {
   const LogThreadState::DestinationInUse inUse(record.number);
   // Keeps this map alive for the loop even if a writer removes itself and the member is replaced.
   const std::shared_ptr<const Destinations> destinations = _destinations;
   for (const auto& [name, destination] : *destinations) {
      WriteTo(destination.writer.Get(), record, lockWriters);
   }
}

void LogOutputImpl::WriteTakenToAll() {
   if (_taken.size() == 1) {
      WriteToAll(*_taken[0]->GetRecord());
      return;
   }
   // The batch is marked with the highest number among its records.
   int32_t number = 1;
   for (const RecordQueue::Entry* entry : _taken) {
      number = std::max(number, entry->GetRecord()->number);
   }
   const LogThreadState::DestinationInUse inUse(number);
   const std::shared_ptr<const Destinations> destinations = _destinations;
   // Shared by the destinations in this loop, so that a joined text can serve several of them.
   size_t joinedCount = 0;
   for (const auto& [name, destination] : *destinations) {
      // One by one if the destination takes no joined text or there was no memory to build it.
      if (!destination.takesJoinedRecords ||
          !WriteTakenJoined(destination.writer.Get(), joinedCount)) {
         for (const RecordQueue::Entry* entry : _taken) {
            WriteTo(destination.writer.Get(), *entry->GetRecord());
         }
      }
   }
}

bool LogOutputImpl::WriteTakenJoined(LogWriter* writer, size_t& joinedCount) {
   // A destination takes the records up to its level, so equal numbers mean the same records.
   size_t count = 0;
   LogRecord joined{Logger::kNone, 1, {}};
   for (const RecordQueue::Entry* entry : _taken) {
      const Logger::LogLevel level = entry->GetRecord()->level;
      if (writer->IsLevel(level)) {
         ++count;
         // The highest level that the writer accepted, so the joined text passes the level check
         // in WriteTo again.
         joined.level = std::max(joined.level, level);
      }
   }
   // If two destinations in a row take 3 of 5 records, the second reuses the text. One that takes
   // all 5 has it built anew.
   if (count != joinedCount) {
      // Reset before building: if memory runs out halfway, the next destination does not mistake
      // the partial text for a complete one.
      joinedCount = 0;
      _joined.clear();
      try {
         for (const RecordQueue::Entry* entry : _taken) {
            if (writer->IsLevel(entry->GetRecord()->level)) {
               _joined += entry->GetRecord()->text;
            }
         }
      } catch (const std::bad_alloc&) {
         return false;
      }
      joinedCount = count;
   }
   if (count > 0) {
      joined.text = _joined;
      WriteTo(writer, joined);
   }
   return true;
}

}  // namespace Tarvex::Service
