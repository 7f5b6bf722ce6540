#pragma once

#include <functional>

#include "tarvex/http/client/connection_pool_impl.h"
#include "tarvex/pool/scheduled_item.h"

namespace Tarvex::Http {

// A connection that is being made. Cancelling closes what it has come to.
class HttpConnectionPoolImpl::PendingLayeredConnect : public ObjectImpl,
                                                      public System::ScheduledItemMixin {
public:
   // Whether there is something to cancel. A connect that has not begun yet is cancelled when it
   // does.
   bool Cancel() override;
   // Cancelling does nothing any more. False if it has been called before.
   bool Complete();
   // Replaces the action; ignored when the connect is complete.
   void SetCancelAction(std::function<void()> action);

private:
   Platform::Mutex _mutex;
   std::function<void()> _cancelAction TARVEX_GUARDED_BY(_mutex);
   bool _canceled TARVEX_GUARDED_BY(_mutex) = false;
   bool _complete TARVEX_GUARDED_BY(_mutex) = false;
};

// Whether Connect calls the host, which may take its time.
bool IsHostAsked(ConnectionSpec* spec);

// Connects layer by layer to where `spec` leads. Calls back once, on a pool thread. May throw why
// it can't be started.
void Connect(ConnectionSpec* spec, HttpConnectionPoolImpl::PendingLayeredConnect* attempt,
             const ConnectionCallback& callback);

}  // namespace Tarvex::Http
