#pragma once

#include <cstddef>

#include "tarvex/lib/ssl/crypto_library.h"

// The crypto library looks its algorithms up in tables that it locks, a few thousand times to read
// one certificate. So handshakes that run at once hold each other up, unless they use contexts of
// the library that are not the same: each has tables of its own.
constexpr size_t kSSLLibraryContexts = 8;

// Null, which stands for the library's first context, while that one has more than the usual
// algorithms: somebody has chosen them, and the others don't know.
OSSL_LIB_CTX* SSLGetLibraryContext(size_t index);
