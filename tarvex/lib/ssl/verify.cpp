/*
 * Judges a peer's certificate during the handshake and leaves verdict, flags and problem texts in
 * an SSLVerifyParam. SSL_VerifyCbHelper may run several times for one chain: the first call resets
 * the result and checks the peer's own certificate, each call with an error goes through
 * NoteChainError, and each ends in Decide. What one call learns reaches the next through
 * checkFlags, so all calls for a chain need the same param. The chain counts as good until an
 * error clears its flag, and a later error can still turn an earlier acceptance into a refusal.
 */
#include "tarvex/lib/ssl/verify.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <string_view>

#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/lib/ssl/initialisation.h"
#include "tarvex/lib/ssl/verify_internal.h"
#include "tarvex/lib/ssl/verify_problem.h"
#include "tarvex/lib/string/ascii.h"

namespace {

using UsageHandle = std::unique_ptr<EXTENDED_KEY_USAGE, CryptoReleaser<EXTENDED_KEY_USAGE_free>>;

struct Digest {
   const char* name;
   size_t size;
};

// Their places are the values of SSLVerifyParam::digestId.
constexpr Digest kDigests[] = {
      {"sha1", 20}, {"sha224", 28}, {"sha256", 32}, {"sha384", 48}, {"sha512", 64}};

// Two hex digits for each byte and a colon between bytes: 20 bytes give 59 characters, 32 give 95.
constexpr size_t ThumbprintLength(size_t digestSize) {
   return 3 * digestSize - 1;
}

uint32_t SSLComputePeerThumbprint(const X509* certificate, const char* expected, char* out,
                                  size_t size) {
   uint32_t id = 0;
   // The length of the expected text picks the digest, so 95 characters mean sha256. Any other
   // length, an empty text included, leaves the first entry, sha1.
   for (uint32_t i = 0; i < std::size(kDigests); ++i) {
      if (strlen(expected) == ThumbprintLength(kDigests[i].size)) {
         id = i;
      }
   }
   VERIFY(SSL_GetCertThumbprint(certificate, kDigests[id].name, out, size));
   return id;
}

bool SSLCheckHostName(X509* certificate, SSLVerifyParam* param) {
   // Without a name to compare, the match fails but no problem is listed. Only a thumbprint or the
   // mode can then let the peer in.
   if (!*param->hostName) {
      return false;
   }
   if (SSLMatchCertificateHost(certificate, param->hostName)) {
      return true;
   }
   SSLAddProblem(param, "Host name does not match the subject name(s) in certificate.",
                 kSSLProblemName);
   return false;
}

bool SSLHasExtendedKeyUsage(const X509* certificate, int purpose) {
   const UsageHandle usages(static_cast<EXTENDED_KEY_USAGE*>(
         X509_get_ext_d2i(certificate, NID_ext_key_usage, nullptr, nullptr)));
   // A certificate without this extension is not limited to certain purposes.
   if (!usages) {
      return true;
   }
   for (int i = 0; i < sk_ASN1_OBJECT_num(usages.get()); ++i) {
      if (OBJ_obj2nid(sk_ASN1_OBJECT_value(usages.get(), i)) == purpose) {
         return true;
      }
   }
   return false;
}

bool SSLCheckServerAuthUsage(const X509* certificate, SSLVerifyParam* param) {
   if (SSLHasExtendedKeyUsage(certificate, NID_server_auth)) {
      return true;
   }
   SSLAddProblem(param, "Invalid certificate usage. Non server auth key usage.",
                 kSSLProblemServerUsage);
   return false;
}

bool CheckVersion(const X509* certificate, SSLVerifyParam* param) {
   // The stored number is one less than the version, so X509_VERSION_3 is 2.
   if (X509_get_version(certificate) >= X509_VERSION_3) {
      return true;
   }
   SSLAddProblem(param, "Certificate with insecure version less than 3", kSSLProblemVersion);
   return false;
}

// Has to run before anything of this handshake is noted, since it empties the problem list and all
// flags. selfSigned compares only the two names; no signature is checked for it.
void SSLResetVerifyResult(const X509* certificate, SSLVerifyParam* param) {
   param->digestId = SSLComputePeerThumbprint(certificate, param->expectedThumbprint,
                                              param->peerThumbprint, sizeof param->peerThumbprint);
   param->trusted = false;
   param->result = kSSLRefused;
   param->selfSigned =
         X509_NAME_cmp(X509_get_subject_name(certificate), X509_get_issuer_name(certificate)) == 0;
   *param->problemText = '\0';
   param->problemMask = 0;
   param->checkFlags = kSSLChainOk;
}

// The system's authorities are asked once the connection's own have refused the chain, so that the
// list holds no problem that decided nothing. They know of no revocation: they cannot overrule it,
// nor stand in for a list that is missing, out of date or not the authority's own.
void NoteChainError(X509_STORE_CTX* context, int error, SSLVerifyParam* param,
                    SystemStore systemStore) {
   uint32_t& flags = param->checkFlags;
   const bool isAboutRevocation = SSLConcernsRevocation(error);
   const bool isFirst = flags & kSSLChainOk;
   flags &= ~kSSLChainOk;
   // Only the first error is examined, with one exception: when the system's authorities have
   // accepted the chain and a revocation error follows, that acceptance is withdrawn and the error
   // is listed. Later errors of other kinds change nothing.
   if (!isFirst && !(isAboutRevocation && flags & kSSLSystemTrusts)) {
      return;
   }
   flags &= ~kSSLSystemTrusts;
   bool isKnownToSystem = false;
   // Authorities that the caller supplied are final, so the system is not asked beside them.
   if (!isAboutRevocation && !param->trustedCerts && systemStore == SystemStore::kAsk) {
      const uint64_t problems = SSLVerifyCertAgainstExternalStore(context, param);
      if (problems == 0) {
         flags |= kSSLSystemTrusts;
         return;
      }
      isKnownToSystem = !(problems & (kSSLUnknownAuthority | kSSLProblemCheckFailed));
   }
   // If the system knows the authority but finds, say, an expired certificate, the expiry is
   // already listed. The connection's own complaint of an unknown authority would mislead then and
   // is left out. The chain is still refused.
   if (!isKnownToSystem || !(SSLProblemFromSystemError(error, false) & kSSLUnknownAuthority)) {
      SSLAddProblem(param, X509_verify_cert_error_string(error), SSLProblemFromVerifyError(error));
   }
}

void CheckCertificate(X509* certificate, SSLVerifyParam* param) {
   const auto note = [param](SSLCheckFlag flag, bool isSet) {
      if (isSet) {
         param->checkFlags |= flag;
      }
   };
   note(kSSLNameMatches, SSLCheckHostName(certificate, param));
   // Both texts come from the same digest, because the expected one's length chose it. Upper and
   // lower case hex digits count as equal.
   note(kSSLThumbprintMatches,
        *param->expectedThumbprint &&
              Ascii_EqualIgnoringCase(param->peerThumbprint, param->expectedThumbprint));
   note(kSSLVersionOk, CheckVersion(certificate, param));
   // Usage matters only when the peer is a server; in the other modes the flag is set without a
   // look.
   note(kSSLUsageOk,
        param->mode != kSSLVerifyServer || SSLCheckServerAuthUsage(certificate, param));
}

// A renegotiation verifies with a new context, so the mark on it says whether the checks have run
// for this handshake. The first call may be for any certificate: errors of the peer's own come
// before the topmost is looked at.
bool IsFirstCall(X509_STORE_CTX* context) {
   static const int index = CRYPTO_get_ex_new_index(CRYPTO_EX_INDEX_X509_STORE_CTX, 0, nullptr,
                                                    nullptr, nullptr, nullptr);
   if (X509_STORE_CTX_get_ex_data(context, index)) {
      return false;
   }
   // The stored value serves only as a mark that is not null, so it needs no release.
   X509_STORE_CTX_set_ex_data(context, index, context);
   return true;
}

// Works the verdict out afresh from the flags on each call. A good chain with the wrong host name
// gives trusted true but the result kSSLRefused, unless a rule below accepts it.
bool Decide(SSLVerifyParam* param) {
   const uint32_t flags = param->checkFlags;
   param->trusted =
         flags & (kSSLChainOk | kSSLSystemTrusts) && flags & kSSLVersionOk && flags & kSSLUsageOk;
   param->result = kSSLRefused;
   const bool trustedByName =
         param->trusted && flags & kSSLNameMatches && param->mode != kSSLVerifyThumbprint;
   // A matching thumbprint is enough by itself, in any mode and even when the chain failed.
   // Acceptance on either ground also empties the problem list.
   if (trustedByName || flags & kSSLThumbprintMatches) {
      *param->problemText = '\0';
      param->problemMask = 0;
      param->result = trustedByName ? kSSLTrusted : kSSLThumbprintMatched;
   } else if (param->mode == kSSLVerifyClient) {
      // This counts as accepted: the handshake goes on, and the result tells the caller that the
      // client is not trusted.
      param->result = kSSLClientNotTrusted;
   } else if (SSL_GetVerifySSLCertificates() != 0) {
      Warning(
            "%s: Certificate verification is disabled, so connection will proceed despite the "
            "error\n",
            "SSL_VerifyCbHelper");
      param->result = kSSLRefusalIgnored;
   }
   return param->result != kSSLRefused;
}

}  // namespace

