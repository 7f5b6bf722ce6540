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
   void RegisterHttpSession(const std::string& id, const std::string& appSessionId,
                            const std::string& csrfToken);
   bool UnregisterHttpSession(const std::string& id);
   // The session has ended. Returns whether the cookie still led to it.
   bool RemoveSession(const std::string& id, Order::iterator position);
   // Closes the oldest session that nobody has logged into and no request holds.
   bool RemoveUnauthenticatedSession();

   // Who has logged into the session of that id, empty when there is none, and with which of its
   // logins.
   std::pair<std::string, int32_t> GetLogin(const std::string& id);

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

// The part of a session that knows its cookie: gives the client a new one at each login, and ends
// the old one. When another user logs in, it also closes what is still open of the last one's, who
// may have planted his cookie with the client: it would go on as the new user.
class HttpSessionObj : public System::LockableObjectImpl, public virtual SessionObject {
public:
   HttpSessionObj(HttpSessionMap* map, const std::string& cookieName,
                  const std::string& appSessionId, const std::string& csrfToken)
         : _map(map), _cookieName(cookieName), _appSessionId(appSessionId), _csrfToken(csrfToken) {}

   // Where the session stands in the map, until it is closed.
   void SetPosition(HttpSessionMap::Order::iterator position);
   std::string GetHttpSessionId();
   // Another response of the session, which is not kept alive.
   void AddResponse(Response* response);
   void RemoveResponse(Response* response);

   void SessionClosed() override;
   void AuthDataChanged(bool authenticated) override;
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

private:
   struct OpenResponse {
      uint64_t request;
      Ref<WeakLink> link;
   };

   // The response to the request that logs in, for which the calling thread works. Another one
   // would hand the session to whoever has planted his cookie with its client. For a thread that
   // works for none it is the only one that can still take a cookie. Null when there is none.
   Ref<Response> FindResponse();
   // All but that one, which may be null.
   void CloseResponsesExcept(Response* kept);

   const Ref<HttpSessionMap> _map;
   const std::string _cookieName;
   const std::string _appSessionId;
   const std::string _csrfToken;
   std::string _httpSessionId TARVEX_GUARDED_BY(this);  // empty until the first login
   std::optional<std::string> _lastUser TARVEX_GUARDED_BY(this);
   int32_t _lastLogin TARVEX_GUARDED_BY(this) = 0;
   std::optional<HttpSessionMap::Order::iterator> _position TARVEX_GUARDED_BY(this);
   std::vector<OpenResponse> _responses TARVEX_GUARDED_BY(this);  // and some that are gone
};

// As the published function, with the sessions of a map.
[[nodiscard]] ResolveSessionStatus ResolveSession(HttpSessionMap& map, Request* request,
                                                  const std::string& cookieName, Response* response,
                                                  Ref<Session>& out);

}  // namespace Tarvex::Http
