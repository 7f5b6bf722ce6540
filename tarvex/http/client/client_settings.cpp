/*
 * Holds what the HTTP clients of the process share: two texts, each behind its own mutex, and a
 * read time-out in an atomic. The time-out starts with the mark for not settled, -2.
 * GetClientReadTimeout gives that mark too, until a time is set or SettleClientReadTimeout has
 * run.
 */
#include "tarvex/http/client/client_settings.h"

#include <atomic>
#include <limits>

#include "tarvex/core/read_setting.h"
#include "tarvex/http/client/client_settings_impl.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Http {

namespace {

constexpr int64_t kNoTimeout = -1;
constexpr int64_t kNotSettled = -2;
constexpr int64_t kDefaultTimeoutSeconds = 300;
constexpr int64_t kMicrosPerSecond = 1'000'000;

// A text that is never destroyed, since threads may send requests until the process ends.
class TextSetting {
public:
   explicit TextSetting(const char* defaultText) : _default(defaultText) { Set(nullptr); }

   void Set(const char* text) {
      const Platform::MutexLock lock(_mutex);
      _text = text ? text : _default;
   }
   std::string Get() {
      // Covers the copy that is returned, so a Set in another thread can't change the text while
      // it is copied.
      const Platform::MutexLock lock(_mutex);
      return _text;
   }

private:
   const char* const _default;
   Platform::Mutex _mutex;
   std::string _text TARVEX_GUARDED_BY(_mutex);
};

TextSetting& HttpVersion() {
   static auto& setting = *new TextSetting("HTTP/1.1");
   return setting;
}

TextSetting& UserAgentHeader() {
   static auto& setting = *new TextSetting("User-Agent: Ostrel-client/6.5.0\r\n");
   return setting;
}

std::atomic<int64_t> readTimeout{kNotSettled};

}  // namespace

void SetHttpVersion(const char* version) {
   HttpVersion().Set(version);
}

void SetUserAgentHeader(const char* header) {
   UserAgentHeader().Set(header);
}

void SetClientReadTimeout(int64_t timeoutMicros) {
   readTimeout = timeoutMicros;
}

std::string GetHttpVersion() {
   return HttpVersion().Get();
}

std::string GetUserAgentHeader() {
   return UserAgentHeader().Get();
}

int64_t GetClientReadTimeout() {
   return readTimeout;
}

void SettleClientReadTimeout(Service::Config::View* view) {
   if (readTimeout != kNotSettled) {
      return;
   }
   const auto seconds = Service::ReadSetting<int64_t>(
         view, "tarvex/http/defaultClientReadTimeoutSeconds", kDefaultTimeoutSeconds);
   // The upper bound keeps the product below from overflowing. 300 seconds become 300,000,000; 0,
   // a negative or a too large number becomes no limit.
   const bool isTime =
         seconds > 0 && seconds <= std::numeric_limits<int64_t>::max() / kMicrosPerSecond;
   int64_t expected = kNotSettled;
   // Stores only if the time-out is still not settled, so a SetClientReadTimeout that came during
   // the reading wins.
   readTimeout.compare_exchange_strong(expected, isTime ? seconds * kMicrosPerSecond : kNoTimeout);
}

}  // namespace Tarvex::Http
