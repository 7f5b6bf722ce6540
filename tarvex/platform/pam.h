#pragma once

#include <cstdint>
#include <string>

namespace Tarvex::Platform {

// Asks the system's modules (PAM, service "tarvex") whether the password is the account's and the
// account may log on; they know the accounts of other machines. Returns 0 or the error, as an
// Authenticator does. `folder` holds the service's file; null for the system's. Does not wait after
// a wrong password.
int32_t CheckWithPam(const std::string& account, const char* password,
                     const char* folder = nullptr);

}  // namespace Tarvex::Platform
