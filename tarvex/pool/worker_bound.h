#pragma once

#include <atomic>
#include <cstdint>

namespace Tarvex::System {

// Bounds the workers of all pools together that are started because others wait: half of the
// threads that the system lets the process have, at most 10,000. The other half is for commands,
// for look-ups of names and for core dumps.
class WorkerBound {
public:
   // A worker, for as long as it lives.
   class Worker {
   public:
      Worker() { sWorkers.fetch_add(1, std::memory_order_relaxed); }
      Worker(const Worker&) = delete;
      Worker& operator=(const Worker&) = delete;
      ~Worker() { sWorkers.fetch_sub(1, std::memory_order_relaxed); }
   };

   // With so many more that are about to come.
   static bool IsReached(int32_t starting) {
      return sWorkers.load(std::memory_order_relaxed) + starting >=
             sMost.load(std::memory_order_relaxed);
   }
   // Asks the system for its limit. It may be changed while the process runs.
   static void Update();

private:
   static std::atomic<int32_t> sWorkers;
   static std::atomic<int32_t> sMost;
};

}  // namespace Tarvex::System
