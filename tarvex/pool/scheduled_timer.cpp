#include "tarvex/pool/scheduled_timer.h"

#include <algorithm>
#include <chrono>

#include "tarvex/pool/work_item.h"

namespace Tarvex::System {

namespace {

// A century: what a clock with nanoseconds can still add up.
constexpr int64_t kMaxDelay = int64_t{100} * 366 * 24 * 3600 * 1'000'000;

}  // namespace

Ref<ScheduledItem> ScheduledTimer::Start(boost::asio::io_context& service, WorkItem* item,
                                         const Functor<void, ScheduledItem*>& callback,
                                         int64_t delay) {
   Ref<ScheduledTimer> timer(new ScheduledTimer(service, item));
   item->callback = [timer, callback] { callback(timer.Get()); };
   timer->_timer.expires_after(std::chrono::microseconds(std::min(delay, kMaxDelay)));
   timer->_timer.async_wait([timer](const boost::system::error_code&) { timer->Expire(); });
   return timer;
}

void ScheduledTimer::Expire() {
   if (WorkItem* item = _item.exchange(nullptr)) {
      const Ref<WorkQueue> queue = item->queue;
      queue->PostItem(item);
   }
}

bool ScheduledTimer::Cancel() {
   WorkItem* item = _item.exchange(nullptr);
   if (!item) {
      return false;
   }
   _timer.cancel();
   FreeWorkItem(item);
   return true;
}

}  // namespace Tarvex::System
