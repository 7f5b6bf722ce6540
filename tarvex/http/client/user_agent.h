#pragma once

#include <cstdint>
#include <typeinfo>

#include "tarvex/http/client/client_request.h"
#include "tarvex/http/client/client_response.h"
#include "tarvex/http/client/connection_pool.h"
#include "tarvex/http/message/cookie.h"

namespace Tarvex::Http {

// Sends requests to one server. Any thread may call, and any number of requests may be under way:
// those for which the pool has no connection (20 to a server, unless set otherwise) wait for one,
// without a limit. An answer keeps its connection until it is closed or released: to read it to the
// end is not enough. The log warns of a request that has waited for 10 s.
//
// A request is sent once more when its connection fails before the first write has completed, and
// never after that. There is no limit to the time that a server takes to begin its answer but that
// of TimedWaitForResponse.
class TARVEX_API UserAgent : public virtual Object {
public:
   // The response and the exception belong to the request: take a reference, or clone, to keep
   // them. One of them is null.
   using ResponseCallback = Functor<void, Exception*, ClientResponse*, PendingRequestItem*>;

   // Waits for the head of the answer, whatever its status, or throws.
   virtual void SendRequest(ClientRequest* request, Ref<ClientResponse>& out) = 0;
   // The callback, which may be empty, runs exactly once, on a thread of the application's pool.
   // `out` is filled before that.
   virtual void AsyncSendRequest(ClientRequest* request, const ResponseCallback& callback,
                                 Ref<PendingRequestItem>& out) = 0;
   // For the items of AsyncSendRequest. A failed request throws its failure at every wait.
   virtual void WaitForResponse(PendingRequestItem* item, Ref<ClientResponse>& out) = 0;
   // Ends the request with TimeoutException when the time, in microseconds, has passed. -1 is no
   // limit.
   virtual void TimedWaitForResponse(PendingRequestItem* item, int64_t timeoutMicros,
                                     Ref<ClientResponse>& out) = 0;
   // Those to this server.
   virtual void CloseIdleConnections() = 0;
   // No reference is added by these.
   virtual HttpConnectionPool* GetConnectionPool() = 0;
   virtual ConnectionSpec* GetConnectionSpec() = 0;
   virtual CookieStore* GetCookieStore() = 0;
   // As HttpConnectionPool::GetBindingInfo.
   virtual void GetBindingInfo(const std::type_info& kind, Ref<System::BindingInfo>& local,
                               Ref<System::BindingInfo>& peer) = 0;
};

// With cookies of its own.
TARVEX_API void CreateHttpUserAgent(ConnectionSpec* spec, Ref<UserAgent>& out);
// All cookies of the store go with every request; null means no cookies.
TARVEX_API void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* store, Ref<UserAgent>& out);
// Null stands for the process's own pool.
TARVEX_API void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* store,
                                    HttpConnectionPool* pool, Ref<UserAgent>& out);

}  // namespace Tarvex::Http
