#include "tarvex/proxy/client_blacklist.h"

namespace Tarvex::Http {

using Platform::MutexLock;

void ClientBlacklist::LogRemoval(const std::string& address, const Entry& entry) const {
   LogTo(_logger.Get(), Service::Logger::kInfo,
         "Removing stream with peer %1 from blacklist after %2 hangups", address, entry.hangUps);
}

void ClientBlacklist::Add(const std::string& address, Time now) {
   if (_period.count() < 1 || address.empty()) {
      return;
   }
   const MutexLock lock(_mutex);
   // Most addresses never come back, and nobody else removes them.
   std::erase_if(_entries, [&](const auto& item) {
      const bool expired = item.second.expiry < now && item.first != address;
      if (expired) {
         LogRemoval(item.first, item.second);
      }
      return expired;
   });
   _entries[address].expiry = now + _period;
}

std::optional<int64_t> ClientBlacklist::HangUp(const std::string& address, Time now) {
   const MutexLock lock(_mutex);
   const auto found = _entries.find(address);
   if (found == _entries.end()) {
      return std::nullopt;
   }
   if (found->second.expiry >= now) {
      return found->second.hangUps++;
   }
   for (const auto& [listed, entry] : _entries) {
      LogRemoval(listed, entry);
   }
   _entries.clear();
   return std::nullopt;
}

}  // namespace Tarvex::Http
