#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "tarvex/core/object.h"
#include "tarvex/http/message/constants.h"
#include "tarvex/session/session.h"

namespace Tarvex::Http {

// What holds for all HTTP sessions of the process.
struct HttpSessionParameters {
   int64_t sessionTimeout = 30;  // minutes without a request
   // The most sessions at once, whether somebody has logged in or not; 0 or less for no limit.
   int64_t maxSessionCount = 500;
   // The field of the request, or the parameter of its query, that carries the CSRF token.
   std::string csrfTokenHeaderName{kCsrfTokenHeader};
};

TARVEX_API void GetSessionParameters(HttpSessionParameters& out);
// A time-out of 0 or less and an empty name change nothing. Sessions that exist keep theirs.
TARVEX_API void SetSessionParameters(const HttpSessionParameters& parameters);
TARVEX_API void GetSessionLimits(int& timeout, int& maximum);
TARVEX_API void SetSessionLimits(int timeout, int maximum);

// What leads from the cookie of a client that has logged in to its session. Never changes.
class TARVEX_API HttpSession : public virtual Object {
public:
   // The cookie's value. Whoever knows it can take the session over: never log it.
   virtual std::string GetId() = 0;
   // Empty when the client chose none.
   virtual std::string GetCsrfToken() = 0;
   virtual std::string GetAppSessionId() = 0;
   // False, with `out` unchanged, when the session has ended. Null would stand for the server
   // itself, which may do everything.
   [[nodiscard]] virtual bool LookupAppSession(Ref<Session>& out) = 0;
};

// Answers the CSRF token that a request carries; is asked only if the session has one.
using CsrfTokenProvider = std::function<std::string()>;

// False, with `out` empty, when there is no such session or its token is another one.
[[nodiscard]] TARVEX_API bool FindHttpSession(const std::string& id, const CsrfTokenProvider& token,
                                              Ref<HttpSession>& out);

}  // namespace Tarvex::Http
