/*
 * Turns error codes of the crypto library into bits of SSLProblem, and collects such bits and
 * readable lines in a connection's SSLVerifyParam. The lookups by error code share one table
 * through Find and differ in the columns they read: the connection's own check takes one, the
 * check of the system's authorities takes another and adds a third for the peer's certificate.
 * Message texts sit in a second table, found by bit number. SSLAddProblem looks nothing up: it
 * adds the text and the bits it is given to the block, which must have been zeroed before the
 * first call.
 */
#include "tarvex/lib/ssl/verify_problem.h"

#include <cstring>
#include <iterator>
#include <string>

#include "tarvex/lib/ssl/crypto_library.h"

namespace {

// The index is the bit number in SSLProblem, so the order must follow that enum: kSSLProblemTime
// is bit 22, and kMessages[22] is "The certificate is not time-valid." An entry added or removed
// in the middle would silently shift the meaning of those behind it. Neighbouring literals form
// one entry until a comma ends it. The table stops at bit 39, so kSSLProblemCriticalExtension (40)
// and kSSLProblemOther (63) get the general text of SSLProblemMessage.
constexpr const char* kMessages[] = {
      "The host's certificate is self-signed.",
      "The host name used for the connection does not match the subject name on the host "
      "certificate.",
      "A certificate in the host's chain is not time-valid.",
      "Certificates in the host's certificate chain are not properly time-nested.",
      "Trust for a certificate in the host's chain has been revoked.",
      "A certificate in the host's chain does not have a valid signature.",
      "A certificate in the host's chain is not valid in its proposed usage.",
      "A certificate in the host's chain is based on an untrusted root.",
      "A certificate in the host's chain has an unknown revocation status.",
      "A cycle in the certificate chain of trust was detected.",
      "A certificate in the host's chain is explicitly not trusted.",
      "One of the certificates has an invalid extension.",
      "The certificate or one of the certificates in the certificate chain has a policy "
      "constraints extension, and one of the issued certificates has a disallowed policy mapping "
      "extension or a missing required issuance policies extension.",
      "The certificate or one of the certificates in the certificate chain has a basic constraints "
      "extension, and either the certificate cannot be used to issue other certificates, or the "
      "chain path length has been exceeded.",
      "The certificate or one of the certificates in the certificate chain has an invalid name "
      "constraints extension.",
      "The name constraints extension of the certificate or one of the certificates in the "
      "certificate chain contains unsupported fields. The minimum and maximum fields are not "
      "supported. Minimum must always be zero and maximum must always be absent.",
      "The certificate or one of the certificates in the certificate chain has a name constraints "
      "extension and there is no name constraint for one of the name choices in the end "
      "certificate.",
      "The certificate or one of the certificates in the certificate chain has a name constraints "
      "extension, and a permitted name constraint is missing for one of the name choices in the "
      "end certificate.",
      "The certificate or one of the certificates in the certificate chain has a name constraints "
      "extension, and there is a name choice in the end certificate that is explicitly excluded.",
      "The certificate or one of the certificates in the certificate chain has an offline or stale "
      "revocation status.",
      "The end certificate has no resultant issuance policies, and there is an issuing "
      "certification authority certificate that has a policy constraints extension requiring it.",
      "The certificate does not support a critical extension.",
      "The certificate is not time-valid.",
      "The certificate is not properly time-nested.",
      "Trust for the certificate has been revoked.",
      "The certificate has no valid signature.",
      "The certificate is invalid for its proposed usage.",
      "The certificate is based on an untrusted root.",
      "The revocation status of the certificate is unknown.",
      "The certificate is part of a cycle in its chain of trust.",
      "The certificate is explicitly not trusted.",
      "The host certificate chain is incomplete.",
      "A certificate trust list used to create this chain was not time-valid.",
      "A certificate trust list used to create this chain did not have a valid signature.",
      "A certificate trust list used to create this chain is not valid for this usage.",
      "There was an error when trying to check the server's SSL certificate.",
      "The length of the certificate key is too short.",
      "The certificate uses an unsafe digest algorithm.",
      "The certificate version is invalid.",
      "This certificate's extended key usage extension does not allow it to be used for server "
      "authentication.",
};

// What an error of the crypto library means: to the connection's own check, and to that of the
// system's authorities, which tells the chain from the peer's certificate.
struct VerifyError {
   // The key that Find compares. Each code has one row; of two rows with the same code, only the
   // first would be reached.
   int error;
   // Can name another kind of problem than the next column: a revocation list that has expired is
   // kSSLProblemTime here and kSSLProblemRevocationStale there.
   uint64_t connection;
   // Reported wherever in the chain the error lies. SSLConcernsRevocation reads this column too,
   // so a changed bit can also change its answer.
   uint64_t chain;
   // Added only when the error lies with the peer's own certificate. Rows that leave it out get 0
   // and report the same bits at every place in the chain.
   uint64_t peer = 0;
};

// The order of the rows does not matter. For example, X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT is
// kSSLProblemSelfSigned to the connection's check, but kSSLProblemChainUntrustedRoot plus
// kSSLProblemUntrustedRoot to the system's; a missing issuer is kSSLProblemIncompleteChain to the
// latter. These three system bits make up kSSLUnknownAuthority, so a row given another bit would
// no longer count as an unknown authority.
constexpr VerifyError kVerifyErrors[] = {
      {X509_V_ERR_UNSPECIFIED, kSSLProblemOther, kSSLProblemCheckFailed},
      {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT, kSSLProblemUntrustedRoot, kSSLProblemIncompleteChain},
      {X509_V_ERR_UNABLE_TO_GET_CRL, kSSLProblemRevocationUnknown,
       kSSLProblemChainRevocationUnknown, kSSLProblemRevocationUnknown},
      {X509_V_ERR_UNABLE_TO_DECRYPT_CERT_SIGNATURE, kSSLProblemSignature, kSSLProblemChainSignature,
       kSSLProblemSignature},
      {X509_V_ERR_UNABLE_TO_DECRYPT_CRL_SIGNATURE, kSSLProblemRevocationUnknown,
       kSSLProblemChainRevocationUnknown, kSSLProblemRevocationUnknown},
      {X509_V_ERR_UNABLE_TO_DECODE_ISSUER_PUBLIC_KEY, kSSLProblemSignature,
       kSSLProblemChainSignature, kSSLProblemSignature},
      {X509_V_ERR_NO_ISSUER_PUBLIC_KEY, kSSLProblemSignature, kSSLProblemChainSignature,
       kSSLProblemSignature},
      {X509_V_ERR_CERT_SIGNATURE_FAILURE, kSSLProblemSignature, kSSLProblemChainSignature,
       kSSLProblemSignature},
      {X509_V_ERR_CRL_SIGNATURE_FAILURE, kSSLProblemSignature, kSSLProblemChainRevocationUnknown,
       kSSLProblemRevocationUnknown},
      {X509_V_ERR_CERT_NOT_YET_VALID, kSSLProblemTime, kSSLProblemChainTime, kSSLProblemTime},
      {X509_V_ERR_CERT_HAS_EXPIRED, kSSLProblemTime, kSSLProblemChainTime, kSSLProblemTime},
      {X509_V_ERR_CRL_NOT_YET_VALID, kSSLProblemTime, kSSLProblemRevocationStale,
       kSSLProblemRevocationStale},
      {X509_V_ERR_CRL_HAS_EXPIRED, kSSLProblemTime, kSSLProblemRevocationStale,
       kSSLProblemRevocationStale},
      {X509_V_ERR_ERROR_IN_CERT_NOT_BEFORE_FIELD, kSSLProblemUsage, kSSLProblemChainTime,
       kSSLProblemTime},
      {X509_V_ERR_ERROR_IN_CERT_NOT_AFTER_FIELD, kSSLProblemUsage, kSSLProblemChainTime,
       kSSLProblemTime},
      {X509_V_ERR_ERROR_IN_CRL_LAST_UPDATE_FIELD, kSSLProblemUsage,
       kSSLProblemChainRevocationUnknown, kSSLProblemRevocationUnknown},
      {X509_V_ERR_ERROR_IN_CRL_NEXT_UPDATE_FIELD, kSSLProblemUsage,
       kSSLProblemChainRevocationUnknown, kSSLProblemRevocationUnknown},
      {X509_V_ERR_OUT_OF_MEM, kSSLProblemCheckFailed, kSSLProblemCheckFailed},
      {X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT, kSSLProblemSelfSigned, kSSLProblemChainUntrustedRoot,
       kSSLProblemUntrustedRoot},
      {X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN, kSSLProblemUntrustedRoot,
       kSSLProblemChainUntrustedRoot, kSSLProblemUntrustedRoot},
      {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY, kSSLProblemUntrustedRoot,
       kSSLProblemIncompleteChain},
      {X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE, kSSLProblemSignature,
       kSSLProblemIncompleteChain},
      {X509_V_ERR_CERT_CHAIN_TOO_LONG, kSSLProblemSignature, kSSLProblemBasicConstraints},
      {X509_V_ERR_CERT_REVOKED, kSSLProblemRevoked, kSSLProblemChainRevoked, kSSLProblemRevoked},
      {X509_V_ERR_INVALID_CA, kSSLProblemUsage, kSSLProblemBasicConstraints},
      {X509_V_ERR_PATH_LENGTH_EXCEEDED, kSSLProblemCycle, kSSLProblemBasicConstraints},
      {X509_V_ERR_INVALID_PURPOSE, kSSLProblemUsage, kSSLProblemChainUsage, kSSLProblemUsage},
      {X509_V_ERR_CERT_UNTRUSTED, kSSLProblemDistrusted, kSSLProblemChainDistrusted,
       kSSLProblemDistrusted},
      {X509_V_ERR_CERT_REJECTED, kSSLProblemDistrusted, kSSLProblemChainDistrusted,
       kSSLProblemDistrusted},
      {X509_V_ERR_SUBJECT_ISSUER_MISMATCH, kSSLProblemUsage, kSSLProblemIncompleteChain},
      {X509_V_ERR_AKID_SKID_MISMATCH, kSSLProblemUsage, kSSLProblemIncompleteChain},
      {X509_V_ERR_AKID_ISSUER_SERIAL_MISMATCH, kSSLProblemUsage, kSSLProblemIncompleteChain},
      {X509_V_ERR_KEYUSAGE_NO_CERTSIGN, kSSLProblemSignature, kSSLProblemChainUsage,
       kSSLProblemUsage},
      {X509_V_ERR_UNABLE_TO_GET_CRL_ISSUER, kSSLProblemRevocationUnknown,
       kSSLProblemChainRevocationUnknown, kSSLProblemRevocationUnknown},
      {X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION, kSSLProblemCriticalExtension,
       kSSLProblemChainCriticalExtension},
      {X509_V_ERR_KEYUSAGE_NO_CRL_SIGN, kSSLProblemSignature, kSSLProblemChainRevocationUnknown,
       kSSLProblemRevocationUnknown},
      {X509_V_ERR_UNHANDLED_CRITICAL_CRL_EXTENSION, kSSLProblemCriticalExtension,
       kSSLProblemChainRevocationUnknown, kSSLProblemRevocationUnknown},
      {X509_V_ERR_INVALID_NON_CA, kSSLProblemUsage, kSSLProblemBasicConstraints},
      {X509_V_ERR_PROXY_PATH_LENGTH_EXCEEDED, kSSLProblemUsage, kSSLProblemBasicConstraints},
      {X509_V_ERR_KEYUSAGE_NO_DIGITAL_SIGNATURE, kSSLProblemSignature, kSSLProblemChainUsage,
       kSSLProblemUsage},
      {X509_V_ERR_PROXY_CERTIFICATES_NOT_ALLOWED, kSSLProblemUsage, kSSLProblemChainUsage,
       kSSLProblemUsage},
      {X509_V_ERR_INVALID_EXTENSION, kSSLProblemOther, kSSLProblemInvalidExtension},
      {X509_V_ERR_INVALID_POLICY_EXTENSION, kSSLProblemOther, kSSLProblemPolicyConstraints},
      {X509_V_ERR_NO_EXPLICIT_POLICY, kSSLProblemOther, kSSLProblemMissingPolicy},
      {X509_V_ERR_PERMITTED_VIOLATION, kSSLProblemOther, kSSLProblemNameNotPermitted},
      {X509_V_ERR_EXCLUDED_VIOLATION, kSSLProblemOther, kSSLProblemNameExcluded},
      {X509_V_ERR_SUBTREE_MINMAX, kSSLProblemOther, kSSLProblemUnsupportedNameConstraint},
      {X509_V_ERR_DIFFERENT_CRL_SCOPE, kSSLProblemOther, kSSLProblemChainRevocationUnknown,
       kSSLProblemRevocationUnknown},
      {X509_V_ERR_CRL_PATH_VALIDATION_ERROR, kSSLProblemOther, kSSLProblemChainRevocationUnknown,
       kSSLProblemRevocationUnknown},
      {X509_V_ERR_UNSUPPORTED_CONSTRAINT_TYPE, kSSLProblemOther, kSSLProblemNameConstraints},
      {X509_V_ERR_UNSUPPORTED_CONSTRAINT_SYNTAX, kSSLProblemOther, kSSLProblemNameConstraints},
      {X509_V_ERR_UNSUPPORTED_NAME_SYNTAX, kSSLProblemOther, kSSLProblemNameConstraints},
      {X509_V_ERR_APPLICATION_VERIFICATION, kSSLProblemCheckFailed, kSSLProblemCheckFailed},
      {X509_V_ERR_EE_KEY_TOO_SMALL, kSSLProblemShortKey, kSSLProblemShortKey},
      {X509_V_ERR_CA_KEY_TOO_SMALL, kSSLProblemShortKey, kSSLProblemShortKey},
      {X509_V_ERR_CA_MD_TOO_WEAK, kSSLProblemWeakDigest, kSSLProblemWeakDigest},
};

// Stands in for codes without a row, so that an error the table does not know still sets a bit and
// is not taken for success.
constexpr VerifyError kUnknownError = {0, kSSLProblemOther, kSSLProblemOther};

// Never fails. The reference points into constant tables and stays valid. X509_V_OK has no row
// either and yields kUnknownError, so callers that may hold it must test for it first.
const VerifyError& Find(int error) {
   for (const VerifyError& row : kVerifyErrors) {
      if (row.error == error) {
         return row;
      }
   }
   return kUnknownError;
}

}  // namespace

