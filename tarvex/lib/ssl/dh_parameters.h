#pragma once

#include "tarvex/lib/ssl/crypto_library.h"

// Makes a connection that has its certificate use the Diffie-Hellman parameters that the host has
// put beside the default certificate: dh2048.pem, or dh4096.pem for keys of more than 2048 bits.
// Without a file the crypto library's own groups stay in use.
void SSLUseDHParams(SSL* connection);

// The files are read once; this makes the next connection read them again.
void SSLForgetDHParams();
