#include "tarvex/lib/user/logon.h"

#include "tarvex/lib/report/report.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/lib/unicode/codeset.h"
#include "tarvex/lib/user/logon_attempt.h"
#include "tarvex/platform/account.h"
#include "tarvex/platform/error.h"

using namespace Tarvex::Platform;

LogonAttempt AttemptLogon(const std::string& user, const char* password) {
   const size_t backslash = user.find('\\');
   LogonRequest request{"", user, password, LogonType::kInteractive};
   if (backslash != user.npos) {
      request.domain = user.substr(0, backslash);
      request.account = user.substr(backslash + 1);
   }
   LogonAttempt attempt;
   const Tarvex::WaitScope wait;  // for a directory, perhaps
   for (LogonType type : {LogonType::kInteractive, LogonType::kBatch, LogonType::kNetwork}) {
      request.type = type;
      attempt.token = LogOn(request);
      attempt.overNetwork = attempt.token && type == LogonType::kNetwork;
      attempt.error = attempt.token ? int32_t{kErrorNone} : GetLastError();
      if (attempt.error != kErrorLogonTypeNotGranted) {
         break;
      }
   }
   return attempt;
}

Identity* Auth_AuthenticateUser(const char* user, const char* password) {
   if (!CodeSet_IsStringValidUTF8(user)) {
      Log("User not in UTF-8\n");
      return nullptr;
   }
   if (password && !CodeSet_IsStringValidUTF8(password)) {
      Log("Password not in UTF-8\n");
      return nullptr;
   }
   LogonAttempt attempt = AttemptLogon(user, password);
   switch (attempt.error) {
      case kErrorNone:
         if (attempt.overNetwork) {
            Log("Unable to log on locally as %s, switched to NETWORK-style logon", user);
         }
         break;
      case kErrorAccessDenied:
         Log("Do not have the SE_CHANGE_NOTIFY_NAME privilege needed to authenticate user %s.\n",
             user);
         break;
      case kErrorPrivilegeNotHeld:
         Log("Do not have the SE_TCB_NAME privilege needed to authenticate user %s.\n", user);
         break;
      case kErrorLogonTypeNotGranted:
         Log("Could not grant INTERACTIVE, BATCH or NETWORK logon type to user %s.\n"
             "The user must be given the 'Log on locally' right or at least the 'Access this "
             "computer from network' right.\n",
             user);
         break;
      default:
         Log("Error %d authenticating user %s.\n", attempt.error, user);
   }
   return attempt.token.release();
}

bool Auth_CloseToken(Identity* token) {
   delete token;
   return token != nullptr;
}
