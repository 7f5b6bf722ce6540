#pragma once

#include <cstdint>
#include <string_view>

struct ssl_ctx_st;

// The process's TLS settings. Each is read from the preferences once, when it is first needed.

const char* SSLGetCipherList();
const char* SSLGetCurvesList();
const char* SSLGetProtocolList();

// The options that switch off every protocol version that a list does not name: "ssl3", "tls1.0",
// "tls1.1" and "tls1.2" with commas or blanks between them. Nothing switches TLS 1.3 on.
uint64_t SSLProtocolFlagsFromList(std::string_view list);

// What contexts should set besides the protocols.
uint64_t SSLGetCommonOptions();

// Sets options, and lets the crypto library accept the weak digests of TLS 1.0 and 1.1 when they
// leave one of these on. Comes before the choice of ciphers.
void SSLSetContextOptions(ssl_ctx_st* context, uint64_t options);
