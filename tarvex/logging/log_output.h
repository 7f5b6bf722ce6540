#pragma once

#include <cstdint>
#include <string>

#include "tarvex/logging/log_writer.h"

namespace Tarvex::Service {

class TraceHistory;

// Hands every record of a tree of loggers to its writers, in the order of their names. A call
// returns when the text has been written.
class TARVEX_API LogOutput : public virtual Object {
public:
   // For the thread that holds the lock.
   virtual void WriteLocked(Logger::LogLevel level, const char* text, int32_t length) = 0;
   virtual void Write(Logger::LogLevel level, const char* text, int32_t length) = 0;
   virtual void CloseAll() = 0;
   virtual TraceHistory* GetTraceHistory() = 0;
   // AlreadyExistsException when the name is taken.
   virtual void AddLogWriter(const std::string& name, LogWriter* writer) = 0;
   // Leaves the writer open. False, with `removed` unchanged, when the name is absent.
   virtual bool RemoveLogWriter(const std::string& name, Ref<LogWriter>& removed) = 0;
   // Keeps the records of other threads out. A thread may lock again, and log.
   virtual void Lock() = 0;
   virtual void Unlock() = 0;
};

}  // namespace Tarvex::Service
