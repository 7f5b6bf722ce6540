#pragma once

#include <list>

#include "tarvex/core/op_id_scope.h"
#include "tarvex/http/client/connecting.h"
#include "tarvex/http/client/connection_pool_impl.h"
#include "tarvex/pool/scheduled_item.h"
#include "tarvex/system/clock.h"

namespace Tarvex::Http {

// A request for a connection. Calls back once.
class HttpConnectionPoolImpl::PendingConnectionRequest : public ObjectImpl,
                                                         public virtual PendingRequestItem,
                                                         public System::ScheduledItemMixin {
public:
   PendingConnectionRequest(HttpConnectionPoolImpl* pool, ConnectionSpec* spec,
                            const ConnectionCallback& callback)
         : _pool(pool), _spec(spec), _callback(callback) {}

   // Has no effect on a request that has got its connection. One that is being made for it is given
   // up, and its failure reaches the callback.
   bool Cancel(Exception* reason) override;
   bool Cancel() override { return Cancel(nullptr); }

   ConnectionSpec* GetSpec() const { return _spec.Get(); }
   PendingLayeredConnect& GetConnect() { return *_connect; }
   const Service::OpId& GetOpId() const { return _opId; }
   int64_t GetStart() const { return _start; }

   void Complete(System::Stream* stream, Exception* error);
   // The same as a work item of the pool, which takes the exception over.
   void PostComplete(System::Stream* stream, Exception* error);

private:
   friend class HttpConnectionPoolImpl;

   const Ref<HttpConnectionPoolImpl> _pool;
   const Ref<ConnectionSpec> _spec;
   const Service::OpId _opId = Service::GetOpId();
   const int64_t _start = System::GetMonotonicTime();
   const Ref<PendingLayeredConnect> _connect{new PendingLayeredConnect};
   ConnectionCallback _callback;  // used by whoever takes the request out of the queue
   // Its place in the queue. Guarded by the pool's lock.
   std::list<Ref<PendingConnectionRequest>>::iterator _position;
   bool _queued = false;
};

}  // namespace Tarvex::Http
