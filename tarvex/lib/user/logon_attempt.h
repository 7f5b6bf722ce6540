#pragma once

#include <memory>
#include <string>

#include "tarvex/platform/identity.h"

struct LogonAttempt {
   std::unique_ptr<Tarvex::Platform::Identity> token;  // null when refused
   int32_t error = 0;                                  // why
   bool overNetwork = false;                           // only the network type of logon was granted
};

// Tries the types of logon, from interactive to network, as long as one is refused only for being
// of its type. The user is "DOMAIN\name" or a bare name.
LogonAttempt AttemptLogon(const std::string& user, const char* password);
