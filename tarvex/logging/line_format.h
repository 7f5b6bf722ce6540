#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/core/logger.h"

namespace Tarvex::Service {

// The settings of log_settings.h. Each change makes a new one and keeps the old ones, so that any
// thread may read without a lock.
struct LogLineSettings {
   std::string componentName = "-";
   std::string originator = "Originator";
   bool useOldPrefix = false;
   std::vector<std::function<void(const std::string&, const std::string&)>> contextCallbacks;
   const LogLineSettings* previous = nullptr;
};

const LogLineSettings& GetLogLineSettings();

// Appends text as it stands in records: control characters show as \x1b, and what follows a line
// feed begins with an arrow, so that no text passes for a line of the log.
void AppendEscaped(std::string& out, const char* text, size_t length);

// Where to part records for which there is not enough room: behind the last one that fits, else
// behind the last line, else where the room ends.
size_t FindCut(std::string_view text, size_t room);

// Writes the prefixes of one thread's lines. Keeps the parts that rarely change as text.
class LinePrefix {
public:
   LinePrefix() {
      // Enough for any: then a panic can write one without the heap.
      _secondText.reserve(32);
      _componentText.reserve(128);
   }

   void Append(std::string& out, Logger::LogLevel level, const std::string& subsystem,
               const std::map<std::string, std::string>& context);

private:
   void AppendTime(std::string& out);
   void MakeThreadTexts(const LogLineSettings& settings);

   std::chrono::sys_seconds _second = std::chrono::sys_seconds::min();
   std::string _secondText;  // 2024-05-06T12:00:00.
   std::string _zoneText;

   const LogLineSettings* _settings = nullptr;
   int64_t _threadId = 0;       // changes when the process forks
   std::string _threadText;     // 01234
   std::string _componentText;  //  -[01234] [Originator@32473 sub=
};

}  // namespace Tarvex::Service
