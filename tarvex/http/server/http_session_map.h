#pragma once

#include <list>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/http/server/http_session.h"
#include "tarvex/http/server/resolve_session.h"
#include "tarvex/session/session_pool.h"

namespace Tarvex::Http {

// The key under which a session has its HttpSessionObj.
inline constexpr char kHttpSessionKey[] = "soapSessionId";

// The sessions of HTTP clients: how many there are, and which cookie leads to which. Any thread may
// call it.
class HttpSessionMap : public System::RWLockableObjectImpl {
public:
   // The ids of all sessions that were made here and still live, the oldest first.
   using Order = std::list<std::string>;

   // Without a pool it is the application's.
   explicit HttpSessionMap(SessionPool* pool = nullptr);

   // A new session nobody has logged into, with a lease if there is a response. False, with `out`
   // empty, when there are too many and none can be closed.
   bool CreateAppSession(const std::string& id, const std::string& cookieName,
                         const std::string& csrfToken, Response* response, Ref<Session>& out);
   bool FindHttpSession(const std::string& id, const CsrfTokenProvider& token,
                        Ref<HttpSession>& out);
   // `login` is the number of the login that gives the cookie.
   void RegisterHttpSession(const std::string& id, const std::string& appSessionId,
                            const std::string& csrfToken, int32_t login);
   bool UnregisterHttpSession(const std::string& id);
   // The session has ended. Returns whether the cookie still led to it.
   bool RemoveSession(const std::string& id, Order::iterator position);
   // Closes the oldest session that nobody has logged into and no request holds.
   bool RemoveUnauthenticatedSession();

   std::string GetCsrfTokenHeaderName();
   HttpSessionParameters GetParameters();
   void SetParameters(const HttpSessionParameters& parameters);

private:
   SessionPool& GetPool() const;
   // Takes one of the places that the limit leaves, by closing another session if need be.
   std::optional<Order::iterator> TakePlace(const std::string& id);

   const Ref<SessionPool> _pool;
   const Ref<Service::Logger> _logger;
   // Only of sessions that somebody has logged into.
   std::unordered_map<std::string, Ref<HttpSession>> _sessions TARVEX_GUARDED_BY(this);
   Order _order TARVEX_GUARDED_BY(this);
   HttpSessionParameters _parameters TARVEX_GUARDED_BY(this);
};

// The process's own.
HttpSessionMap& GetHttpSessionMap();

// The number of the login that gave the cookie of a session from a map.
int32_t GetLogin(HttpSession* session);

// The part of a session that knows its cookie: gives the client a new one at each login, and ends
// the old one. The last user may have planted his with the client of the next one, and go on
// asking: what he has is void by the session's GetFirstLogin, before anybody is told.
class HttpSessionObj : public System::LockableObjectImpl, public virtual SessionObject {
public:
   HttpSessionObj(HttpSessionMap* map, const std::string& cookieName,
                  const std::string& appSessionId, const std::string& csrfToken)
         : _map(map), _cookieName(cookieName), _appSessionId(appSessionId), _csrfToken(csrfToken) {}

   // Where the session stands in the map, until it is closed.
   void SetPosition(HttpSessionMap::Order::iterator position);
   std::string GetHttpSessionId();
   // Another response of the session, which is not kept alive, and the login that gave its cookie.
   void AddResponse(Response* response, int32_t login);

   void SessionClosed() override;
   void LoginChanged(int32_t login, int32_t firstLogin, bool authenticated) override;
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

private:
   // The response to the request that logs in, for which the calling thread works. Another one
   // would hand the session to whoever has planted his cookie with its client. For a thread that
   // works for none of the session's requests it is the only one that can still take a cookie;
   // those of the last user don't count, unless the thread works for no request at all and the
   // login has just made him that. Null when there is none, or several.
   Ref<Response> FindResponse(bool isAnotherUser);

   const Ref<HttpSessionMap> _map;
   const std::string _cookieName;
   const std::string _appSessionId;
   const std::string _csrfToken;
   std::string _httpSessionId TARVEX_GUARDED_BY(this);  // empty until the first login
   int32_t _lastLogin TARVEX_GUARDED_BY(this) = 0;      // or logout
   std::optional<HttpSessionMap::Order::iterator> _position TARVEX_GUARDED_BY(this);
   std::vector<Ref<WeakLink>> _responses TARVEX_GUARDED_BY(this);  // and some that are gone
};

// As the published function, with the sessions of a map.
[[nodiscard]] ResolveSessionStatus ResolveSession(HttpSessionMap& map, Request* request,
                                                  const std::string& cookieName, Response* response,
                                                  Ref<Session>& out);

}  // namespace Tarvex::Http
