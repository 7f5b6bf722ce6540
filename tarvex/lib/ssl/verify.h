#pragma once

#include <cstddef>
#include <cstdint>

#include "tarvex/api.h"

enum SSLVerifyMode : uint32_t {
   kSSLVerifyServer = 0,      // the peer is a server
   kSSLVerifyClient = 1,      // the peer is a client that was asked for its certificate
   kSSLVerifyThumbprint = 2,  // nothing but the thumbprint counts
};

enum SSLVerifyResult : uint32_t {
   kSSLNotVerified = 0,
   kSSLRefused = 1,
   kSSLRefusalIgnored = 2,    // by SSL_SetVerifySSLCertificates
   kSSLClientNotTrusted = 3,  // the handshake goes on; who asked decides
   kSSLThumbprintMatched = 4,
   kSSLTrusted = 5,  // a trusted chain, and the name is right
};

// What a handshake expects of its peer, and what it found. Belongs to one connection; the caller
// zeroes it, fills the first part, and keeps it until the handshake has ended.
struct SSLVerifyParam {
   // Empty: no name matches.
   char hostName[512];
   // Hexadecimal pairs joined by colons, in either case. Their number chooses the digest, from
   // SHA-1 to SHA-512. Empty: none matches.
   char expectedThumbprint[192];
   // PEM texts. When set, only chains to these certificates are trusted.
   const char* const* trustedCerts;
   int32_t numTrustedCerts;
   uint32_t mode;  // SSLVerifyMode

   uint32_t digestId;  // of peerThumbprint: 0 SHA-1, 1 SHA-224, 2 SHA-256, 3 SHA-384, 4 SHA-512
   char peerThumbprint[192];
   bool trusted;     // the chain is, and the certificate may be used for this
   uint32_t result;  // SSLVerifyResult
   bool selfSigned;
   char problemText[512];  // a list for people, cut where the room ends
   uint64_t problemMask;   // all problems, as bits (see verify_problem.h)
   uint32_t checkFlags;    // SSLCheckFlag
};

enum SSLCheckFlag : uint32_t {
   kSSLChainOk = 0x01,  // the checks have run, and no error of the chain has been reported since
   kSSLSystemTrusts = 0x02,  // asked only when one has
   kSSLNameMatches = 0x04,
   kSSLThumbprintMatches = 0x08,
   kSSLVersionOk = 0x10,
   kSSLUsageOk = 0x20,
};
