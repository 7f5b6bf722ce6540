#pragma once

#include <cstdint>

#include "tarvex/lib/ssl/verify.h"

// Adds a line to the block's list, cut where its room ends, and the bits.
void SSLAddProblem(SSLVerifyParam* param, const char* text, uint64_t bits);

// The message of one kind of problem.
const char* SSLProblemMessage(int bit);

// The bits for an error of the connection's own chain check.
uint64_t SSLProblemFromVerifyError(int error);

// Whether a chain has this error because a certificate is revoked, or because nobody can tell.
bool SSLConcernsRevocation(int error);

// The bits by which a check of the system's authorities says that it does not know the peer's.
inline constexpr uint64_t kSSLUnknownAuthority =
      kSSLProblemChainUntrustedRoot | kSSLProblemUntrustedRoot | kSSLProblemIncompleteChain;

// The bits for an error that the system's authorities have with a chain, or with the peer's own
// certificate at its end.
uint64_t SSLProblemFromSystemError(int error, bool isPeerCertificate);
