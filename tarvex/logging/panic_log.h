#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "tarvex/core/logger.h"
#include "tarvex/logging/line_format.h"

// The default logger for a process that panics. Its heap may be damaged or locked for ever, so what
// stands here gets by with memory set aside before.
namespace Tarvex::Service {

// For the thread that ends the process: waits a moment until nobody is in the midst of a record,
// and keeps all others out. After it the other threads can be halted without cutting a line.
void HoldLogInPanic();
void ReleaseLogInPanic();

// A record that is written to one destination after another. A destination may get stuck or crash:
// the thread then calls WriteToNext anew, and goes on behind it. Later records leave it out.
class PanicRecord {
public:
   PanicRecord();

   // What does not fit is left out.
   void Begin(Logger::LogLevel level);
   void Append(std::string_view text);
   // False when there was no further destination.
   bool WriteToNext();

private:
   static constexpr size_t kSize = 64 * 1024;

   std::string _text;
   LinePrefix _prefix;
   Logger::LogLevel _level = Logger::kNone;
   size_t _next = 0;
};

// Lets other threads finish what they are writing, within a second, and begin nothing more.
void FinishLogInPanic();

}  // namespace Tarvex::Service
