/*
 * Decides whether the key of a signature's signer may be used, and hands it out only if so.
 * TrustedKeyResolver parses the trusted certificates once, when it is made; its Resolve reads the
 * certificates of the key info, asks the subclass through FindProblem, and then returns either one
 * key or none, with the reason logged. One subclass wants the signer itself among the trusted
 * certificates, the other a chain that leads to one of them. A separate function turns a
 * certificate in base64 into its public key as PEM.
 */
#include <algorithm>

#include "tarvex/core/logger.h"
#include "tarvex/core/string_util.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/crypto/parsed_form.h"
#include "tarvex/lib/ssl/crypto_objects.h"
#include "tarvex/xmlsec/x509_key_info.h"

namespace Tarvex::Xml::Security {

namespace {

using Keys = std::vector<Ref<Crypto::PublicKey>>;

// No chain is longer. Reading certificates costs much more than sending them, and anybody can.
constexpr size_t kMostCertificates = 100;

// Pairs a certificate with its parsed form. The raw pointer does not own: the key info must
// outlive it, as it does during Resolve.
struct ParsedCertificate {
   const Crypto::Certificate* certificate;
   X509Handle parsed;
};

// Null when it is valid. 0 is the crypto library's answer to a time that it cannot read.
const char* FindTimeProblem(const X509* certificate) {
   // The comparison is negative for a time in the past and positive for one in the future. Taking
   // 0 as a problem in both checks means that a certificate with an unreadable time is refused.
   if (X509_cmp_current_time(X509_get0_notBefore(certificate)) >= 0) {
      return X509_verify_cert_error_string(X509_V_ERR_CERT_NOT_YET_VALID);
   }
   return X509_cmp_current_time(X509_get0_notAfter(certificate)) > 0
                ? nullptr
                : X509_verify_cert_error_string(X509_V_ERR_CERT_HAS_EXPIRED);
}

// A stranger may have chosen the name.
std::string GetNameToLog(const Crypto::Certificate& certificate) {
   constexpr size_t kMost = 200;
   std::string name = certificate.GetSubjectName();
   if (name.size() > kMost) {
      size_t end = kMost;
      // A byte of the form 10xxxxxx continues a UTF-8 character. If a character of two bytes
      // stands at 199 and 200, name[200] is such a byte, end moves back to 199, and the character
      // is dropped whole. The result has at most 203 bytes.
      while (end > 0 && (name[end] & 0xC0) == 0x80) {
         --end;  // amid a character
      }
      name.replace(end, name.npos, "...");
   }
   return name;
}

class TrustedKeyResolver : public ObjectImpl, public virtual KeyInfoResolver {
public:
   explicit TrustedKeyResolver(const Certificates& trusted) : _certificates(trusted) {
      if (trusted.empty()) {
         throw InvalidArgumentException("No trusted certificates provided");
      }
      const CryptoErrorScope errors;
      for (const Ref<Crypto::Certificate>& certificate : trusted) {
         try {
            // Keeps _trusted parallel to _certificates: Resolve relies on index 0 meaning the same
            // certificate in both.
            _trusted.push_back(GetParsed(*certificate));
         } catch (const Crypto::CryptoException&) {
            throw InvalidArgumentException("Invalid X.509 Certificate");
         }
      }
   }

   void Resolve(KeyInfo* keyInfo, Keys& keys) override {
      const CryptoErrorScope errors;
      // Cleared before any check, so that every early return leaves the caller without a key.
      keys.clear();
      const std::vector<ParsedCertificate> given = ReadCertificates(keyInfo);
      // A signature without readable certificates can still be checked if exactly one certificate
      // is trusted, because then there is no doubt whose key to try. With two or more the result
      // stays empty.
      if (given.empty() && _trusted.size() != 1) {
         return;
      }
      // Otherwise the first readable certificate is taken as the signer's, so their order matters.
      // The lone trusted certificate needs no proof of trust, but its validity period is still
      // checked.
      const Crypto::Certificate& signer = given.empty() ? *_certificates[0] : *given[0].certificate;
      const char* const problem =
            given.empty() ? FindTimeProblem(_trusted[0].get()) : FindProblem(given);
      if (problem) {
         Service::LogDefault(Service::Logger::kInfo, "The signer %1 is not trusted: %2",
                             GetNameToLog(signer), problem);
         return;
      }
      Ref<Crypto::PublicKey> key;
      signer.GetPublicKey(key);
      keys.push_back(key);
   }

protected:
   // Why the first certificate is not trusted, or null; the others may help to tell.
   virtual const char* FindProblem(const std::vector<ParsedCertificate>& given) const = 0;

