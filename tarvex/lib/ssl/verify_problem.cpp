#include "tarvex/lib/ssl/verify_problem.h"

#include <cstring>
#include <iterator>
#include <string>

#include "tarvex/lib/ssl/crypto_library.h"

namespace {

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

constexpr int kCheckFailed = 35;
constexpr int kNoBit = -1;

// What an error of the crypto library means: to the connection's own check, and to that of the
// system's authorities, which tells the chain from the peer's certificate.
struct VerifyError {
   int error;
   int connection;
   int chain;
   int peer = kNoBit;
};

constexpr VerifyError kVerifyErrors[] = {
      {X509_V_ERR_UNSPECIFIED, kSSLOtherProblem, kCheckFailed},
      {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT, 27, 31},
      {X509_V_ERR_UNABLE_TO_GET_CRL, 28, 8, 28},
      {X509_V_ERR_UNABLE_TO_DECRYPT_CERT_SIGNATURE, 25, 5, 25},
      {X509_V_ERR_UNABLE_TO_DECRYPT_CRL_SIGNATURE, 28, 8, 28},
      {X509_V_ERR_UNABLE_TO_DECODE_ISSUER_PUBLIC_KEY, 25, 5, 25},
      {X509_V_ERR_NO_ISSUER_PUBLIC_KEY, 25, 5, 25},
      {X509_V_ERR_CERT_SIGNATURE_FAILURE, 25, 5, 25},
      {X509_V_ERR_CRL_SIGNATURE_FAILURE, 25, 8, 28},
      {X509_V_ERR_CERT_NOT_YET_VALID, 22, 2, 22},
      {X509_V_ERR_CERT_HAS_EXPIRED, 22, 2, 22},
      {X509_V_ERR_CRL_NOT_YET_VALID, 22, 19, 19},
      {X509_V_ERR_CRL_HAS_EXPIRED, 22, 19, 19},
      {X509_V_ERR_ERROR_IN_CERT_NOT_BEFORE_FIELD, 26, 2, 22},
      {X509_V_ERR_ERROR_IN_CERT_NOT_AFTER_FIELD, 26, 2, 22},
      {X509_V_ERR_ERROR_IN_CRL_LAST_UPDATE_FIELD, 26, 8, 28},
      {X509_V_ERR_ERROR_IN_CRL_NEXT_UPDATE_FIELD, 26, 8, 28},
      {X509_V_ERR_OUT_OF_MEM, kCheckFailed, kCheckFailed},
      {X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT, 0, 7, 27},
      {X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN, 27, 7, 27},
      {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY, 27, 31},
      {X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE, 25, 31},
      {X509_V_ERR_CERT_CHAIN_TOO_LONG, 25, 13},
      {X509_V_ERR_CERT_REVOKED, 24, 4, 24},
      {X509_V_ERR_INVALID_CA, 26, 13},
      {X509_V_ERR_PATH_LENGTH_EXCEEDED, 29, 13},
      {X509_V_ERR_INVALID_PURPOSE, 26, 6, 26},
      {X509_V_ERR_CERT_UNTRUSTED, 30, 10, 30},
      {X509_V_ERR_CERT_REJECTED, 30, 10, 30},
      {X509_V_ERR_SUBJECT_ISSUER_MISMATCH, 26, 31},
      {X509_V_ERR_AKID_SKID_MISMATCH, 26, 31},
      {X509_V_ERR_AKID_ISSUER_SERIAL_MISMATCH, 26, 31},
      {X509_V_ERR_KEYUSAGE_NO_CERTSIGN, 25, 6, 26},
      {X509_V_ERR_UNABLE_TO_GET_CRL_ISSUER, 28, 8, 28},
      {X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION, 40, 21},
      {X509_V_ERR_KEYUSAGE_NO_CRL_SIGN, 25, 8, 28},
      {X509_V_ERR_UNHANDLED_CRITICAL_CRL_EXTENSION, 40, 8, 28},
      {X509_V_ERR_INVALID_NON_CA, 26, 13},
      {X509_V_ERR_PROXY_PATH_LENGTH_EXCEEDED, 26, 13},
      {X509_V_ERR_KEYUSAGE_NO_DIGITAL_SIGNATURE, 25, 6, 26},
      {X509_V_ERR_PROXY_CERTIFICATES_NOT_ALLOWED, 26, 6, 26},
      {X509_V_ERR_INVALID_EXTENSION, kSSLOtherProblem, 11},
      {X509_V_ERR_INVALID_POLICY_EXTENSION, kSSLOtherProblem, 12},
      {X509_V_ERR_NO_EXPLICIT_POLICY, kSSLOtherProblem, 20},
      {X509_V_ERR_PERMITTED_VIOLATION, kSSLOtherProblem, 17},
      {X509_V_ERR_EXCLUDED_VIOLATION, kSSLOtherProblem, 18},
      {X509_V_ERR_SUBTREE_MINMAX, kSSLOtherProblem, 15},
      {X509_V_ERR_DIFFERENT_CRL_SCOPE, kSSLOtherProblem, 8, 28},
      {X509_V_ERR_CRL_PATH_VALIDATION_ERROR, kSSLOtherProblem, 8, 28},
      {X509_V_ERR_UNSUPPORTED_CONSTRAINT_TYPE, kSSLOtherProblem, 14},
      {X509_V_ERR_UNSUPPORTED_CONSTRAINT_SYNTAX, kSSLOtherProblem, 14},
      {X509_V_ERR_UNSUPPORTED_NAME_SYNTAX, kSSLOtherProblem, 14},
      {X509_V_ERR_APPLICATION_VERIFICATION, kCheckFailed, kCheckFailed},
      {X509_V_ERR_EE_KEY_TOO_SMALL, 36, 36},
      {X509_V_ERR_CA_KEY_TOO_SMALL, 36, 36},
      {X509_V_ERR_CA_MD_TOO_WEAK, 37, 37},
};

constexpr VerifyError kUnknownError = {0, kSSLOtherProblem, kSSLOtherProblem};

const VerifyError& Find(int error) {
   for (const VerifyError& row : kVerifyErrors) {
      if (row.error == error) {
         return row;
      }
   }
   return kUnknownError;
}

uint64_t Bit(int bit) {
   return bit == kNoBit ? 0 : uint64_t{1} << bit;
}

}  // namespace

void SSLAddProblem(SSLVerifyParam* param, const char* text, uint64_t bits) {
   std::string list = param->problemText;
   if (list.empty()) {
      list = "The remote host certificate has these problems:";
   }
   list.append("\n\n* ").append(text).resize(std::min(list.size(), sizeof param->problemText - 1));
   memcpy(param->problemText, list.c_str(), list.size() + 1);
   param->problemMask |= bits;
}

const char* SSLProblemMessage(int bit) {
   return static_cast<size_t>(bit) < std::size(kMessages) ? kMessages[bit]
                                                          : "Other certificate trust error.";
}

uint64_t SSLProblemFromVerifyError(int error) {
   return error == X509_V_OK ? 0 : Bit(Find(error).connection);
}

bool SSLConcernsRevocation(int error) {
   constexpr int kRevoked = 4, kStatusUnknown = 8, kStatusStale = 19;
   const int problem = Find(error).chain;
   return problem == kRevoked || problem == kStatusUnknown || problem == kStatusStale;
}

uint64_t SSLProblemFromSystemError(int error, bool isPeerCertificate) {
   const VerifyError& row = Find(error);
   return Bit(row.chain) | (isPeerCertificate ? Bit(row.peer) : 0);
}
