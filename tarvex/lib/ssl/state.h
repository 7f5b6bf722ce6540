#pragma once

#include <cstdint>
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

// See SSL_GetVerifySSLCertificates.
void SSL_SetVerifySSLCertificates(int32_t value);

bool SSL_IsInitialized();

// Writes each error that the crypto library recorded on this thread as a line, by Log or Warning,
// and forgets them.
void SSLPrintErrors(void (*report)(const char* format, ...));
