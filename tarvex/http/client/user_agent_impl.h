/*
 * Binds the spec of one server, a cookie store and a connection pool into an agent. Prepare makes
 * a helper of each request, and the progress of the request is kept there, while the calls about
 * connections go to the pool with the spec to name the server. The three references are const, so
 * no call changes the agent itself.
 */
#pragma once

#include "tarvex/http/client/user_agent.h"

namespace Tarvex::Http {

class UserAgentImpl : public ObjectImpl, public virtual UserAgent {
public:
   class AsyncSendRequestHelper;  // pending_request.h

   UserAgentImpl(ConnectionSpec* spec, CookieStore* store, HttpConnectionPool* pool)
         : _spec(spec), _cookieStore(store), _pool(pool) {}

   void SendRequest(ClientRequest* request, Ref<ClientResponse>& out) override;
   void AsyncSendRequest(ClientRequest* request, const ResponseCallback& callback,
                         Ref<PendingRequestItem>& out) override;
   void WaitForResponse(PendingRequestItem* item, Ref<ClientResponse>& out) override;
   void TimedWaitForResponse(PendingRequestItem* item, int64_t timeoutMicros,
                             Ref<ClientResponse>& out) override;
   void CloseIdleConnections() override { _pool->CloseIdleConnections(_spec.Get()); }
   HttpConnectionPool* GetConnectionPool() override { return _pool.Get(); }
   ConnectionSpec* GetConnectionSpec() override { return _spec.Get(); }
   CookieStore* GetCookieStore() override { return _cookieStore.Get(); }
   void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& local,
                       Ref<System::BindingInfo>& peer) override {
      _pool->GetBindingInfo(_spec.Get(), kind, local, peer);
   }

private:
   // Throws for a null request. The helper comes back not yet started, so that the caller can
   // store it first.
   Ref<AsyncSendRequestHelper> Prepare(ClientRequest* request, const ResponseCallback& callback);

   const Ref<ConnectionSpec> _spec;
   const Ref<CookieStore> _cookieStore;
   const Ref<HttpConnectionPool> _pool;
};

}  // namespace Tarvex::Http
