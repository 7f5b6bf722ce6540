#pragma once

#include <cstdint>

#include "tarvex/api.h"
#include "tarvex/lib/memory/dyn_buf.h"

struct ssl_ctx_st;

// Gives a context the process's own certificate and key: "rui.crt" and "rui.key", both PEM, in the
// folder "SSL" of the maker's application data. False, with a warning, when they can't be read or
// don't belong together; the context keeps what it had then.
TARVEX_API bool SSL_LoadCertificatesWithContext(ssl_ctx_st* context);

// Appends a certificate's PEM text.
TARVEX_API bool SSL_DER2PEM(const uint8_t* der, uint32_t length, DynBuf* pem);
