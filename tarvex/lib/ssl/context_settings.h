#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/settings.h"

// What a context allows. Starts with the user's own lists.
struct SSLContextSettings {
   // Of "ssl3", "tls1.0", "tls1.1" and "tls1.2", separated by commas or blanks, in either case.
   // Others are ignored; with none of them no handshake succeeds.
   std::string protocols = SSLGetProtocolList();
   std::string ciphers = SSLGetCipherList();
   std::string curves = SSLGetCurvesList();
   // An option word in the numbers of OpenSSL 1.0.2. It stands for all options, and decides which
   // protocols are on.
   std::optional<uint32_t> options;
};

// The options for a context with these settings.
uint64_t SSLGetOptions(const SSLContextSettings& settings);

// Sets a new context up. A list that the crypto library cannot use is logged, and its own default
// holds.
void SSLApplySettings(SSL_CTX* context, const SSLContextSettings& settings);