// Reads the list back from the block, extends it and writes it out again, so the block itself is
// the only state between calls. The text must not be null, and problemText must end in a NUL
// within its array.
void SSLAddProblem(SSLVerifyParam* param, const char* text, uint64_t bits) {
   std::string list = param->problemText;
   // An empty list marks the first problem, so the heading is written once.
   if (list.empty()) {
      list = "The remote host certificate has these problems:";
   }
   // The size is read after both appends, because C++17 evaluates the object expression of a call
   // before its arguments. At most 511 of the 512 bytes hold text, which leaves one for the NUL.
   list.append("\n\n* ").append(text).resize(std::min(list.size(), sizeof param->problemText - 1));
   // The extra byte copies the NUL that c_str() guarantees.
   memcpy(param->problemText, list.c_str(), list.size() + 1);
   // Set even when the text was cut or found no room at all, so the mask stays complete where the
   // list is not.
   param->problemMask |= bits;
}

// Takes a bit number, not a mask: 2 for kSSLProblemChainTime, whose value is 4. A negative number
// becomes a huge size_t in the cast, so one comparison catches both ends of the range.
const char* SSLProblemMessage(int bit) {
   return static_cast<size_t>(bit) < std::size(kMessages) ? kMessages[bit]
                                                          : "Other certificate trust error.";
}

// X509_V_OK is handled here because Find would answer it with kSSLProblemOther, and a good chain
// would seem to have a problem.
uint64_t SSLProblemFromVerifyError(int error) {
   return error == X509_V_OK ? 0 : Find(error).connection;
}

// Decides by the chain column, since the connection's column mixes revocation lists with
// certificates: an expired list and an expired certificate are both kSSLProblemTime there, but
// only the list has kSSLProblemRevocationStale here. An unknown code gives false.
bool SSLConcernsRevocation(int error) {
   return Find(error).chain & (kSSLProblemChainRevoked | kSSLProblemChainRevocationUnknown |
                               kSSLProblemRevocationStale);
}

// For an expired certificate, an authority in the chain gives kSSLProblemChainTime (0x4), and the
// peer's own gives kSSLProblemTime as well (0x400004 together). Call it only with an error:
// X509_V_OK would come back as kSSLProblemOther.
uint64_t SSLProblemFromSystemError(int error, bool isPeerCertificate) {
   const VerifyError& row = Find(error);
   return row.chain | (isPeerCertificate ? row.peer : 0);
}
