#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>

#include "tarvex/core/logger.h"
#include "tarvex/logging/line_format.h"
#include "tarvex/logging/record_queue.h"

namespace Tarvex::Service {

class LogOutputImpl;

// What one thread needs to log: the records that it is writing down and the items of its context.
//
// A record that the thread begins while another one of it is unfinished, because a writer or a
// formatted argument logs, is parked and written after that one: a thread that writes to one
// destination never waits for another. In a panicking process nothing is parked, since there may be
// no after.
class LogThreadState {
public:
   // The calling thread's, made on first need.
   static LogThreadState& Get();
   // Null when the thread has none.
   static LogThreadState* Find();
   // Ends each use: once nothing is in progress on the thread, writes what was parked. A thread
   // that has detached then gives its state up at once, since nobody else would.
   static void Settle();
   // For a thread that detaches. It may still log.
   static void Release();

   // The record in progress.
   void Begin(Logger::LogLevel level, const std::string& subsystem);
   void Append(const char* text, size_t length);
   void End(LogOutputImpl* output);

   // Writes, or parks, a text that is a record already.
   void Write(LogOutputImpl* output, Logger::LogLevel level, std::string_view text);
   void WriteParked();

   // Keeps records of this thread parked while a destination is busy with one of this number.
   class DestinationInUse {
   public:
      explicit DestinationInUse(int32_t number);
      DestinationInUse(const DestinationInUse&) = delete;
      DestinationInUse& operator=(const DestinationInUse&) = delete;
      ~DestinationInUse();

   private:
      LogThreadState& _state;
      const int32_t _outerNumber;
   };

   std::map<std::string, std::string> context;

private:
   struct OpenRecord {
      Logger::LogLevel level;
      int32_t number;
      std::string text;
   };
   struct ParkedRecord {
      Ref<LogOutputImpl> output;
      Logger::LogLevel level;
      int32_t number;
      std::string text;
   };

   bool IsBusy() const { return _openCount > 0 || _numberInUse > 0 || _writesParked; }
   int32_t NextNumber() const;
   void Submit(LogOutputImpl* output, const LogRecord& record, bool park);

   // The first _openCount are in progress, the innermost last; the others keep their memory.
   std::deque<OpenRecord> _open;
   size_t _openCount = 0;
   // The number of the record that a destination is writing on this thread; 0 for none.
   int32_t _numberInUse = 0;
   std::deque<ParkedRecord> _parked;
   bool _writesParked = false;
   LinePrefix _prefix;
};

}  // namespace Tarvex::Service
