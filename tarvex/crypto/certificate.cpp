/*
 * Holds certificates as DER bytes and reads them into the crypto library's form when a question
 * needs it. Certificates from files and PEM text are read first and then written back to DER,
 * while raw bytes are stored unread, so their errors appear at the first getter. Chains are linked
 * lists, put together by ChainBuilder in the order of the calls to Add.
 */
#include "tarvex/core/exception.h"
#include "tarvex/crypto/certificate_impl.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/crypto/key_impl.h"
#include "tarvex/crypto/named_file.h"
#include "tarvex/crypto/pem.h"
#include "tarvex/lib/ssl/verify_internal.h"

namespace Tarvex::Crypto {

namespace {

System::DateTime ToDateTime(const ASN1_TIME* time) {
   // Certificates give their times in UTC and whole seconds; the crypto library would also take
   // others.
   const std::string_view text(reinterpret_cast<const char*>(ASN1_STRING_get0_data(time)),
                               ASN1_STRING_length(time));
   tm fields;
   if (!text.ends_with('Z') || text.find('.') != text.npos || ASN1_TIME_to_tm(time, &fields) != 1) {
      throw CryptoException("Invalid DateTime.");
   }
   // The library counts years from 1900 and months from 0: January 2030 arrives as 130 and 0, and
   // leaves as 2030 and 1.
   return System::DateTime(fields.tm_year + 1900, fields.tm_mon + 1, fields.tm_mday, fields.tm_hour,
                           fields.tm_min, fields.tm_sec, 0);
}

std::string NameToString(const X509_NAME* name) {
   const BioHandle memory(BIO_new(BIO_s_mem()));
   // Characters outside ASCII stay UTF-8.
   if (!memory ||
       X509_NAME_print_ex(memory.get(), name, 0, XN_FLAG_RFC2253 & ~ASN1_STRFLGS_ESC_MSB) < 0) {
      throw CryptoException(TakeErrorText());
   }
   char* text = nullptr;
   const long length = BIO_get_mem_data(memory.get(), &text);
   return std::string(text, length);
}

}  // namespace

CertificateImpl::~CertificateImpl() {
   // One by one: a chain from outside may be longer than the stack is deep.
   Ref<CertificateImpl> next = std::move(_next);
   // A count of 1 means that only this loop still holds the certificate. Its successor is moved
   // out before it is released, so its own destructor finds no chain and does not recurse. At a
   // certificate that somebody else holds the loop stops, and the rest of the chain lives on with
   // that holder.
   while (next && next->GetRefCount() == 1) {
      next = Ref<CertificateImpl>(std::move(next->_next));
   }
}

X509Handle CertificateImpl::GetParsed() const {
   return _parsed.Get([this] {
      if (!_der) {
         throw CryptoException("Certificate data is not set");
      }
      const CryptoErrorScope errors;
      // d2i_X509 moves the pointer that it is given past the bytes it has read, so it gets a local
      // one.
      const unsigned char* bytes = _der->GetData();
      X509Handle certificate(d2i_X509(nullptr, &bytes, _der->GetSize()));
      if (!certificate) {
         throw CryptoException(TakeErrorText());
      }
      return certificate;
   });
}

// Another implementation of Certificate has no parsed form to offer, so a temporary is built
// around its blob. The cast is there only because the constructor takes a Blob that is not const;
// parsing just reads it.
X509Handle GetParsed(const Certificate& certificate) {
   const auto* own = dynamic_cast<const CertificateImpl*>(&certificate);
   return own ? own->GetParsed()
              : CertificateImpl(const_cast<Blob*>(certificate.GetBlob())).GetParsed();
}

std::string CertificateImpl::GetThumbprint(const char* digestName) const {
   // A digest of 64 bytes takes three characters a byte, two hex digits and a colon, with the
   // terminator in place of the last colon: 64 * 3 = 192.
   char text[192];  // the longest digest's
   SSL_GetCertThumbprint(GetParsed().get(), digestName, text, sizeof text);
   return text;  // empty without such a digest
}

System::DateTime CertificateImpl::GetNotBefore() const {
   const CryptoErrorScope errors;
   return ToDateTime(X509_get0_notBefore(GetParsed().get()));
}

System::DateTime CertificateImpl::GetNotAfter() const {
   const CryptoErrorScope errors;
   return ToDateTime(X509_get0_notAfter(GetParsed().get()));
}

void CertificateImpl::GetPublicKey(Ref<PublicKey>& key) const {
   const CryptoErrorScope errors;
   // Passing false leaves out the PEM text, so GetPEM of this key is empty.
   key = MakePublicKey(GetParsed().get(), false);
}

bool CertificateImpl::Equals(const Certificate* other) const {
   // Null equals nothing, and a certificate equals itself without being parsed, even when its
   // bytes are no certificate. In the other cases either side may throw.
   if (!other || other == this) {
      return other != nullptr;
   }
   const CryptoErrorScope errors;
   return X509_cmp(GetParsed().get(), Crypto::GetParsed(*other).get()) == 0;
}

std::string CertificateImpl::GetSubjectName() const {
   const CryptoErrorScope errors;
   return NameToString(X509_get_subject_name(GetParsed().get()));
}

std::string CertificateImpl::GetIssuerName() const {
   const CryptoErrorScope errors;
   return NameToString(X509_get_issuer_name(GetParsed().get()));
}

Ref<CertificateImpl> MakeCertificate(X509Handle certificate) {
   // The first call only measures. The second writes and moves its pointer to the end, which is
   // why it gets a separate one and not the buffer's own.
   const int length = i2d_X509(certificate.get(), nullptr);
   if (length < 0) {
      throw CryptoException(TakeErrorText() + ": converting X.509 to DER");
   }
   SecretBytes der(length);
   unsigned char* end = der.data();
   i2d_X509(certificate.get(), &end);
   return MakeRef<CertificateImpl>(MakeRef<BlobImpl>(std::move(der)), std::move(certificate));
}

void ChainBuilder::Add(Ref<CertificateImpl> certificate) {
   if (_last) {
      _last->SetNext(certificate);
   } else {
      _head = certificate;
   }
   _last = std::move(certificate);
}

// Only the bytes are copied, nothing is parsed, so a chain with unreadable certificates can be
// copied too. Null gives null.
Ref<CertificateImpl> CopyChain(const Certificate* certificate) {
   ChainBuilder copy;
   for (; certificate; certificate = certificate->GetNext()) {
      copy.Add(MakeRef<CertificateImpl>(MakeRef<BlobImpl>(*certificate->GetBlob())));
   }
   return copy.GetHead();
}

void CreateCertificate(const std::string& path, const std::string& passPhrase,
                       Ref<Certificate>& certificate) {
   const CryptoErrorScope errors;
   const NamedFile file(path);
   const std::string what = ":unable to load " + path;
   const SecretBytes text = ReadPemFile(path, what);
   const BioHandle pem = OpenPem(text.data(), static_cast<int32_t>(text.size()), what);
   ChainBuilder chain;
   // Null ends the loop when no certificate is left; a damaged one throws instead, so a chain is
   // never cut short silently. The caller's reference is assigned last and survives a failure.
   while (X509Handle next = ReadCertificate(pem.get(), passPhrase)) {
      chain.Add(MakeCertificate(std::move(next)));
   }
   if (!chain.GetHead()) {
      throw CryptoException(TakeErrorText());
   }
   certificate = chain.GetHead();
}

void CreateCertificate(const unsigned char* data, int32_t length, Ref<Certificate>& certificate) {
   certificate = MakeRef<CertificateImpl>(MakeRef<BlobImpl>(data, length));
}

void CreatePEMCertificate(const char* text, int32_t length, Ref<Certificate>& certificate) {
   const CryptoErrorScope errors;
   const BioHandle pem = OpenPem(text, length, ": converting PEM to X.509");
   // Without a callback, the last argument is itself taken as the pass phrase. If it were null as
   // well, the library would ask for one on the terminal.
   X509Handle first(PEM_read_bio_X509(pem.get(), nullptr, nullptr, const_cast<char*>("")));
   if (!first) {
      throw InvalidArgumentException("Wrong X.509 Certificate format");
   }
   certificate = MakeCertificate(std::move(first));
}

}  // namespace Tarvex::Crypto
