#pragma once

#include "tarvex/api.h"
#include "tarvex/platform/identity.h"

// Checks a user's password with the system. The user is "DOMAIN\name" or a bare name; both texts
// are UTF-8, and the password may be null. Returns who the user is, for Auth_CloseToken to release,
// or null with the reason logged. Any thread may call.
TARVEX_API Tarvex::Platform::Identity* Auth_AuthenticateUser(const char* user,
                                                             const char* password);
TARVEX_API bool Auth_CloseToken(Tarvex::Platform::Identity* token);
