#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/settings.h"

// What a context allows. Starts with the user's own lists.
struct SSLContextSettings {
   // Of "ssl3", "tls1.0", "tls1.1" and "tls1.2", separated by commas or blanks, in either case.
   std::string protocols = SSLGetProtocolList();
   // Options that switch off protocols of the list.
   uint64_t disabledProtocols = 0;
   std::string ciphers = SSLGetCipherList();
   std::string curves = SSLGetCurvesList();
   // An option word in the numbers of OpenSSL 1.0.2. It stands for all options, and decides which
   // protocols are on.
   std::optional<uint32_t> options;
};

// The options for a context with these settings.
uint64_t SSLGetOptions(const SSLContextSettings& settings);

// Sets a new context up. A list in which nothing can be used is logged, and the user's own holds,
// or ours.
void SSLApplySettings(SSL_CTX* context, const SSLContextSettings& settings);
