#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tarvex/logging/log_output.h"
#include "tarvex/logging/record_queue.h"
#include "tarvex/logging/trace_history.h"
#include "tarvex/platform/fork.h"

namespace Tarvex::Service {

// One thread at a time writes. Those that come meanwhile leave their records in the queue; the
// writing thread joins them to one text for each destination, so that many records share one system
// call, and then wakes their threads.
class LogOutputImpl final : public ObjectImpl,
                            public virtual LogOutput,
                            private Platform::ForkAware {
public:
   LogOutputImpl(const std::map<std::string, Ref<LogWriter>>& writers, int32_t traceHistorySize);

   void WriteLocked(Logger::LogLevel level, const char* text, int32_t length) override;
   void Write(Logger::LogLevel level, const char* text, int32_t length) override;
   void CloseAll() override;
   TraceHistory* GetTraceHistory() override { return _traceHistory.Get(); }
   void AddLogWriter(const std::string& name, LogWriter* writer) override;
   bool RemoveLogWriter(const std::string& name, Ref<LogWriter>& removed) override;
   void Lock() override;
   void Unlock() override;

   // Writes a record that is not to be parked. Never throws.
   void WriteRecord(const LogRecord& record);
   // Writes even if another thread does not give up its turn.
   void WriteInPanic(const LogRecord& record);

   // For panic_log.h.
   void HoldInPanic();
   void ReleaseInPanic();
   bool WriteToNextInPanic(const LogRecord& record, size_t& next);

private:
   struct Destination {
      explicit Destination(LogWriter* log);
      Ref<LogWriter> writer;
      bool takesJoinedRecords;
   };
   using Destinations = std::map<std::string, Destination>;

   struct Hold {
      explicit Hold(LogOutputImpl* held) : output(held) { output->Lock(); }
      ~Hold() { output->Unlock(); }
      LogOutputImpl* output;
   };

   ~LogOutputImpl() override;

   bool TryHoldForFork() override;
   void ReleaseAfterFork() override { EndTurn(); }
   void ResetInForkedChild(bool wasHeld) override;

   static void Close(const Destinations& destinations);

   bool IsMyTurn() const;
   void BeginTurn();
   void EndTurn();
   // False when another thread does not give up its turn.
   bool TryBeginTurnInPanic();

   void WriteToAll(const LogRecord& record, bool lockWriters = true);
   void WriteTakenToAll();
   // False when there is no memory for the joined text.
   bool WriteTakenJoined(LogWriter* writer, size_t& joinedCount);

   RecordQueue _queue;
   std::atomic<const void*> _owner{nullptr};  // identifies the thread whose turn it is
   int32_t _depth = 0;
   uint64_t _brokenInPanic = 0;  // destinations that a panic does not come back from, a bit each

   // Replaced, never changed: a writer may remove itself while it is written to.
   std::shared_ptr<const Destinations> _destinations;
   // For the thread whose turn it is: what it writes in one go.
   std::vector<RecordQueue::Entry*> _taken;
   std::string _joined;

   const Ref<TraceHistory> _traceHistory;
};

}  // namespace Tarvex::Service
