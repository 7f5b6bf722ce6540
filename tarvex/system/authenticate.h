#pragma once

#include <string>

#include "tarvex/core/object.h"
#include "tarvex/platform/identity.h"
#include "tarvex/system/impersonator.h"

namespace Tarvex::System {

enum AuthResult { AuthSuccess = 0, AuthFailure = 1, AuthPasswordExpired = 2 };

// Checks a password with the system; the user is "DOMAIN\name" or a bare name, both in UTF-8. The
// out reference is empty unless the result is AuthSuccess; every other result is logged. Any thread
// may call.
TARVEX_API AuthResult AuthenticateUser(const std::string& userName, const std::string& password,
                                       Ref<AuthTokenHelper>& out);

// Wraps a token, a Platform::Identity made with new, which the holder then owns.
TARVEX_API void GetAuthTokenForUser(const std::string& userName, void* token,
                                    Ref<AuthTokenHelper>& out);

class AuthTokenHelperWin32 : public ObjectImpl, public virtual AuthTokenHelper {
public:
   explicit AuthTokenHelperWin32(Platform::Identity* token) : _token(token) {}
   AuthTokenHelperWin32(const AuthTokenHelperWin32&) = delete;

   void* GetToken() override { return _token; }

protected:
   ~AuthTokenHelperWin32() override { delete _token; }

private:
   Platform::Identity* const _token;
};

}  // namespace Tarvex::System
