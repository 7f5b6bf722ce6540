/*
 * Keeps private and public keys as DER bytes together with a parsed form that is made on demand.
 * Keys from PEM are parsed at once and then encoded, while raw bytes are only copied, so a mistake
 * in them appears at the first GetParsed. Public keys from a file or a certificate come out of an
 * X.509 certificate by way of MakePublicKey.
 */
#include "tarvex/core/exception.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/crypto/key_impl.h"
#include "tarvex/crypto/named_file.h"
#include "tarvex/crypto/pem.h"

namespace Tarvex::Crypto {

namespace {

Ref<PrivateKey> MakePrivateKey(PKeyHandle key) {
   // Called with null, the encoder only tells the length. The second call moves its pointer past
   // what it wrote, so it works on a copy of the buffer's address.
   const int length = i2d_PrivateKey(key.get(), nullptr);
   if (length <= 0) {
      throw CryptoException(TakeErrorText());
   }
   SecretBytes der(length);
   unsigned char* end = der.data();
   i2d_PrivateKey(key.get(), &end);
   return MakeRef<PrivateKeyImpl>(MakeRef<BlobImpl>(std::move(der)), std::move(key));
}

std::string MakePem(const EVP_PKEY* key) {
   const BioHandle memory(BIO_new(BIO_s_mem()));
   char* text = nullptr;
   long length = 0;
   // The order matters: the length is read only after the key was written, and an empty result
   // counts as a failure too.
   if (!memory || PEM_write_bio_PUBKEY(memory.get(), key) != 1 ||
       (length = BIO_get_mem_data(memory.get(), &text)) <= 0) {
      throw CryptoException(TakeErrorText());
   }
   return std::string(text, length);
}

// Shared by both kinds of key, which differ only in the decoder. That gets the address of a local
// pointer because it moves it forward.
template <typename Decode>
PKeyHandle Decoded(const Blob* der, Decode decode) {
   const CryptoErrorScope errors;
   const unsigned char* bytes = der->GetData();
   PKeyHandle key(decode(&bytes, der->GetSize()));
   if (!key) {
      throw CryptoException(TakeErrorText());
   }
   return key;
}

}  // namespace

BlobImpl::BlobImpl(const unsigned char* data, int32_t size)
      : _bytes(size < 0 ? throw InvalidArgumentException() : SecretBytes(data, data + size)) {}

PKeyHandle PrivateKeyImpl::GetParsed() const {
   return _parsed.Get([this] {
      return Decoded(_der.Get(), [](const unsigned char** bytes, long size) {
         // Finds out the kind of key from the bytes, so RSA, EC and Ed25519 keys need no type
         // stored beside them.
         return d2i_AutoPrivateKey(nullptr, bytes, size);
      });
   });
}

PKeyHandle PublicKeyImpl::GetParsed() const {
   return _parsed.Get([this] {
      return Decoded(_der.Get(), [](const unsigned char** bytes, long size) {
         // The bare bytes of a public key do not name their algorithm, so it has to be given here:
         // only RSA keys can be read back from DER.
         return d2i_PublicKey(EVP_PKEY_RSA, nullptr, bytes, size);
      });
   });
}

PKeyHandle GetParsed(const PrivateKey& key) {
   const auto* own = dynamic_cast<const PrivateKeyImpl*>(&key);
   return own ? own->GetParsed() : PrivateKeyImpl(key.GetBlob()).GetParsed();
}

PKeyHandle GetParsed(const PublicKey& key) {
   const auto* own = dynamic_cast<const PublicKeyImpl*>(&key);
   // A key of another implementation is parsed through a temporary made from its blob, anew at
   // each call.
   return own ? own->GetParsed() : PublicKeyImpl(key.GetBlob()).GetParsed();
}

Ref<PublicKeyImpl> MakePublicKey(const X509* certificate, bool withPem) {
   // The certificate still owns this pointer. The new key needs a reference of its own, from
   // Share, to outlive the certificate.
   EVP_PKEY* key = X509_get0_pubkey(certificate);
   if (!key) {
      throw CryptoException(TakeErrorText());
   }
   // A certificate holds the key in the very form that is wanted.
   const ASN1_BIT_STRING* der = X509_get0_pubkey_bitstr(certificate);
   return MakeRef<PublicKeyImpl>(
         MakeRef<BlobImpl>(ASN1_STRING_get0_data(der), ASN1_STRING_length(der)), Share(key),
         withPem ? MakePem(key) : std::string());
}

void CreatePrivateKey(const std::string& path, const std::string& passPhrase,
                      Ref<PrivateKey>& key) {
   const CryptoErrorScope errors;
   const NamedFile file(path);
   const std::string what = ": unable to load BIO";
   const SecretBytes text = ReadPemFile(path, what);
   const BioHandle pem = OpenPem(text.data(), static_cast<int32_t>(text.size()), what);
   // The assignment comes last, so the caller's key stays as it was when reading, decrypting or
   // encoding throws.
   key = MakePrivateKey(ReadPrivateKey(pem.get(), passPhrase));
}

Ref<PrivateKey> CreatePEMPrivateKey(const char* text, int32_t length,
                                    const std::string& passPhrase) {
   const CryptoErrorScope errors;
   const BioHandle pem = OpenPem(text, length, ": unable to load BIO");
   return MakePrivateKey(ReadPrivateKey(pem.get(), passPhrase));
}

void CreatePrivateKey(const unsigned char* data, int32_t length, Ref<PrivateKey>& key) {
   key = MakeRef<PrivateKeyImpl>(MakeRef<BlobImpl>(data, length));
}

void CreatePublicKey(const std::string& path, const std::string& passPhrase, Ref<PublicKey>& key) {
   const CryptoErrorScope errors;
   const NamedFile file(path);
   const std::string what = ":unable to load " + path;
   const SecretBytes text = ReadPemFile(path, what);
   const BioHandle pem = OpenPem(text.data(), static_cast<int32_t>(text.size()), what);
   // Only the first certificate counts, later ones are not read. Null means that the file has
   // none.
   const X509Handle certificate = ReadCertificate(pem.get(), passPhrase);
   if (!certificate) {
      throw CryptoException(TakeErrorText());
   }
   key = MakePublicKey(certificate.get(), true);
}

void CreatePublicKey(const unsigned char* data, int32_t length, Ref<PublicKey>& key) {
   // Nothing is decoded yet: a negative length throws here, but bytes that are no key are noticed
   // only when the parsed form is needed.
   key = MakeRef<PublicKeyImpl>(MakeRef<BlobImpl>(data, length));
}

}  // namespace Tarvex::Crypto
