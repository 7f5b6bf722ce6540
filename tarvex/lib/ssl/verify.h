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

// What is wrong with a peer's certificate: the bits of SSLVerifyParam::problemMask.
//
// One that has expired, or is not valid yet, shows as kSSLProblemTime. An unknown authority shows
// as kSSLProblemUntrustedRoot, kSSLProblemIncompleteChain or, when the peer signed for itself,
// kSSLProblemSelfSigned. The system's authorities, who are asked too, report each problem of a
// chain by the bit with "Chain", and those of the peer's own certificate by the other as well.
enum SSLProblem : uint64_t {
   kSSLProblemSelfSigned = uint64_t{1} << 0,
   kSSLProblemName = uint64_t{1} << 1,
   kSSLProblemChainTime = uint64_t{1} << 2,
   kSSLProblemChainTimeNesting = uint64_t{1} << 3,
   kSSLProblemChainRevoked = uint64_t{1} << 4,
   kSSLProblemChainSignature = uint64_t{1} << 5,
   kSSLProblemChainUsage = uint64_t{1} << 6,
   kSSLProblemChainUntrustedRoot = uint64_t{1} << 7,
   kSSLProblemChainRevocationUnknown = uint64_t{1} << 8,
   kSSLProblemChainCycle = uint64_t{1} << 9,
   kSSLProblemChainDistrusted = uint64_t{1} << 10,
   kSSLProblemInvalidExtension = uint64_t{1} << 11,
   kSSLProblemPolicyConstraints = uint64_t{1} << 12,
   kSSLProblemBasicConstraints = uint64_t{1} << 13,
   kSSLProblemNameConstraints = uint64_t{1} << 14,
   kSSLProblemUnsupportedNameConstraint = uint64_t{1} << 15,
   kSSLProblemMissingNameConstraint = uint64_t{1} << 16,
   kSSLProblemNameNotPermitted = uint64_t{1} << 17,
   kSSLProblemNameExcluded = uint64_t{1} << 18,
   kSSLProblemRevocationStale = uint64_t{1} << 19,
   kSSLProblemMissingPolicy = uint64_t{1} << 20,
   kSSLProblemChainCriticalExtension = uint64_t{1} << 21,
   kSSLProblemTime = uint64_t{1} << 22,
   kSSLProblemTimeNesting = uint64_t{1} << 23,
   kSSLProblemRevoked = uint64_t{1} << 24,
   kSSLProblemSignature = uint64_t{1} << 25,
   kSSLProblemUsage = uint64_t{1} << 26,
   kSSLProblemUntrustedRoot = uint64_t{1} << 27,
   kSSLProblemRevocationUnknown = uint64_t{1} << 28,
   kSSLProblemCycle = uint64_t{1} << 29,
   kSSLProblemDistrusted = uint64_t{1} << 30,
   kSSLProblemIncompleteChain = uint64_t{1} << 31,
   kSSLProblemTrustListTime = uint64_t{1} << 32,
   kSSLProblemTrustListSignature = uint64_t{1} << 33,
   kSSLProblemTrustListUsage = uint64_t{1} << 34,
   kSSLProblemCheckFailed = uint64_t{1} << 35,
   kSSLProblemShortKey = uint64_t{1} << 36,
   kSSLProblemWeakDigest = uint64_t{1} << 37,
   kSSLProblemVersion = uint64_t{1} << 38,
   kSSLProblemServerUsage = uint64_t{1} << 39,
   kSSLProblemCriticalExtension = uint64_t{1} << 40,
   kSSLProblemOther = uint64_t{1} << 63,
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
   uint64_t problemMask;   // all problems, as bits of SSLProblem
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
