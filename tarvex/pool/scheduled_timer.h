#pragma once

#include <atomic>
#include <boost/asio/io_context.hpp>
#include <boost/asio/steady_timer.hpp>

#include "tarvex/pool/scheduled_item.h"

namespace Tarvex::System {

// A call that runs on its queue once a delay has passed. Cancelling and running exclude each other.
class ScheduledTimer : public ObjectImpl, public ScheduledItemMixin {
public:
   // Takes the empty item over, which is posted when the time has come. The delay is in
   // microseconds.
   static Ref<ScheduledItem> Start(boost::asio::io_context& service, WorkItem* item,
                                   const Functor<void, ScheduledItem*>& callback, int64_t delay);

   bool Cancel() override;

private:
   ScheduledTimer(boost::asio::io_context& service, WorkItem* item)
         : _timer(service), _item(item) {}

   void Expire();

   boost::asio::steady_timer _timer;
   std::atomic<WorkItem*> _item;  // taken by whoever comes first: the time or the cancellation
};

}  // namespace Tarvex::System
