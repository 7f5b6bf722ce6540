#pragma once

#include <cstdint>

#include "tarvex/api.h"

struct ssl_ctx_st;

// TLS for hosts that bring their own sockets. SSL_Init comes before everything in connection.h.

// Loads the crypto library and makes the default context; later calls return at once. The library
// is also looked for in a folder: the one that `findFolder` returns, as a text from malloc, when it
// is called with the directory and `data`; without it the directory itself, which may be null.
TARVEX_API void SSL_Init(char* (*findFolder)(const char* directory, void* data),
                         const char* directory, void* data);

// Frees what SSL_Init made. No other thread may use TLS at that time; SSL_Init may follow.
TARVEX_API void SSL_Exit();

// A new context with the process's settings ("tls.ciphers", "tls.curves" and "tls.protocols" of its
// preferences), which the caller frees.
TARVEX_API ssl_ctx_st* SSL_NewContext();
TARVEX_API void SSL_FreeContext(ssl_ctx_st* context);

// Null before SSL_Init and after SSL_Exit.
TARVEX_API ssl_ctx_st* SSL_DefaultContext();

// 0, which is so at the start: a peer that fails the verification is refused. Otherwise the
// connection goes on with a warning.
TARVEX_API int32_t SSL_GetVerifySSLCertificates();
