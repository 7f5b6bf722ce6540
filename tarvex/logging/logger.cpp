/*
 * Connects loggers to the calling thread's record state and to an output. Begin, Write and End
 * build one record in that state, and End sends it to the logger's output; LogInternal wraps the
 * three so that exceptions stay inside. A root logger makes an output, while its children share it
 * under names and levels of their own. Loggers register with the log manager when they are built
 * and leave it when they are destroyed.
 */
#include "tarvex/core/logger.h"

#include <cstring>

#include "tarvex/logging/log_header.h"
#include "tarvex/logging/log_level.h"
#include "tarvex/logging/log_manager_impl.h"
#include "tarvex/logging/log_output_impl.h"
#include "tarvex/logging/log_thread_state.h"
#include "tarvex/system/thread.h"

namespace Tarvex::Service {

namespace {

constexpr int32_t kTraceHistorySize = 1024;

// The most that is read of a text that may lack its end.
constexpr size_t kMaxTextLength = 4 * 1024 * 1024;

}  // namespace

constinit Logger* Logger::sDefaultLogger = nullptr;

Logger::Logger(const std::map<std::string, Ref<LogWriter>>& writers, const std::string& name,
               int32_t traceHistorySize)
      : _level(kVerbose), _name(name), _output(new LogOutputImpl(writers, traceHistorySize)) {
   LogManagerImpl::Get().RegisterLogger(this, nullptr);
}

Logger::Logger(Logger* parent, const std::string& name)
      : _level(kVerbose), _name(name), _output(parent->_output), _parent(parent) {
   LogManagerImpl::Get().RegisterLogger(this, parent);
}

Logger::~Logger() {
   Close();
   LogManagerImpl::Get().UnregisterLogger(this);
}

Ref<Logger> Logger::CreateLogger(const std::string& name) {
   return new Logger(this, name);
}

Ref<Logger> Logger::CreateLogger(const char* name) {
   return new Logger(this, name);
}

void Logger::CreateLogger(const std::string& name, Ref<Logger>& out) {
   out = CreateLogger(name);
}

const std::string& Logger::GetLevelByName() const {
   return GetLogLevelName(GetLevel());
}

bool Logger::SetLevelByName(const std::string& name) {
   LogLevel level;
   if (!GetLogLevelByName(name, level)) {
      return false;
   }
   SetLevel(level);
   return true;
}

LogOutput* Logger::GetLogOutput() const {
   return _output.Get();
}

void Logger::Begin(LogLevel level) {
   LogThreadState::Get().Begin(level, _name);
}

// Find, not Get: text without a Begin on this thread has no record to go to, and so needs no
// state. The text joins the innermost open record, whichever logger began it.
void Logger::Write(const char* data, int32_t length) {
   LogThreadState* const state = LogThreadState::Find();
   if (state && length > 0) {
      state->Append(data, length);
   }
}

void Logger::Write(const char* text) {
   // Cut at 4 MiB, the length always fits an int32_t.
   Write(text, static_cast<int32_t>(strnlen(text, kMaxTextLength)));
}

void Logger::Write(const std::string& text) {
   Write(text.data(), static_cast<int32_t>(text.size()));
}

void Logger::End() {
   if (LogThreadState* const state = LogThreadState::Find()) {
      state->End(_output.Get());
      // May delete what state points to, so nothing may use it afterwards.
      LogThreadState::Settle();
   }
}

void Logger::Close() {
   // A child shares its root's output, and closing it there would cut off the other loggers. The
   // destructor relies on this, too.
   if (!_parent) {
      _output->CloseAll();
   }
}

void Logger::Trace(void* point) {
   _output->GetTraceHistory()->Record(System::GetThreadId(), reinterpret_cast<uintptr_t>(point));
}

void Logger::PrintTrace(Writer* writer) {
   WriteLogHeader(writer);
   _output->GetTraceHistory()->DumpRecent(writer);
}

void Logger::DumpTraceMem(Writer* writer) {
   WriteLogHeader(writer);
   _output->GetTraceHistory()->DumpAll(writer);
}

Ref<Logger> CreateLogger(const std::string& name) {
   return GetDefaultLoggerSafe()->CreateLogger(name);
}

Ref<Logger> CreateLogger(const char* name) {
   return GetDefaultLoggerSafe()->CreateLogger(name);
}

Ref<Logger> CreateLogger(const std::map<std::string, Ref<LogWriter>>& writers, const char* name) {
   return new Logger(writers, name, kTraceHistorySize);
}

Ref<Logger> CreateLogger(Writer* writer, const char* writerName, const char* loggerName) {
   // kTrivia lets the writer take whatever passes the logger's own level, which starts at
   // kVerbose.
   return CreateLogger({{writerName, CreateLogWriter(writer, Logger::kTrivia)}}, loggerName);
}

Ref<Logger> CreateLogger(SyslogWriter* writer, const char* writerName, const char* loggerName) {
   return CreateLogger({{writerName, CreateLogWriter(writer, Logger::kTrivia)}}, loggerName);
}

StaticLogger::StaticLogger(const char* name) {
   const Ref<Logger> logger = CreateLogger(name);
   // This reference is not given back here, and it keeps the raw pointer valid once the local Ref
   // is gone.
   logger->IncRef();
   _logger = logger.Get();
}

StaticLogger::StaticLogger(const char* name, Logger::LogLevel level) : StaticLogger(name) {
   _logger->SetLevel(level);
}

namespace {

// Whatever fails, the record ends and the caller notices nothing.
template <typename Function>
void WriteOneRecord(Logger* logger, Logger::LogLevel level, Function writeMessage) {
   try {
      logger->Begin(level);
   } catch (...) {
      // Nothing was opened, and an End would close the record of an outer call instead.
      return;
   }
   try {
      writeMessage();
   } catch (...) {
   }
   // Runs after a failed message as well: what was formatted until then is written, and no record
   // stays open to hold back later ones.
   try {
      logger->End();
   } catch (...) {
   }
}

}  // namespace

void LogInternal(Logger* logger, Logger::LogLevel level, const char* text) {
   WriteOneRecord(logger, level, [&] { logger->Write(text); });
}

void LogInternal(Logger* logger, Logger::LogLevel level, const char* format,
                 const PrintFormatter* arguments, size_t count) {
   WriteOneRecord(logger, level, [&] { Detail::PrintInternal(logger, format, arguments, count); });
}

}  // namespace Tarvex::Service
