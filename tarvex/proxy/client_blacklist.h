#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>

#include "tarvex/core/logger.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Http {

// The addresses whose connections a proxy hangs up at once, for a while. Any thread may use it.
class ClientBlacklist {
public:
   using Time = std::chrono::steady_clock::time_point;

   // A period below 1 lists nobody.
   ClientBlacklist(Service::Logger* logger, std::chrono::microseconds period)
         : _logger(logger), _period(period) {}

   std::chrono::microseconds GetPeriod() const { return _period; }

   void Add(const std::string& address, Time now);
   // How often the address has been hung up on before, if it has to be again.
   std::optional<int64_t> HangUp(const std::string& address, Time now);

private:
   struct Entry {
      Time expiry;
      int64_t hangUps = 0;
   };

   void LogRemoval(const std::string& address, const Entry& entry) const;

   const Ref<Service::Logger> _logger;
   const std::chrono::microseconds _period;
   Platform::Mutex _mutex;
   std::unordered_map<std::string, Entry> _entries TARVEX_GUARDED_BY(_mutex);
};

}  // namespace Tarvex::Http