   const std::vector<X509Handle>& GetTrusted() const { return _trusted; }

private:
   // Those that can be read, of the first ones.
   static std::vector<ParsedCertificate> ReadCertificates(KeyInfo* keyInfo) {
      std::vector<ParsedCertificate> result;
      if (!keyInfo || keyInfo->GetType() != 1) {
         return result;
      }
      // Type 1 is what X509KeyInfo reports; another class that did so would make this cast throw.
      const Certificates& certificates = dynamic_cast<X509KeyInfo&>(*keyInfo).GetCertificates();
      // The limit counts the certificates tried, not those that could be read: of 150, the first
      // 100 are tried, and if 10 of these are unreadable, 90 are returned.
      for (size_t i = 0; i < std::min(certificates.size(), kMostCertificates); ++i) {
         try {
            result.push_back({certificates[i].Get(), GetParsed(*certificates[i])});
         } catch (const Crypto::CryptoException&) {
         }
      }
      return result;
   }

   const Certificates _certificates;
   std::vector<X509Handle> _trusted;
};

class X509TrustSetKeyResolver : public TrustedKeyResolver {
public:
   using TrustedKeyResolver::TrustedKeyResolver;

protected:
   // Looks at the signer alone and ignores the other certificates given. X509_cmp compares whole
   // certificates, so a renewed one with the same key counts as unknown until it is added.
   const char* FindProblem(const std::vector<ParsedCertificate>& given) const override {
      const X509* const certificate = given[0].parsed.get();
      const bool isKnown = std::any_of(
            GetTrusted().begin(), GetTrusted().end(),
            [&](const X509Handle& trusted) { return X509_cmp(certificate, trusted.get()) == 0; });
      return isKnown ? FindTimeProblem(certificate) : "it is none of the trusted certificates";
   }
};

class X509TrustChainKeyResolver : public TrustedKeyResolver {
public:
   explicit X509TrustChainKeyResolver(const Certificates& trusted)
         : TrustedKeyResolver(trusted), _store(X509_STORE_new()) {
      const CryptoErrorScope errors;
      if (!_store) {
         throw Crypto::CryptoException("Failed to allocate X.509 Store");
      }
      // The base class is constructed before _store, so the parsed certificates are there already.
      // The store takes its own reference to each.
      for (const X509Handle& certificate : GetTrusted()) {
         if (X509_STORE_add_cert(_store.get(), certificate.get()) < 1) {
            throw InternalErrorException("Failed to add certificate to trust store");
         }
      }
      // A chain may end at a trusted certificate that another one has issued.
      X509_STORE_set_flags(_store.get(), X509_V_FLAG_PARTIAL_CHAIN);
   }

protected:
   const char* FindProblem(const std::vector<ParsedCertificate>& given) const override {
      // Frees the list but not the certificates in it, which belong to the handles in given. It is
      // declared before the context, which refers to it, and so is destroyed after it.
      const std::unique_ptr<STACK_OF(X509), void (*)(STACK_OF(X509)*)> chain(
            sk_X509_new_null(), [](STACK_OF(X509) * stack) { sk_X509_free(stack); });
      const std::unique_ptr<X509_STORE_CTX, CryptoReleaser<X509_STORE_CTX_free>> context(
            X509_STORE_CTX_new());
      if (!chain || !context) {
         ThrowOutOfMemorySystemError();
      }
      X509* const leaf = given[0].parsed.get();
      // Given signer, middle and root, the list gets signer and middle; the root has to come from
      // the store. The leaf is told apart by its pointer and stays even if it issued itself.
      for (const ParsedCertificate& certificate : given) {
         X509* const parsed = certificate.parsed.get();
         // A root that the signature brings along proves nothing.
         if (parsed != leaf && X509_check_issued(parsed, parsed) == X509_V_OK) {
            continue;
         }
         if (sk_X509_push(chain.get(), parsed) < 1) {
            ThrowOutOfMemorySystemError();
         }
      }
      // Verification does not run if the context could not be set up.
      const bool isTrusted =
            X509_STORE_CTX_init(context.get(), _store.get(), leaf, chain.get()) == 1 &&
            X509_verify_cert(context.get()) == 1;
      const int error = X509_STORE_CTX_get_error(context.get());
      if (isTrusted && error == X509_V_OK) {
         return nullptr;
      }
      // A failure without an error code would otherwise be logged with the text for success.
      return X509_verify_cert_error_string(error == X509_V_OK ? X509_V_ERR_UNSPECIFIED : error);
   }

private:
   const std::unique_ptr<X509_STORE, CryptoReleaser<X509_STORE_free>> _store;
};

}  // namespace

// Accepts signers whose chain, with the help of the certificates sent along, reaches a trusted
// one. Throws InvalidArgumentException when the list is empty or holds an unreadable certificate.
void CreateTrustChainKeyResolver(const Certificates& trusted, Ref<KeyInfoResolver>& out) {
   out = MakeRef<X509TrustChainKeyResolver>(trusted);
}

void CreateTrustSetKeyResolver(const Certificates& trusted, Ref<KeyInfoResolver>& out) {
   out = MakeRef<X509TrustSetKeyResolver>(trusted);
}

std::string ExtractX509PublicKeyFromCertificateBase64(const std::string& text) {
   const CryptoErrorScope errors;
   X509Handle certificate;
   try {
      const std::string der = StringUtil::Base64Decode(text);
      Ref<Crypto::Certificate> object;
      Crypto::CreateCertificate(reinterpret_cast<const unsigned char*>(der.data()),
                                static_cast<int32_t>(der.size()), object);
      certificate = GetParsed(*object);
   } catch (const Base64FormatException&) {
      throw InvalidArgumentException("Invalid X.509 Certificate");
   } catch (const Crypto::CryptoException&) {
      throw InvalidArgumentException("Invalid X.509 Certificate");
   }
   // Belongs to the certificate and must not be freed here.
   EVP_PKEY* const key = X509_get0_pubkey(certificate.get());
   const BioHandle stream(BIO_new(BIO_s_mem()));
   if (!key || !stream) {
      return "";
   }
   bool isWritten;
   // RSA keys come out as "BEGIN RSA PUBLIC KEY", other kinds as "BEGIN PUBLIC KEY". The two
   // writers report success differently: the first with a length, the second with 1.
   if (EVP_PKEY_base_id(key) == EVP_PKEY_RSA) {
      // The certificate holds the key in the form that stands in an RSA block.
      const ASN1_BIT_STRING* const der = X509_get0_pubkey_bitstr(certificate.get());
      isWritten = PEM_write_bio(stream.get(), PEM_STRING_RSA_PUBLIC, "", ASN1_STRING_get0_data(der),
                                ASN1_STRING_length(der)) > 0;
   } else {
      isWritten = PEM_write_bio_PUBKEY(stream.get(), key) == 1;
   }
   char* pem = nullptr;
   // The pointer leads into the stream's own buffer, so the string has to be copied before the
   // stream is released.
   const long length = BIO_get_mem_data(stream.get(), &pem);
   return isWritten ? std::string(pem, static_cast<size_t>(length)) : "";
}

}  // namespace Tarvex::Xml::Security
