#pragma once

#include <string>

#include "tarvex/lib/lock/mx_user.h"

// "sslStateLock": guards start, end and the names of the default files. Recursive, like all locks
// of this layer that a host's function may be called under.
MXUserRecLock* SSLStateLock();

// Where the process's own certificate lies; empty before SSL_Init. Copied, so that reading the
// files holds no lock.
struct SSLDefaultFiles {
   std::string certificate;
   std::string key;
   std::string dhParameters2048;
   std::string dhParameters4096;
};
SSLDefaultFiles SSLGetDefaultFiles();
