#pragma once

#include <cstdint>
#include <string>
#include <string_view>

struct ssl_ctx_st;

// The process's TLS settings. Each is read from the preferences once, when it is first needed.

inline constexpr char kSSLDefaultCiphers[] = "ECDHE+AESGCM:RSA+AESGCM:ECDHE+AES:RSA+AES";
inline constexpr char kSSLDefaultCurves[] = "prime256v1:secp384r1:secp521r1";
inline constexpr char kSSLDefaultProtocols[] = "tls1.2";

const char* SSLGetCipherList();
const char* SSLGetCurvesList();
const char* SSLGetProtocolList();

// The options that switch off every protocol version that a list does not name: "ssl3", "tls1.0",
// "tls1.1" and "tls1.2" with commas or blanks between them. Nothing switches TLS 1.3 on. Other
// names are ignored, with a warning.
uint64_t SSLProtocolFlagsFromList(std::string_view list);
// The options that switch off those that a list names: "tlsv1", "tlsv1.1" and "tlsv1.2" with commas
// between them.
uint64_t SSLFlagsOfDisabledProtocols(std::string_view list);

// Warns of a setting that can't be followed. The same line is written once in a process: contexts
// are made by the dozen.
void SSLWarnOfSetting(const std::string& line);

// What contexts should set besides the protocols.
uint64_t SSLGetCommonOptions();

// Sets options, which alone decide about protocols, whatever the system's configuration says. Lets
// the crypto library accept the weak digests of the handshakes of TLS 1.0 and 1.1 when they leave
// one of these on. Comes before the choice of ciphers.
void SSLSetContextOptions(ssl_ctx_st* context, uint64_t options);
