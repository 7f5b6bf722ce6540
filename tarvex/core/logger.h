#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <string>

#include "tarvex/core/object.h"
#include "tarvex/core/print_formatter.h"
#include "tarvex/core/reader_writer.h"

namespace Tarvex::Service {

class LogOutput;
class LogOutputImpl;
class LogWriter;

// A named source of log lines with a level. Loggers form trees: a child starts with its parent's
// level and writes to its parent's output. Any thread may log; use LogTo below. A record has been
// written when its call returns, except one that a writer or a formatted argument logs: that one
// follows the record in progress.
class TARVEX_API Logger : public ObjectImpl, public virtual Writer {
public:
   enum LogLevel : int32_t {
      kNone = 0,
      kQuiet = 1,
      kPanic = 2,
      kError = 3,
      kWarning = 4,
      kInfo = 5,
      kVerbose = 6,
      kTrivia = 7,
   };

   // The root that exists from the moment the library is loaded.
   static Logger* sDefaultLogger;

   Ref<Logger> CreateLogger(const std::string& name);
   Ref<Logger> CreateLogger(const char* name);
   void CreateLogger(const std::string& name, Ref<Logger>& out);

   LogLevel GetLevel() const { return _level.load(std::memory_order_relaxed); }
   void SetLevel(LogLevel level) { _level.store(level, std::memory_order_relaxed); }
   // Whether a record of this level is written.
   bool IsLevel(LogLevel level) const { return level <= GetLevel(); }
   const std::string& GetLevelByName() const;
   // False, with the level unchanged, when the text is no level name.
   bool SetLevelByName(const std::string& name);

   const std::string& GetSubsystemName() const { return _name; }
   LogOutput* GetLogOutput() const;

   // One record of the calling thread: Begin, any number of writes, End. LogInternal does it all.
   void Begin(LogLevel level);
   void Write(const char* data, int32_t length) override;
   void Write(const char* text);
   void Write(const std::string& text);
   void End();
   // Closes all writers when called on a root; does nothing on a child.
   void Close() override;

   // Remembers that the calling thread passed `point`.
   void Trace(void* point);
   void PrintTrace(Writer* writer);
   void DumpTraceMem(Writer* writer);

private:
   friend Ref<Logger> CreateLogger(const std::map<std::string, Ref<LogWriter>>& writers,
                                   const char* name);

   Logger(const std::map<std::string, Ref<LogWriter>>& writers, const std::string& name,
          int32_t traceHistorySize);
   Logger(Logger* parent, const std::string& name);
   ~Logger() override;

   std::atomic<LogLevel> _level;
   const std::string _name;
   Ref<LogOutputImpl> _output;
   Ref<Logger> _parent;
};

// The default logger, made first if it does not exist.
TARVEX_API Logger* GetDefaultLoggerSafe();

// A child of the default logger.
TARVEX_API Ref<Logger> CreateLogger(const std::string& name);
TARVEX_API Ref<Logger> CreateLogger(const char* name);

TARVEX_API bool GetLogLevelByName(const std::string& name, Logger::LogLevel& level);
// The level named, or the default. `where` (a configuration key, say) is named in the log line
// about an unknown name; null and an empty name log nothing.
TARVEX_API Logger::LogLevel ToLogLevel(const std::string& name, Logger::LogLevel defaultLevel,
                                       const char* where);

// A logger for static storage: a child of the default logger, made at load.
class TARVEX_API StaticLogger {
public:
   explicit StaticLogger(const char* name);
   StaticLogger(const char* name, Logger::LogLevel level);
   StaticLogger(const StaticLogger&) = delete;
   StaticLogger& operator=(const StaticLogger&) = delete;

   operator Logger*() const { return _logger; }
   Logger* operator->() const { return _logger; }

private:
   Logger* _logger;  // never released: threads log until the process ends
};

// Writes one record and never throws. Does not test the logger's level: LogTo does.
TARVEX_API void LogInternal(Logger* logger, Logger::LogLevel level, const char* text);
TARVEX_API void LogInternal(Logger* logger, Logger::LogLevel level, const char* format,
                            const PrintFormatter* arguments, size_t count);

// Writes one record when the logger's level admits it: the text as it stands, or a format and its
// arguments.
template <typename... Arguments>
void LogTo(Logger* logger, Logger::LogLevel level, const char* format,
           const Arguments&... arguments) {
   if (!logger->IsLevel(level)) {
      return;
   }
   if constexpr (sizeof...(Arguments) == 0) {
      LogInternal(logger, level, format);
   } else {
      const auto wrapped = Detail::WrapArguments(arguments...);
      LogInternal(logger, level, format, wrapped.items, sizeof...(Arguments));
   }
}

// The same on the default logger.
template <typename... Arguments>
void LogDefault(Logger::LogLevel level, const char* format, const Arguments&... arguments) {
   LogTo(GetDefaultLoggerSafe(), level, format, arguments...);
}

// Items that stand in the prefix of every line of the calling thread. An empty value removes the
// item. Returns the previous value.
TARVEX_API std::string SetLogContext(const std::string& key, const std::string& value);
TARVEX_API std::string GetLogContext(const std::string& key);
TARVEX_API void GetLogContextItems(std::map<std::string, std::string>& items);

// The component name in every line's prefix; "-" until it is set.
TARVEX_API const char* GetLogComponentName();

}  // namespace Tarvex::Service
