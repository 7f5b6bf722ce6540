#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>
#include <chrono>
#include <cstddef>
#include <vector>

#include "tarvex/platform/mutex.h"
#include "tarvex/pool/fair_scheduler.h"

namespace Tarvex::System {

// A work item that waits for its time. Whoever owns it keeps it in place while it waits.
class DelayedItem {
public:
   explicit DelayedItem(WorkItem* item) : _item(item) {}

private:
   friend class TimerQueue;
   static constexpr size_t kNowhere = static_cast<size_t>(-1);

   WorkItem* _item;
   size_t _place = kNowhere;  // in the timer queue's heap
};

// Posts work items to their queues when their time has come. All wait in one heap, and the I/O
// service has a single timer for the earliest of them: so a timer costs it nothing, and those that
// are due together are posted together. Any thread may call it. It lives as long as the service.
class TimerQueue {
public:
   explicit TimerQueue(boost::asio::io_context& service) : _alarm(service) {}

   // Microseconds, not negative. Takes over the work item until it is posted or taken back.
   void Add(DelayedItem& delayed, int64_t delay);
   // Takes the work item back. Null when it has been posted already, or taken.
   WorkItem* Remove(DelayedItem& delayed);

private:
   using Clock = std::chrono::steady_clock;

   struct Entry {
      Clock::time_point time;
      DelayedItem* delayed;
   };

   // Posts what is due. False when it was all; then the next alarm is set.
   bool PostDue();
   void SetAlarm() TARVEX_REQUIRES(_mutex);
   void Put(size_t place, const Entry& entry) TARVEX_REQUIRES(_mutex);
   void MoveUp(size_t place, const Entry& entry) TARVEX_REQUIRES(_mutex);
   void MoveDown(size_t place, const Entry& entry) TARVEX_REQUIRES(_mutex);
   WorkItem* TakeAt(size_t place) TARVEX_REQUIRES(_mutex);

   Platform::Mutex _mutex;
   std::vector<Entry> _heap TARVEX_GUARDED_BY(_mutex);  // the earliest first
   boost::asio::steady_timer _alarm TARVEX_GUARDED_BY(_mutex);
   // The latest time there is when it is not set.
   Clock::time_point _alarmTime TARVEX_GUARDED_BY(_mutex) = Clock::time_point::max();
   Clock::time_point _lastAlarm TARVEX_GUARDED_BY(_mutex){};
};

}  // namespace Tarvex::System
