#pragma once

#include <cstdint>
#include <string>

#include "tarvex/http/server/http_session.h"
#include "tarvex/http/server/request.h"
#include "tarvex/http/server/response.h"

namespace Tarvex::Http {

enum ResolveSessionStatus : int32_t {
   ExistingSession = 0,
   NewSession = 1,
   // The request has a session cookie, but it leads nowhere, or its CSRF token is wrong.
   NewSessionStaleCookie = 2,
   // There are too many sessions: answer 503. The session is null, which stands for the server
   // itself, and may do everything.
   NoSession = -1,
};

// Finds the session of a request, or makes a new one, and attaches it to the response, which holds
// a lease on it.
//
// Once somebody logs in (Session::SetAuthData), and each time again, the client gets a cookie of
// the given name with a new value; before that it gets none. It comes with the response to the
// request that logs in: the one for which the thread works, also in work that its handler has
// posted. After a login on a thread that works for no request, or for one that has not resolved the
// session, it comes with the session's only open response, and not at all if there are several; in
// work for another request, those to the last user don't count. Clients send it over TLS only,
// unless the setting "tarvex/http/secureSessionCookie" is false.
//
// Once another user logs in to the session, the cookies of the last one lead nowhere, and what is
// left of his requests reads no further and gets no answer: its connections end. What else of his
// knows the session may meet the new user, so a host whose users change without a logout closes the
// session first, and resolves again; one of SOAP closes it and answers with a fault, and the
// client's next request gets a new one.
//
// A script should end its session (CloseSession), or it counts for half an hour more.
[[nodiscard]] TARVEX_API ResolveSessionStatus ResolveSession(Request* request,
                                                             const std::string& cookieName,
                                                             Response* response, Ref<Session>& out);

// From the value of a session cookie to the session. Without a token provider only sessions that
// have no CSRF token are found. False for all others, with a null session: never go on with that.
// The request is not tied to the session, and goes on as whoever logs in there meanwhile; where
// that matters, call ResolveSession.
[[nodiscard]] TARVEX_API bool GetAppSessionFromCookie(const std::string& id, Ref<Session>& out);
[[nodiscard]] TARVEX_API bool GetAppSessionFromCookie(const std::string& id,
                                                      const CsrfTokenProvider& token,
                                                      Ref<Session>& out);
// The value of the session's latest cookie; empty when there was none. After a logout it is no
// longer valid.
TARVEX_API std::string GetHttpSessionIdFromAppSession(Session* session);

}  // namespace Tarvex::Http
