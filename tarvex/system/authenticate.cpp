/*
 * Turns one logon attempt into an AuthResult, a log line and, on success, a token holder.
 * AuthenticateUser clears the out reference first, so that no failing path can leave an earlier
 * user's token in it. A local logon that succeeds logs nothing; one that had to go over the
 * network is logged, though it succeeds too.
 */
#include "tarvex/system/authenticate.h"

#include "tarvex/core/logger.h"
#include "tarvex/lib/user/logon_attempt.h"
#include "tarvex/platform/account.h"
#include "tarvex/platform/error.h"

namespace Tarvex::System {

using Service::LogDefault;
using Service::Logger;

AuthResult AuthenticateUser(const std::string& userName, const std::string& password,
                            Ref<AuthTokenHelper>& out) {
   out.Reset();
   LogonAttempt attempt;
   // The system would take only what stands before a NUL.
   if (userName.find('\0') != userName.npos || password.find('\0') != password.npos) {
      // A password of "s3cret", a NUL and "x" thus fails like a wrong one, with no attempt made;
      // otherwise c_str() below would pass it off as "s3cret".
      attempt.error = Platform::kErrorLogonFailure;
   } else {
      attempt = AttemptLogon(userName, password.c_str());
   }
   switch (attempt.error) {
      case Platform::kErrorNone:
         if (attempt.overNetwork) {
            LogDefault(Logger::kInfo,
                       "Unable to log on locally as %1, so switched to NETWORK-style logon",
                       userName);
         }
         // Ownership moves here: release() makes the attempt give up the token, so that only the
         // new holder deletes it.
         GetAuthTokenForUser(userName, attempt.token.release(), out);
         return AuthSuccess;
      case Platform::kErrorAccessDenied:
         LogDefault(Logger::kInfo,
                    "Do not have the SE_CHANGE_NOTIFY_NAME privilege needed to authenticate user "
                    "%1.",
                    userName);
         return AuthFailure;
      case Platform::kErrorPrivilegeNotHeld:
         LogDefault(Logger::kInfo,
                    "Do not have the SE_TCB_NAME privilege needed to authenticate user %1.",
                    userName);
         return AuthFailure;
      case Platform::kErrorLogonTypeNotGranted:
         LogDefault(Logger::kInfo,
                    "Could not grant INTERACTIVE, BATCH or NETWORK logon type to user %1.\n"
                    "The user must be given the 'Log on locally' right or at least the 'Access "
                    "this computer from network' right.",
                    userName);
         return AuthFailure;
      case Platform::kErrorPasswordMustChange:
         LogDefault(Logger::kInfo, "Password has expired for user %1", userName);
         return AuthPasswordExpired;
      // Wrong passwords and unknown users both end here, so the caller can't tell them apart; only
      // the log has the error number.
      default:
         LogDefault(Logger::kInfo, "Error %1 authenticating user %2.", attempt.error, userName);
         return AuthFailure;
   }
}

void GetAuthTokenForUser(const std::string&, void* token, Ref<AuthTokenHelper>& out) {
   // The void pointer carries no type, so the cast relies on the caller passing a
   // Platform::Identity.
   out = new AuthTokenHelperWin32(static_cast<Platform::Identity*>(token));
}

}  // namespace Tarvex::System
