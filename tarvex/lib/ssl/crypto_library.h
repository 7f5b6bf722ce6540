#pragma once

// The one header through which the library sees the crypto library.

#include <openssl/crypto.h>
#include <openssl/evp.h>
