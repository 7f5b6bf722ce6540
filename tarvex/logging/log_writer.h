#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <new>
#include <string>

#include "tarvex/core/logger.h"
#include "tarvex/core/reader_writer.h"
#include "tarvex/platform/fork.h"

namespace Tarvex {

// A writer that wants each record's level, for a host's system log. The library brings none.
class TARVEX_API SyslogWriter : public virtual Writer {
public:
   using Writer::Write;
   virtual void Write(int32_t level, const char* data, int32_t length) = 0;
};

// These throw NotSupportedException.
TARVEX_API void CreateSyslogWriter(Ref<SyslogWriter>& out);
TARVEX_API bool InitSyslog(const std::string& name, const std::string& facility);
TARVEX_API void DestroySyslog();

namespace Service {

// One destination of an output's records, with a level of its own. Between BeginWrite and EndWrite
// it belongs to the calling thread, which may nest them.
class TARVEX_API LogWriter : public virtual Object {
public:
   // Gets whole records, the line end included.
   virtual void Write(Logger::LogLevel level, const char* text, int32_t length) = 0;
   virtual void Close() = 0;
   virtual Ref<Writer> GetWriter() = 0;
   virtual bool IsLevel(Logger::LogLevel level) = 0;
   virtual void BeginWrite() = 0;
   virtual void EndWrite() = 0;
};

// What a log writer does when its destination throws.
enum class LogFailureAction : int32_t {
   kContinue = 0,  // drops the text
   kBreak = 1,     // stops in the debugger
   kAbort = 2,     // closes the writer and ends the process with code 255
};

struct LogWriteNoLevel {
   static void Write(Writer* writer, Logger::LogLevel, const char* text, int32_t length) {
      writer->Write(text, length);
   }
};

struct LogWriteWithLevel {
   static void Write(SyslogWriter* writer, Logger::LogLevel level, const char* text,
                     int32_t length) {
      writer->Write(level, text, length);
   }
};

// Its text form is that of its destination, and empty at level none.
template <typename Destination, typename Policy>
class TARVEX_API LogWriterImpl final : public ObjectImpl,
                                       public virtual LogWriter,
                                       private Platform::ForkAware {
public:
   LogWriterImpl(Destination* writer, Logger::LogLevel level) : _writer(writer), _level(level) {}

   // Set it before the writer is added to an output.
   void SetFailureAction(LogFailureAction action) { _failureAction = action; }

   std::string ToString() const override;
   void Write(Logger::LogLevel level, const char* text, int32_t length) override;
   void Close() override;
   Ref<Writer> GetWriter() override { return Ref<Writer>(_writer.Get()); }
   bool IsLevel(Logger::LogLevel level) override { return level <= _level; }
   void BeginWrite() override { _mutex.lock(); }
   void EndWrite() override { _mutex.unlock(); }

private:
   void HandleFailure();
   void ResetInForkedChild(bool) override { new (&_mutex) std::recursive_mutex; }

   std::recursive_mutex _mutex;
   const Ref<Destination> _writer;
   const Logger::LogLevel _level;
   LogFailureAction _failureAction = LogFailureAction::kContinue;
};

using PlainLogWriter = LogWriterImpl<Writer, LogWriteNoLevel>;
using LeveledLogWriter = LogWriterImpl<SyslogWriter, LogWriteWithLevel>;

TARVEX_API Ref<PlainLogWriter> CreateLogWriter(Writer* writer, Logger::LogLevel level);
TARVEX_API Ref<LeveledLogWriter> CreateLogWriter(SyslogWriter* writer, Logger::LogLevel level);

// A root logger with its own output over these writers.
TARVEX_API Ref<Logger> CreateLogger(const std::map<std::string, Ref<LogWriter>>& writers,
                                    const char* name);
// The same over one writer that gets every level.
TARVEX_API Ref<Logger> CreateLogger(Writer* writer, const char* writerName, const char* loggerName);
TARVEX_API Ref<Logger> CreateLogger(SyslogWriter* writer, const char* writerName,
                                    const char* loggerName);

}  // namespace Service
}  // namespace Tarvex
