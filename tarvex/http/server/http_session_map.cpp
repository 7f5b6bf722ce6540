/*
 * Ties the logical sessions of HTTP clients to the cookies that lead to them. CreateAppSession
 * makes a session, attaches an HttpSessionObj and takes a place within the limit; at a login that
 * object swaps the cookie's id in the map and puts the new one into a response. A later request
 * goes from its cookie through FindHttpSession to a record, and from there through the pool to the
 * session. When the session closes, the object gives back the place and the cookie. The map's lock
 * may be taken under the object's, so it must not happen the other way round.
 */
#include "tarvex/http/server/http_session_map.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "tarvex/core/app.h"
#include "tarvex/core/app_settings.h"
#include "tarvex/core/rare_line.h"
#include "tarvex/core/read_setting.h"
#include "tarvex/core/string_util.h"
#include "tarvex/http/server/response_impl.h"
#include "tarvex/lib/digest/random.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/session/session_log_id.h"

namespace Tarvex::Http {

using Service::Logger;
using Service::LogTo;
using System::ReadHolder;
using System::Synchronized;
using System::WriteHolder;

namespace {

constexpr int64_t kMinute = 60'000'000;
constexpr size_t kIdBytes = 20;

// What a cookie leads to. The fields are const, so threads share a record without a lock. It has
// the session's id and no reference, so it does not keep the session from ending.
class HttpSessionImpl : public ObjectImpl, public virtual HttpSession {
public:
   HttpSessionImpl(const std::string& id, const std::string& appSessionId,
                   const std::string& csrfToken, int32_t login, SessionPool* pool)
         : _id(id),
           _appSessionId(appSessionId),
           _csrfToken(csrfToken),
           _login(login),
           _pool(pool) {}

   std::string GetId() override { return _id; }
   std::string GetCsrfToken() override { return _csrfToken; }
   std::string GetAppSessionId() override { return _appSessionId; }

