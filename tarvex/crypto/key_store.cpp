/*
 * Loads a store from a file, builds one from objects, and writes one into an existing file. Both
 * factories end in a KeyStoreImpl, which nothing changes afterwards. Loading reads the whole file,
 * splits it into records and parses the first of each kind that it knows. Saving goes the other
 * way and keeps the records that it doesn't replace: it opens the replacement, reads the old file,
 * builds the new bytes in memory, writes them and commits.
 */
#include "tarvex/crypto/key_store.h"

#include <algorithm>

#include "tarvex/core/exception.h"
#include "tarvex/crypto/key_impl.h"
#include "tarvex/crypto/key_store_file.h"
#include "tarvex/crypto/named_file.h"
#include "tarvex/lib/file/secret_file.h"
#include "tarvex/lib/report/panic.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/file.h"
#include "tarvex/platform/replacement_file.h"

namespace Tarvex::Crypto {

namespace {

// Must follow the failed call at once, since another call could change the last error.
[[noreturn]] void ThrowLastError(const std::string& path) {
   if (Platform::GetLastError() == Platform::kErrorFileNotFound) {
      throw FileIONotFoundException(path);
   }
   throw SystemException();
}

SecretBytes ReadKeyStore(const std::string& path) {
   SecretBytes bytes;
   if (!File_ReadSecret(path, bytes)) {
      ThrowLastError(path);
   }
   return bytes;
}

class KeyStoreImpl : public ObjectImpl, public virtual KeyStore {
public:
   KeyStoreImpl(Ref<PrivateKey> key, Ref<Certificate> certificate,
                std::vector<Ref<Certificate>> trusted)
         : _key(std::move(key)),
           _certificate(std::move(certificate)),
           _trusted(std::move(trusted)) {}

   PrivateKey* GetPrivateKey() const override { return _key.Get(); }
   Certificate* GetCertificate() const override { return _certificate.Get(); }
   std::vector<Ref<Certificate>> GetTrustedCertificates() const override { return _trusted; }
   void Save(const std::string& path, KeystoreFormat format) const override;

private:
   const Ref<PrivateKey> _key;
   const Ref<Certificate> _certificate;
   const std::vector<Ref<Certificate>> _trusted;
};

void KeyStoreImpl::Save(const std::string& path, KeystoreFormat format) const {
   VERIFY(format == KeystoreFormat::Native);
   const NamedFile named(path);
   std::string target;  // a link stays, and what it names is replaced
   Platform::FileStatus status;
   if (!Platform::ResolveFile(path, target) || !Platform::GetFileStatus(target, status)) {
      ThrowLastError(path);
   }
   // Others who save there take their turn before the old records are read: so none gets lost.
   const WaitScope wait;
   Platform::ReplacementFile replacement;
   // Open to the owner alone while the key is written; the target's own permissions are copied on
   // just before the commit.
   if (!replacement.Open(target, 0600, Platform::Deadline(Platform::ReplacementFile::kPatience))) {
      throw SystemException();
   }
   const SecretBytes old = ReadKeyStore(target);
   SecretBytes file;
   for (const KeyStoreRecord& record : SplitKeyStore(old)) {
      // The trusted list is replaced even by an empty one, key and certificate only by one that
      // this store has. A store with neither, saved over a key, a certificate and a trusted
      // record, keeps the first two and leaves an empty third.
      const bool replaced = record.tag == kTrustedTag || (_key && record.tag == kPrivateKeyTag) ||
                            (_certificate && record.tag == kCertificateTag);
      if (!replaced) {
         file.insert(file.end(), record.all.begin(), record.all.end());
      }
   }
   if (_key) {
      SecretBytes payload;
      AppendBlob(payload, *_key->GetBlob());
      AppendRecord(file, kPrivateKeyTag, payload);
   }
   if (_certificate) {
      SecretBytes payload;
      AppendChain(payload, _certificate.Get());
      AppendRecord(file, kCertificateTag, payload);
   }
   SecretBytes payload;
   for (const Ref<Certificate>& chain : _trusted) {
      AppendChain(payload, chain.Get());
   }
   AppendRecord(file, kTrustedTag, payload);
   size_t done = 0;
   // In this order, since a failure at any step skips the commit.
   if (!Platform::WriteFile(replacement.Get(), file.data(), file.size(), done) ||
       !Platform::CopyPermissions(target, replacement.Get()) || !replacement.Commit()) {
      throw SystemException();
   }
}

}  // namespace

void CreateKeyStore(const std::string& path, KeystoreFormat format, Ref<KeyStore>& store) {
   VERIFY(format == KeystoreFormat::Native);
   const NamedFile named(path);
   // The records are views into these bytes, which must stay until all is parsed.
   const SecretBytes file = ReadKeyStore(path);
   const std::vector<KeyStoreRecord> records = SplitKeyStore(file);
   // The first of its kind counts; without one the payload is empty.
   const auto find = [&](std::string_view tag) {
      const auto found = std::ranges::find(records, tag, &KeyStoreRecord::tag);
      return found == records.end() ? Bytes() : found->payload;
   };
   // With no key record the payload is empty, and ParseBlob throws for want of a length.
   const Ref<PrivateKey> key = MakeRef<PrivateKeyImpl>(ParseBlob(find(kPrivateKeyTag)));
   std::vector<Ref<Certificate>> trusted;
   // ParseChain takes at least the 4 bytes of a length or throws, so this ends. Four zero bytes
   // make one null entry.
   for (Bytes payload = find(kTrustedTag); !payload.empty();) {
      trusted.push_back(ParseChain(payload));
   }
   Bytes payload = find(kCertificateTag);
   store = MakeRef<KeyStoreImpl>(key, ParseChain(payload), std::move(trusted));
}

void CreateKeyStore(const PrivateKey* key, const Certificate* certificate,
                    const std::vector<Ref<Certificate>>& trusted, Ref<KeyStore>& store) {
   // True when just one of the two is null.
   if (!key != !certificate) {
      throw InvalidArgumentException();
   }
   Ref<PrivateKey> keyCopy;
   if (key) {
      keyCopy = MakeRef<PrivateKeyImpl>(MakeRef<BlobImpl>(*key->GetBlob()));
   }
   store = MakeRef<KeyStoreImpl>(keyCopy, CopyChain(certificate), trusted);
}

}  // namespace Tarvex::Crypto
