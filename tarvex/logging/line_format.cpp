/*
 * Builds the parts of a log line that surround and protect its message: the prefix, the escaping
 * of text, and the place to cut a buffer that is too full. The settings are a snapshot behind one
 * atomic pointer. Setters copy it, change the copy and publish that, while readers load the
 * pointer without a lock. LinePrefix remembers the address of the snapshot its texts were made
 * from, so a new address tells it to make them again.
 */
#include "tarvex/logging/line_format.h"

#include <array>
#include <atomic>
#include <cstring>

#include "tarvex/core/exception.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/logging/log_level.h"
#include "tarvex/logging/log_settings.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/system/clock.h"
#include "tarvex/system/date_time.h"
#include "tarvex/system/thread.h"

namespace Tarvex::Service {

namespace {

constinit std::atomic<const LogLineSettings*> currentSettings{nullptr};
constinit std::atomic<bool> usesFastPath{true};

// The lock spans the copy and the publishing, so two setters at once cannot lose each other's
// change. Readers see the copy only after change has run, and if change throws, the old settings
// stay in force.
template <typename Function>
void ChangeSettings(Function change) {
   static constinit Platform::Mutex mutex;
   const Platform::MutexLock hold(mutex);
   auto* changed = new LogLineSettings(GetLogLineSettings());
   // Old snapshots stay allocated because readers may still hold references to them. It also means
   // that no address is used twice, which the comparison in LinePrefix::Append depends on.
   changed->previous = currentSettings;
   change(*changed);
   currentSettings = changed;
}

// Whether a byte stands for itself.
constexpr std::array<bool, 256> kIsPlain = [] {
   // Bytes from 0x80 up count as plain, so UTF-8 text passes unchanged. The line feed does not,
   // since AppendEscaped must stop at it.
   std::array<bool, 256> plain{};
   for (int c = 0; c < 256; ++c) {
      plain[c] = c == 0 || c == '\t' || c == '\r' || (c >= ' ' && c != 0x7F);
   }
   return plain;
}();

}  // namespace

const LogLineSettings& GetLogLineSettings() {
   // Allocated and never freed, so the defaults remain readable while the process ends. The first
   // change copies from them.
   static const LogLineSettings& standard = *new LogLineSettings;
   const LogLineSettings* settings = currentSettings.load(std::memory_order_acquire);
   return settings ? *settings : standard;
}

void SetLogComponentName(const std::string& name) {
   if (name.empty()) {
      throw InvalidArgumentException(
            "Component name is empty string. Must be 1-48 USASCII characters.");
   }
   if (name.size() > 48) {
      throw InvalidArgumentException(
            "Component name is longer than 48 bytes. Must be 1-48 USASCII characters.");
   }
   ChangeSettings([&](LogLineSettings& settings) { settings.componentName = name; });
}

// The pointer stays valid after a later change of name, as the snapshot that owns the text is
// kept.
const char* GetLogComponentName() {
   return GetLogLineSettings().componentName.c_str();
}

// Longer identifiers are cut to 15 bytes without an error. With a name of at most 48 bytes and a
// thread id of at most 20 characters, the component text needs at most 99 bytes, within the 128
// that LinePrefix reserves.
void SetLoggerIdentifier(const std::string& identifier) {
   ChangeSettings(
         [&](LogLineSettings& settings) { settings.originator = identifier.substr(0, 15); });
}

void SetUseOldLogPrefix(bool use) {
   ChangeSettings([&](LogLineSettings& settings) { settings.useOldPrefix = use; });
}

void AddLogContextUpdateCallback(
      const std::function<void(const std::string&, const std::string&)>& callback) {
   ChangeSettings(
         [&](LogLineSettings& settings) { settings.contextCallbacks.push_back(callback); });
}

void SetUsingLogFastPath(bool use) {
   usesFastPath = use;
}

bool IsUsingLogFastPath() {
   return usesFastPath.load(std::memory_order_relaxed);
}

// Copies runs of plain bytes in one go and stops only at bytes that need replacing. The byte 0x1B
// splits into 1 and 11 and becomes the four characters \x1b.
void AppendEscaped(std::string& out, const char* text, size_t length) {
   const char* const end = text + length;
   while (true) {
      const char* run = text;
      while (text != end && kIsPlain[static_cast<uint8_t>(*text)]) {
         ++text;
      }
      out.append(run, text);
      if (text == end) {
         return;
      }
      const auto c = static_cast<uint8_t>(*text++);
      if (c == '\n') {
         out += "\r\n--> ";
      } else {
         const char escape[] = {'\\', 'x', kLowerHexDigits[c >> 4], kLowerHexDigits[c & 15]};
         out.append(escape, sizeof escape);
      }
   }
}

// Needs a room of at least 1, since room - 1 would wrap at 0. Take "ab\r\n--> c\r\nde": with room
// 12 the line feed at 10 is followed by "de", so the cut is at 11. With room 9 the only line feed,
// at 3, is followed by an arrow, so the fallback cuts at 4, between two lines of one record. With
// room 3 there is none, and the cut is at 3.
size_t FindCut(std::string_view text, size_t room) {
   const size_t lineEnd = text.rfind('\n', room - 1);
   for (size_t end = lineEnd; end != 0 && end != text.npos; end = text.rfind('\n', end - 1)) {
      if (!text.substr(end + 1).starts_with("--> ")) {  // the record goes on
         return end + 1;
      }
   }
   return lineEnd == text.npos ? room : lineEnd + 1;
}

// Only the milliseconds are formatted for each line; date, clock and zone are made again when the
// second changes. Flooring keeps the remainder within 0 to 999, so three digits are enough: 7
// becomes "007".
void LinePrefix::AppendTime(std::string& out) {
   using namespace std::chrono;
   const auto now = floor<milliseconds>(system_clock::now());
   const auto second = floor<seconds>(now);
   if (second != _second) {
      const System::DateTime time =
            System::DateTimeFromUtc(microseconds(second.time_since_epoch()).count(), true);
      char date[16];
      char clock[16];
      time.ToShortStringDate(date, sizeof date);
      time.ToShortStringTime(clock, sizeof clock);
      // Drops the three millisecond digits but keeps the point before them, ready for the fresh
      // digits.
      _secondText.assign(date).append("T").append(clock, strlen(clock) - 3);
      _zoneText = time.ToShortStringBias();
      // Set last, so that texts left half made by an exception are not taken for current ones.
      _second = second;
   }
   const auto milliseconds = static_cast<int32_t>((now - second).count());
   const char digits[] = {static_cast<char>('0' + milliseconds / 100),
                          static_cast<char>('0' + milliseconds / 10 % 10),
                          static_cast<char>('0' + milliseconds % 10)};
   out += _secondText;
   out.append(digits, sizeof digits);
   out += _zoneText;
}

void LinePrefix::MakeThreadTexts(const LogLineSettings& settings) {
   _threadId = System::GetThreadId();
   _threadText = std::to_string(_threadId);
   // Pads to five digits, so 42 becomes "00042"; longer ids stay whole.
   if (_threadText.size() < 5) {
      _threadText.insert(0, 5 - _threadText.size(), '0');
   }
   _componentText.assign(" ").append(settings.componentName).append("[").append(_threadText);
   _componentText.append("] [").append(settings.originator).append("@32473 sub=");
   _settings = &settings;
}

// The cached texts depend on the settings and the thread id, so a change of either makes them
// again. After the time, the new form reads " info -[01234] [Originator@32473 sub=Default] " and
// the old one " [01234 info 'Default'] ". Context items go before the closing bracket, in the
// order of their keys.
void LinePrefix::Append(std::string& out, Logger::LogLevel level, const std::string& subsystem,
                        const std::map<std::string, std::string>& context) {
   const LogLineSettings& settings = GetLogLineSettings();
   if (&settings != _settings || System::GetThreadId() != _threadId) {
      MakeThreadTexts(settings);
   }
   AppendTime(out);
   if (settings.useOldPrefix) {
      out += " [";
      out += _threadText;
      out += ' ';
      out += GetLogLevelName(level);
      out += " '";
      out += subsystem;
      out += '\'';
   } else {
      out += ' ';
      out += GetLogLevelName(level);
      out += _componentText;
      out += subsystem;
   }
   for (const auto& [key, value] : context) {
      out += ' ';
      out += key;
      out += '=';
      AppendEscaped(out, value.data(), value.size());
   }
   out += "] ";
}

}  // namespace Tarvex::Service
