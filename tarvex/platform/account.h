#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "tarvex/platform/identity.h"

// Checking a user's password.
namespace Tarvex::Platform {

enum class LogonType { kInteractive = 2, kNetwork = 3, kBatch = 4 };

struct LogonRequest {
   std::string domain;  // empty, "." or this machine's name: an account of this machine
   std::string account;
   const char* password;  // null for none
   LogonType type;
};

// Returns 0 when the password is the account's and the account may log on, else the error:
// kErrorLogonFailure, and only to those who know the password kErrorPasswordMustChange,
// kErrorAccountExpired or kErrorLogonTypeNotGranted. kErrorPrivilegeNotHeld when the process may
// not check passwords. Any thread may call.
using Authenticator = std::function<int32_t(const LogonRequest& request)>;

// Replaces the system's way: its shadow file for the accounts of this machine, and for all others
// the modules of PAM, where the service is called "tarvex". Empty: back to that.
void SetAuthenticator(Authenticator authenticator);

// Checks accounts of this machine against a file in the form of /etc/shadow. An account without a
// password can't log on. Unknown accounts take as long as known ones.
int32_t CheckShadowFile(const std::string& path, const LogonRequest& request);

// Who the user is once the authenticator agrees; else null, with its error as the last error.
std::unique_ptr<Identity> LogOn(const LogonRequest& request);

}  // namespace Tarvex::Platform
