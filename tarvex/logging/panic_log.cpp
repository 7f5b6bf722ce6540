#include "tarvex/logging/panic_log.h"

#include "tarvex/logging/log_output_impl.h"

namespace Tarvex::Service {

namespace {

LogOutputImpl* DefaultOutput() {
   return dynamic_cast<LogOutputImpl*>(GetDefaultLoggerSafe()->GetLogOutput());
}

// A byte may become four of them, a line feed seven.
constexpr size_t kLongestEscape = 7;
constexpr std::string_view kLineEnd = "\r\n";

}  // namespace

void HoldLogInPanic() {
   DefaultOutput()->HoldInPanic();
}

void ReleaseLogInPanic() {
   DefaultOutput()->ReleaseInPanic();
}

// Begins one now, since what formats a line allocates when it is first used.
PanicRecord::PanicRecord() {
   _text.reserve(kSize);
   Begin(Logger::kPanic);
}

void PanicRecord::Begin(Logger::LogLevel level) {
   static const std::map<std::string, std::string> kNoContext;
   _level = level;
   _next = 0;
   _text.clear();
   _prefix.Append(_text, level, GetDefaultLoggerSafe()->GetSubsystemName(), kNoContext);
}

void PanicRecord::Append(std::string_view text) {
   for (const char c : text) {
      if (_text.size() + kLongestEscape + kLineEnd.size() > kSize) {
         return;
      }
      AppendEscaped(_text, &c, 1);
   }
}

bool PanicRecord::WriteToNext() {
   if (!GetDefaultLoggerSafe()->IsLevel(_level)) {
      return false;
   }
   if (!_text.ends_with(kLineEnd)) {
      _text += kLineEnd;
   }
   return DefaultOutput()->WriteToNextInPanic({_level, 1, _text}, _next);
}

}  // namespace Tarvex::Service