   bool LookupAppSession(Ref<Session>& out) override {
      Ref<Session> session;
      if (!_pool->LookupSession(_appSessionId, session)) {
         static constinit Service::RareLine line;  // it may just be ending
         Service::LogDefault(line.GetLevel(Logger::kError, Logger::kTrivia),
                             "Http session outlived its logical session %1",
                             SessionLogId(_appSessionId));
         return false;
      }
      // The user has changed since the cookie was given. With a cookie from login 1 and a new user
      // at login 3, 1 < 3 refuses it; had the same user logged in again, GetFirstLogin would still
      // be 1.
      if (_login < session->GetFirstLogin()) {
         return false;
      }
      out = std::move(session);
      return true;
   }
   int32_t GetLogin() const { return _login; }

private:
   const std::string _id;
   const std::string _appSessionId;
   const std::string _csrfToken;
   const int32_t _login;
   const Ref<SessionPool> _pool;
};

std::string GenerateHttpSessionId() {
   std::vector<uint8_t> bytes(kIdBytes);
   VERIFY(Random_Crypto(bytes.size(), bytes.data()));
   return StringUtil::HexEncode(bytes);
}

// Null for a response that is not the server's own.
RequestImpl* GetRequest(Response* response) {
   // The cast also turns a null response into a null request, which LoginChanged relies on when
   // FindResponse has found nothing.
   const auto* const own = dynamic_cast<const ResponseImpl*>(response);
   return own ? own->GetRequest() : nullptr;
}

// Whether another user has since logged in to a session of the request.
bool IsLastUsers(const RequestImpl* request) {
   return request && request->HasLostSession();
}

bool ReadCookieFlag(const char* key) {
   return Service::ReadSetting(Service::GetAppSettings("tarvex/http").Get(), key, true);
}

bool IsHttpOnlySessionCookie() {
   static const bool isSet = ReadCookieFlag("httpOnlySessionCookie");
   return isSet;
}

bool IsSecureSessionCookie() {
   static const bool isSet = ReadCookieFlag("secureSessionCookie");
   return isSet;
}

}  // namespace

HttpSessionMap::HttpSessionMap(SessionPool* pool)
      : _pool(pool), _logger(Service::CreateLogger("HTTP session map")) {}

SessionPool& HttpSessionMap::GetPool() const {
   if (_pool) {
      return *_pool;
   }
   Service::App* const app = Service::GetApp();
   SessionPool* const pool = app ? app->GetSessionPool() : nullptr;
   if (!pool) {
      throw InvalidStateException();
   }
   return *pool;
}

HttpSessionParameters HttpSessionMap::GetParameters() {
   const ReadHolder lock(this);
   return _parameters;
}

// A timeout of zero or less and an empty header name leave the old values, but the count is always
// replaced, and zero or less lifts the limit. Lowering it closes nothing yet: from 5 to 2 with
// five sessions, the next TakePlace must close four.
void HttpSessionMap::SetParameters(const HttpSessionParameters& parameters) {
   const WriteHolder lock(this);
   if (parameters.sessionTimeout > 0) {
      _parameters.sessionTimeout = parameters.sessionTimeout;
   }
   if (!parameters.csrfTokenHeaderName.empty()) {
      _parameters.csrfTokenHeaderName = parameters.csrfTokenHeaderName;
   }
   _parameters.maxSessionCount = parameters.maxSessionCount;
}

std::string HttpSessionMap::GetCsrfTokenHeaderName() {
   const ReadHolder lock(this);
   return _parameters.csrfTokenHeaderName;
}

bool HttpSessionMap::CreateAppSession(const std::string& id, const std::string& cookieName,
                                      const std::string& csrfToken, Response* response,
                                      Ref<Session>& out) {
   out.Reset();
   const int64_t minutes = GetParameters().sessionTimeout;
   Ref<Session> session;
   // Capped before the multiplication, since signed overflow is undefined: no more than
   // 153722867280 minutes go in. 30 minutes give 1800000000.
   CreateNamedSession(
         id, std::min(minutes, std::numeric_limits<int64_t>::max() / kMinute) * kMinute, session);
   const auto object = MakeRef<HttpSessionObj>(this, cookieName, id, csrfToken);
   session->SetObject(kHttpSessionKey, object.Get());
   // On failure the object has no position yet, so the end of the discarded session gives back no
   // place.
   const std::optional<Order::iterator> position = TakePlace(id);
   if (!position) {
      return false;
   }
   object->SetPosition(*position);
   // The lease comes before the pool knows the session: nobody may close it now.
   if (response) {
      // SetSession must precede AddResponse, which takes the session from the response. The login
      // is 0, as no cookie has led here.
      response->SetSession(session.Get());
      object->AddResponse(response, 0);
   }
   GetPool().RegisterSession(session.Get());
   out = session;
   return true;
}

std::optional<HttpSessionMap::Order::iterator> HttpSessionMap::TakePlace(const std::string& id) {
   for (;;) {
      int64_t limit;
      {
         // Count and insertion share one write lock, or two threads could both take the last
         // place. It is released before a session is closed, since that comes back through
         // RemoveSession for the same lock. Others may take the freed place meanwhile, so the loop
         // counts again.
         const WriteHolder lock(this);
         limit = _parameters.maxSessionCount;
         const auto count = static_cast<int64_t>(_order.size());
         if (limit <= 0 || count < limit) {
            LogTo(_logger.Get(), Logger::kTrivia, "Created session %1 (%2/%3)", SessionLogId(id),
                  count, limit);
            // At the end, which keeps the oldest first. List iterators survive changes elsewhere
            // in the list, so the object can keep this one.
            return _order.insert(_order.end(), id);
         }
      }
      if (!RemoveUnauthenticatedSession()) {
         static constinit Service::RareLine line;
         LogTo(_logger.Get(), line.GetLevel(Logger::kError, Logger::kTrivia),
               "Out of HTTP sessions: Limited to %1", limit);
         return std::nullopt;
      }
   }
}

bool HttpSessionMap::RemoveUnauthenticatedSession() {
   LogTo(_logger.Get(), Logger::kTrivia, "RemoveUnauthenticatedSession() called");
   // A copy: the last reference on a session may go below, and its end takes the lock.
   std::vector<std::string> ids;
   {
      const ReadHolder lock(this);
      ids.assign(_order.begin(), _order.end());
   }
   SessionPool& pool = GetPool();
   for (const std::string& id : ids) {
      Ref<Session> session;
      // A session that has its place but is not registered yet is not found in the pool, and so is
      // passed over.
      if (pool.LookupSession(id, session) && !session->IsAuthenticated() && !session->HasLease() &&
          pool.UnregisterSession(id)) {
         LogTo(_logger.Get(), Logger::kTrivia, "Removed unauthenticated session %1",
               SessionLogId(id));
         return true;
      }
   }
   LogTo(_logger.Get(), Logger::kTrivia, "All sessions are authenticated");
   return false;
}

bool HttpSessionMap::FindHttpSession(const std::string& id, const CsrfTokenProvider& token,
                                     Ref<HttpSession>& out) {
   out.Reset();
   Ref<HttpSession> found;
   {
      const ReadHolder lock(this);
      const auto entry = _sessions.find(id);
      if (entry == _sessions.end()) {
         return false;
      }
      found = entry->second;
   }
   const std::string expected = found->GetCsrfToken();
   // The provider is the caller's code and runs without the lock, and only if the session has a
   // token. Without a provider such a session is refused.
   if (!expected.empty() && (!token || token() != expected)) {
      return false;
   }
   out = found;
   return true;
}

void HttpSessionMap::RegisterHttpSession(const std::string& id, const std::string& appSessionId,
                                         const std::string& csrfToken, int32_t login) {
   LogTo(_logger.Get(), Logger::kTrivia, "RegisterHttpSession called for %1",
         SessionLogId(appSessionId));
   const Ref<HttpSession> session =
         MakeRef<HttpSessionImpl>(id, appSessionId, csrfToken, login, &GetPool());
   const WriteHolder lock(this);
   _sessions.emplace(id, session);
}

bool HttpSessionMap::UnregisterHttpSession(const std::string& id) {
   LogTo(_logger.Get(), Logger::kTrivia, "UnregisterHttpSession called");
   const WriteHolder lock(this);
   const auto entry = _sessions.find(id);
   if (entry == _sessions.end()) {
      return false;
   }
   LogTo(_logger.Get(), Logger::kTrivia, "UnregisterHttpSession %1",
         SessionLogId(entry->second->GetAppSessionId()));
   _sessions.erase(entry);
   return true;
}

// The id is the cookie's, whereas _order holds those of the logical sessions. The position must be
// erased only once, which SessionClosed sees to. A session that nobody has logged into gives back
// its place too, but returns false.
bool HttpSessionMap::RemoveSession(const std::string& id, Order::iterator position) {
   const WriteHolder lock(this);
   _order.erase(position);
   const auto entry = _sessions.find(id);
   if (entry == _sessions.end()) {
      return false;
   }
   LogTo(_logger.Get(), Logger::kTrivia, "Removed session %1 (%2/%3)",
         SessionLogId(entry->second->GetAppSessionId()), _sessions.size(),
         _parameters.maxSessionCount);
   _sessions.erase(entry);
   return true;
}

HttpSessionMap& GetHttpSessionMap() {
   // Never destroyed: requests may run until the process ends.
   static HttpSessionMap& map = *[] {
      auto* const created = new HttpSessionMap;
      // Each HttpSessionObj holds a counted reference to the map. Without this one, the last of
      // them to go would delete it.
      created->IncRef();
      return created;
   }();
   return map;
}

int32_t GetLogin(HttpSession* session) {
   return dynamic_cast<HttpSessionImpl&>(*session).GetLogin();
}

// --- The session's part ---

void HttpSessionObj::SetPosition(HttpSessionMap::Order::iterator position) {
   const Synchronized lock(this);
   _position = position;
}

std::string HttpSessionObj::GetHttpSessionId() {
   const Synchronized lock(this);
   return _httpSessionId;
}

void HttpSessionObj::AddResponse(Response* response, int32_t login) {
   if (RequestImpl* const request = GetRequest(response)) {
      request->JoinSession(response->GetSession(), login);
   }
   Ref<WeakLink> link;
   response->GetLink(link);
   const Synchronized lock(this);
   // Sweeping only when the vector is full, and then reserving 2n + 1, keeps the average cost of a
   // call constant. With 8 links of which 5 have expired, 3 stay and the room is enough; with all
   // alive it grows to at least 17.
   if (_responses.size() == _responses.capacity()) {
      std::erase_if(_responses, [](const Ref<WeakLink>& one) { return one->IsExpired(); });
      _responses.reserve(2 * _responses.size() + 1);
   }
   _responses.push_back(std::move(link));
}

Ref<Response> HttpSessionObj::FindResponse(bool isAnotherUser) {
   std::vector<Ref<WeakLink>> links;
   {
      const Synchronized lock(this);
      // Copied, because a reference let go in the loop may be the last one and end the session,
      // which asks for this lock.
      links = _responses;
   }
   const uint64_t number = Service::currentRequest;
   const bool mayBeLastUsers = isAnotherUser && number == 0;
   Ref<Response> found;
   bool isOnly = true;
   for (const Ref<WeakLink>& link : links) {
      Ref<Object> target;
      if (!link->Resolve(target)) {
         continue;
      }
      Ref<Response> response(dynamic_cast<Response*>(target.Get()));
      const RequestImpl* const request = GetRequest(response.Get());
      if (request && request->GetNumber() == number) {
         return response;
      }
      if (!response->IsHeaderSent() && (mayBeLastUsers || !IsLastUsers(request))) {
         // A response may be listed twice without counting as several: A, A gives A, but A, B
         // gives null. The loop goes on even then, since the thread's own may follow.
         isOnly = isOnly && (!found || found == response);
         found = std::move(response);
      }
   }
   return isOnly ? found : nullptr;
}

// Copies of a session share this object, and each tells it of its end.
void HttpSessionObj::SessionClosed() {
   std::optional<HttpSessionMap::Order::iterator> position;
   std::string id;
   {
      const Synchronized lock(this);
      // Taken out in one step, so that just the first of several calls removes the place. An empty
      // position also keeps LoginChanged from registering another cookie.
      position = std::exchange(_position, std::nullopt);
      id = _httpSessionId;
   }
   if (position) {
      _map->RemoveSession(id, *position);
   }
}

// Chooses the response and makes the cookie without the lock, then swaps the ids under it. A
// logout comes here too and only ends the old cookie. So does a login for which FindResponse
// returns null, after which no cookie leads to the session.
void HttpSessionObj::LoginChanged(int32_t login, int32_t firstLogin, bool authenticated) {
   // Released without the lock, since that may end the session.
   Ref<Response> response;
   Ref<Cookie> cookie;
   if (authenticated) {
      // Equal numbers mean that this login brought another user. If one user has logins 1 and 2
      // and the next has 3, the pairs are 1 and 1, 2 and 1, 3 and 3.
      response = FindResponse(login == firstLogin);
      RequestImpl* const request = GetRequest(response.Get());
      if (login != firstLogin && IsLastUsers(request)) {
         return;  // it may only have repeated the name that it has found in the session
      }
      if (request) {
         request->LogIn(_appSessionId, login);
      }
      CreateCookie(_cookieName, GenerateHttpSessionId(), cookie);
      cookie->SetHttpOnly(IsHttpOnlySessionCookie());
      cookie->SetSecure(IsSecureSessionCookie());
   }
   const Synchronized lock(this);
   // Threads may report out of order. If 3 has been handled, a late 2 must not replace its cookie.
   if (login <= _lastLogin) {
      return;
   }
   _lastLogin = login;
   _map->UnregisterHttpSession(_httpSessionId);
   // The session may have been closed while it was told of the login.
   if (!response || !_position) {
      return;
   }
   _httpSessionId = cookie->GetValue();
   // First, since the client may use the cookie before this returns.
   _map->RegisterHttpSession(_httpSessionId, _appSessionId, _csrfToken, login);
   try {
      response->SetCookie(cookie.Get());
   } catch (...) {
      _map->UnregisterHttpSession(_httpSessionId);  // it will never reach the client
      throw;
   }
}

// --- The published functions ---

void GetSessionParameters(HttpSessionParameters& out) {
   out = GetHttpSessionMap().GetParameters();
}

void SetSessionParameters(const HttpSessionParameters& parameters) {
   GetHttpSessionMap().SetParameters(parameters);
}

void GetSessionLimits(int& timeout, int& maximum) {
   // One copy for both, so that the two values belong together.
   const HttpSessionParameters parameters = GetHttpSessionMap().GetParameters();
   timeout = static_cast<int>(parameters.sessionTimeout);
   maximum = static_cast<int>(parameters.maxSessionCount);
}

void SetSessionLimits(int timeout, int maximum) {
   GetHttpSessionMap().SetParameters({timeout, maximum, ""});
}

bool FindHttpSession(const std::string& id, const CsrfTokenProvider& token, Ref<HttpSession>& out) {
   return GetHttpSessionMap().FindHttpSession(id, token, out);
}

}  // namespace Tarvex::Http