X509* SSLGetPeerLeafCert(X509_STORE_CTX* context) {
   return X509_STORE_CTX_get0_cert(context);
}

bool SSL_GetCertThumbprint(const X509* certificate, const char* digest, char* out, size_t size) {
   const CryptoErrorScope errors;
   unsigned char bytes[EVP_MAX_MD_SIZE];
   unsigned count = 0;
   // Cleared first, so that a failure leaves an empty string.
   memset(out, 0, size);
   const EVP_MD* method = EVP_get_digestbyname(digest);
   if (!method || X509_digest(certificate, method, bytes, &count) != 1 || count == 0) {
      return false;
   }
   // Each byte takes three characters, the last one's third being the terminating null, so 32
   // bytes need 96. Tested before the first write.
   VERIFY(3 * count <= size);
   for (unsigned i = 0; i < count; ++i) {
      *out++ = kUpperHexDigits[bytes[i] >> 4];
      *out++ = kUpperHexDigits[bytes[i] & 15];
      *out++ = i + 1 < count ? ':' : '\0';
   }
   return true;
}

bool SSL_VerifyCbHelper(X509_STORE_CTX* context, SSLVerifyParam* param, SystemStore systemStore) {
   const int error = X509_STORE_CTX_get_error(context);
   const bool isFirst = IsFirstCall(context);
   if (isFirst) {
      // Before NoteChainError, whose flags and problems a later reset would erase.
      SSLResetVerifyResult(SSLGetPeerLeafCert(context), param);
   }
   if (error != X509_V_OK) {
      NoteChainError(context, error, param, systemStore);
   }
   if (isFirst) {
      // After NoteChainError, so that a chain problem from this call is noted ahead of those of
      // the certificate itself.
      CheckCertificate(SSLGetPeerLeafCert(context), param);
   }
   const bool accepted = Decide(param);
   if (!accepted && error == X509_V_OK) {
      // What the peer is told, which would else look for a fault of ours.
      X509_STORE_CTX_set_error(context, param->checkFlags & kSSLNameMatches
                                              ? X509_V_ERR_INVALID_PURPOSE
                                              : X509_V_ERR_HOSTNAME_MISMATCH);
   }
   // SSL_get_error looks at this thread's error queue, so entries left by these checks could make
   // a later result look like a failure.
   ERR_clear_error();
   return accepted;
}
