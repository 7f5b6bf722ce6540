#include "tarvex/pool/timer_queue.h"

#include <algorithm>
#include <utility>

#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

namespace {

// A century: what a clock with nanoseconds can still add up.
constexpr int64_t kMaxDelay = int64_t{100} * 366 * 24 * 3600 * 1'000'000;

// How many items are taken at a time, so that nobody waits long for the lock.
constexpr int32_t kMaxDue = 200;

// Between two alarms at least: of many timers, those that are due within it go together.
constexpr std::chrono::microseconds kAlarmInterval{200};

}  // namespace

void TimerQueue::Add(DelayedItem& delayed, int64_t delay) {
   const auto time = Clock::now() + std::chrono::microseconds(std::min(delay, kMaxDelay));
   const Platform::MutexLock lock(_mutex);
   _heap.emplace_back();
   MoveUp(_heap.size() - 1, {time, &delayed});
   SetAlarm();
}

WorkItem* TimerQueue::Remove(DelayedItem& delayed) {
   const Platform::MutexLock lock(_mutex);
   return delayed._place == DelayedItem::kNowhere ? nullptr : TakeAt(delayed._place);
}

void TimerQueue::SetAlarm() {
   if (_heap.empty()) {
      return;
   }
   const Clock::time_point time = std::max(_heap.front().time, _lastAlarm + kAlarmInterval);
   if (time >= _alarmTime) {
      return;  // the alarm that comes first sets the next one
   }
   _alarmTime = time;
   _alarm.expires_at(time);
   _alarm.async_wait([this](const boost::system::error_code& error) {
      while (!error && PostDue()) {
      }
   });
}

bool TimerQueue::PostDue() {
   WorkItemList due;
   bool more;
   {
      const Platform::MutexLock lock(_mutex);
      _lastAlarm = Clock::now();
      while (!_heap.empty() && _heap.front().time <= _lastAlarm && due.GetSize() < kMaxDue) {
         due.Append(TakeAt(0));
      }
      more = due.GetSize() == kMaxDue;
      if (!more) {
         _alarmTime = Clock::time_point::max();
         SetAlarm();
      }
   }
   while (WorkItem* item = due.TakeFirst()) {
      PostToItsQueue(item);
   }
   return more;
}

void TimerQueue::Put(size_t place, const Entry& entry) {
   _heap[place] = entry;
   entry.delayed->_place = place;
}

void TimerQueue::MoveUp(size_t place, const Entry& entry) {
   while (place > 0 && entry.time < _heap[(place - 1) / 2].time) {
      const size_t parent = (place - 1) / 2;
      Put(place, _heap[parent]);
      place = parent;
   }
   Put(place, entry);
}

void TimerQueue::MoveDown(size_t place, const Entry& entry) {
   for (size_t child; (child = 2 * place + 1) < _heap.size(); place = child) {
      if (child + 1 < _heap.size() && _heap[child + 1].time < _heap[child].time) {
         ++child;
      }
      if (entry.time <= _heap[child].time) {
         break;
      }
      Put(place, _heap[child]);
   }
   Put(place, entry);
}

WorkItem* TimerQueue::TakeAt(size_t place) {
   DelayedItem* delayed = _heap[place].delayed;
   const Entry last = _heap.back();
   _heap.pop_back();
   if (last.delayed != delayed) {
      // The last entry fills the gap: it may belong above it or below.
      if (place > 0 && last.time < _heap[(place - 1) / 2].time) {
         MoveUp(place, last);
      } else {
         MoveDown(place, last);
      }
   }
   delayed->_place = DelayedItem::kNowhere;
   return delayed->_item;
}

}  // namespace Tarvex::System
