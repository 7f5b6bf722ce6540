#pragma once

#include <string>

#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/verify.h"

// Whether the system's authorities (the folder and the file of the crypto library, or SSL_CERT_DIR
// and SSL_CERT_FILE) may make a peer trusted that the connection's own do not.
enum class SystemStore { kAsk, kIgnore };

// The decision about a peer, for the callback of SSL_set_verify: called for each certificate and
// each error of the chain, it runs the checks at a handshake's first call and decides at every one.
// False ends the handshake. Leaves the error queue empty.
bool SSL_VerifyCbHelper(X509_STORE_CTX* context, SSLVerifyParam* param,
                        SystemStore systemStore = SystemStore::kAsk);

// The peer's own certificate, still owned by the context.
X509* SSLGetPeerLeafCert(X509_STORE_CTX* context);

// Whether a certificate is for this host name or address. Alternative names decide; the common name
// counts only where there is no DNS name among them. "*.a.test" stands for one label.
bool SSLMatchCertificateHost(const X509* certificate, const char* hostName);

// Names the host that a client wants in its handshake, for servers that have several certificates.
// Does nothing for an address or an empty name.
void SSLSetServerName(SSL* connection, const char* hostName);

// Writes the thumbprint, upper-case pairs joined by colons, by the digest of this name ("sha1").
// False when it cannot be computed; a buffer that is too small ends the process.
bool SSL_GetCertThumbprint(const X509* certificate, const char* digest, char* out, size_t size);

// Whether the system's authorities vouch for the peer's chain, under the demands that the
// connection makes on chains: 0, or the problems. Those are added to the block, but for an unknown
// authority that the connection's own store knows. Reads the system's folder each time, its file
// only when that has changed.
uint64_t SSLVerifyCertAgainstExternalStore(X509_STORE_CTX* context, SSLVerifyParam* param);
