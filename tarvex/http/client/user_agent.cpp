/*
 * Turns each request into a helper that carries it to its end, and builds the agents that do so.
 * Both ways of sending go through Prepare, which adds host and cookies. SendRequest then waits at
 * once, while AsyncSendRequest leaves the waiting to the caller. The Create functions fill in what
 * was left out, each calling the next.
 */
#include "tarvex/core/app_settings.h"
#include "tarvex/http/client/client_request_impl.h"
#include "tarvex/http/client/client_settings_impl.h"
#include "tarvex/http/client/pending_request.h"

namespace Tarvex::Http {

void UserAgentImpl::SendRequest(ClientRequest* request, Ref<ClientResponse>& out) {
   const Ref<AsyncSendRequestHelper> helper = Prepare(request, nullptr);
   helper->Start(true);
   out = helper->Wait(Platform::Deadline());
}

void UserAgentImpl::AsyncSendRequest(ClientRequest* request, const ResponseCallback& callback,
                                     Ref<PendingRequestItem>& out) {
   const Ref<AsyncSendRequestHelper> helper = Prepare(request, callback);
   // Set before Start, since the callback may run on another thread before this method returns.
   out = helper;
   helper->Start(false);
}

Ref<UserAgentImpl::AsyncSendRequestHelper> UserAgentImpl::Prepare(
      ClientRequest* request, const ResponseCallback& callback) {
   if (!request) {
      throw InvalidArgumentException();
   }
   std::string host = _spec->GetHostHeader();
   if (host.empty()) {
      host = "localhost";
   }
   std::string cookies;
   if (_cookieStore) {
      _cookieStore->FormatCookies(cookies);
   }
   if (auto* const own = dynamic_cast<ClientRequestImpl*>(request)) {
      own->SetSenderFields(host, cookies);
   } else {
      request->SetField("Host", host);
      // Without cookies the field is left out, not sent empty.
      if (!cookies.empty()) {
         request->SetField("Cookie", cookies);
      }
   }
   return Ref<AsyncSendRequestHelper>(new AsyncSendRequestHelper(
         _pool.Get(), _spec.Get(), _cookieStore.Get(), request, callback));
}

void UserAgentImpl::WaitForResponse(PendingRequestItem* item, Ref<ClientResponse>& out) {
   TimedWaitForResponse(item, -1, out);
}

void UserAgentImpl::TimedWaitForResponse(PendingRequestItem* item, int64_t timeoutMicros,
                                         Ref<ClientResponse>& out) {
   auto* const helper = dynamic_cast<AsyncSendRequestHelper*>(item);
   // The cast gives null for a null item and for one of another kind. Of the negative times -1
   // passes, as no limit, and -2 is refused.
   if (!helper || timeoutMicros < -1) {
      throw InvalidArgumentException();
   }
   // Keeps the helper while this thread waits, even if the caller's own reference goes meanwhile.
   const Ref<AsyncSendRequestHelper> kept(helper);
   out = helper->Wait(Platform::Deadline(std::chrono::microseconds(timeoutMicros)));
}

void CreateHttpUserAgent(ConnectionSpec* spec, Ref<UserAgent>& out) {
   Ref<CookieStore> store;
   CreateCookieStore("", store);
   CreateHttpUserAgent(spec, store.Get(), out);
}

void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* store, Ref<UserAgent>& out) {
   CreateHttpUserAgent(spec, store, nullptr, out);
}

void CreateHttpUserAgent(ConnectionSpec* spec, CookieStore* store, HttpConnectionPool* pool,
                         Ref<UserAgent>& out) {
   if (!spec) {
      throw InvalidArgumentException();
   }
   SettleClientReadTimeout(Service::GetAppSettings().Get());
   out = new UserAgentImpl(spec, store, pool ? pool : GetDefaultConnectionPool());
}

}  // namespace Tarvex::Http
