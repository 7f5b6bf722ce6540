/*
 * Hands records to one destination and settles what happens when that destination throws. Write
 * filters by level and calls the destination through its policy; an exception goes to
 * HandleFailure, which drops the text, raises SIGTRAP or ends the process. The three system log
 * functions just throw NotSupportedException.
 */
#include "tarvex/logging/log_writer.h"

#include <csignal>
#include <string_view>

#include "tarvex/core/exception.h"
#include "tarvex/lib/lock/mx_user.h"
#include "tarvex/logging/log_thread_state.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/panic_state.h"
#include "tarvex/system/exit.h"

namespace Tarvex {

void CreateSyslogWriter(Ref<SyslogWriter>&) {
   throw NotSupportedException();
}

bool InitSyslog(const std::string&, const std::string&) {
   throw NotSupportedException();
}

void DestroySyslog() {
   throw NotSupportedException();
}

namespace Service {

template <typename Destination, typename Policy>
std::string LogWriterImpl<Destination, Policy>::ToString() const {
   return _level == Logger::kNone ? std::string() : _writer->ToString();
}

template <typename Destination, typename Policy>
void LogWriterImpl<Destination, Policy>::Write(Logger::LogLevel level, const char* text,
                                               int32_t length) {
   // Levels rise with detail: a writer at kWarning takes a warning and turns kInfo away.
   if (level > _level) {
      return;
   }
   try {
      Policy::Write(_writer.Get(), level, text, length);
   } catch (...) {
      HandleFailure();
   }
}

template <typename Destination, typename Policy>
void LogWriterImpl<Destination, Policy>::Close() {
   // HandleFailure comes here while its thread may already hold the mutex from BeginWrite, which
   // works because the mutex is recursive.
   const std::lock_guard hold(_mutex);
   _writer->Close();
}

template <typename Destination, typename Policy>
void LogWriterImpl<Destination, Policy>::HandleFailure() {
   // A dying process has its reasons to log, and only these writers to log to.
   if (_failureAction == LogFailureAction::kContinue || Platform::IsPanicking()) {
      return;
   }
   if (_failureAction == LogFailureAction::kBreak) {
      std::raise(SIGTRAP);
      return;
   }
   // There may be no other log.
   constexpr std::string_view kWhy =
         "A log cannot be written: the process ends, as log/rolloverFailureAction has it.\n";
   size_t done = 0;
   Platform::WriteFile(2, kWhy.data(), kWhy.size(), done);
   // From here on records go straight to the other writers: why this one failed, to begin with.
   MXUser_SetInPanic();
   try {
      Close();
   } catch (...) {
   }
   // What the writer logged before it threw is parked behind the record being written, and the
   // process would end before that record is done.
   LogThreadState::Get().WriteParked();
   System::TerminateAfterExitHook();
}

// The member definitions stand in this file, so other files can link against these two forms only.
template class LogWriterImpl<Writer, LogWriteNoLevel>;
template class LogWriterImpl<SyslogWriter, LogWriteWithLevel>;

Ref<PlainLogWriter> CreateLogWriter(Writer* writer, Logger::LogLevel level) {
   return new PlainLogWriter(writer, level);
}

Ref<LeveledLogWriter> CreateLogWriter(SyslogWriter* writer, Logger::LogLevel level) {
   return new LeveledLogWriter(writer, level);
}

}  // namespace Service
}  // namespace Tarvex
