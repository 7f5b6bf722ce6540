#pragma once

#include <atomic>
#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <cstdint>

namespace Tarvex::System {

// Gives the memory that a burst of work has left free back to the system, so that the process does
// not look as if it leaked: once, when the pool has fallen idle, and on a thread that nobody waits
// for. Any thread may call it. It lives as long as the service.
class BurstMemory {
public:
   // A worker reports each time that it has run so many items.
   static constexpr int32_t kItemsPerReport = 256;
   static constexpr std::chrono::seconds kInterval{10};

   explicit BurstMemory(boost::asio::io_context& service,
                        std::chrono::milliseconds interval = kInterval)
         : _interval(interval), _timer(service) {}

   void Report() {
      _reports.fetch_add(1, std::memory_order_relaxed);
      if (!_isWatching.load(std::memory_order_relaxed) && !_isWatching.exchange(true)) {
         StartTimer();
      }
   }

private:
   // In one interval: 800 items a second are a burst, and with 200 the pool is as good as idle.
   static constexpr int32_t kBurstReports = 32;
   static constexpr int32_t kIdleReports = 8;

   void StartTimer();
   void Look();

   const std::chrono::milliseconds _interval;
   std::atomic<int32_t> _reports{0};  // since the last look
   // The timer runs. Whoever sets this has the rest for himself.
   std::atomic<bool> _isWatching{false};
   bool _hasSeenBurst = false;
   boost::asio::steady_timer _timer;
};

}  // namespace Tarvex::System
