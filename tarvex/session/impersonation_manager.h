#pragma once

#include <string>

#include "tarvex/session/session.h"
#include "tarvex/system/impersonator.h"

// Lets sessions carry the system identity of their user, and threads take it on while they work for
// the session.
namespace Tarvex::Impersonate {

// Any thread may call. Refusals by the system are SystemExceptions.
class TARVEX_API ImpersonateManager : public virtual Object {
public:
   // Gives the session the user's identity in place of an earlier one. InvalidArgumentException
   // without a session or a token.
   virtual void StartImpersonating(Session* session, const std::string& userName,
                                   const Ref<System::AuthTokenHelper>& token) = 0;
   virtual void StopImpersonating(Session* session) = 0;
   virtual bool IsSessionImpersonating(Session* session) = 0;
   // Makes the calling thread the session's user until RevertImpersonation, or the end of the
   // handler or callback. False, with the thread as it was, when the session has no identity, as
   // one that is closed, or the thread impersonates already: who goes on then may do so as root.
   // Null throws InvalidArgumentException.
   [[nodiscard]] virtual bool ImpersonateSession(Session* session) = 0;
   // False when the thread was not impersonating.
   virtual bool RevertImpersonation() = 0;
   // As whom the calling thread acts.
   virtual std::string GetCurrentUserName() = 0;
};

// Init and Shutdown are for the start and the end of the application. A second Init throws
// AlreadyInitializedException.
TARVEX_API void Init();
TARVEX_API void Shutdown();
TARVEX_API bool IsImpersonating();
// Valid until the next Init, so that threads which still work at a shutdown can finish. Throws
// NotInitializedException when there is none.
TARVEX_API ImpersonateManager* GetImpersonateManager();

}  // namespace Tarvex::Impersonate
