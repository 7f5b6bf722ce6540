#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>

#include "tarvex/core/logger.h"

namespace Tarvex::Service {

// For a line of the log that strangers can cause as often as they like: it has its level once a
// minute, so that it never pushes others out of the files. One for each reason, not for each
// client.
class RareLine {
public:
   // True once a minute.
   bool IsDue() {
      const int64_t now =
            std::chrono::steady_clock::now().time_since_epoch() / std::chrono::seconds(1);
      int64_t next = _next;
      return now >= next && _next.compare_exchange_strong(next, now + 60);
   }
   Logger::LogLevel GetLevel(Logger::LogLevel once, Logger::LogLevel otherwise) {
      return IsDue() ? once : otherwise;
   }

private:
   std::atomic<int64_t> _next{INT64_MIN};
};

}  // namespace Tarvex::Service
