#pragma once

#include "tarvex/lib/ssl/crypto_objects.h"

struct SSLServerIdentity {
   X509Handle certificate;
   PKeyHandle key;
};

// Reads the process's own certificate and key anew, so that replaced files count from the next
// connection on. Both empty, with a warning, when one can't be read or they don't belong together.
SSLServerIdentity SSLLoadCertificates();

// Warns, once for each certificate, when the one that a server shows is not valid now: its clients
// go away, and most tell nobody why.
void SSLCheckOwnCertificate(const SSL* connection);

// A copy of the bytes, or of the whole open file, for the crypto library to read; null, with a
// warning, on failure.
BioHandle SSLCreateMemBIO(const void* bytes, size_t length);
BioHandle SSLCreateMemBIOFromFile(int file);
