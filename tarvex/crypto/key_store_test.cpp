/*
 * Checks the bytes of the file as well as the objects read from it. The expected records are built
 * by hand, without the functions that write them, so a mistake made alike in reading and writing
 * would still show. Store makes a key store from plain texts; the tests then save or load it in
 * the fixture's folder.
 */
#include "tarvex/crypto/key_store.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"
#include "tarvex/crypto/key_store_file.h"
#include "tarvex/platform/file.h"
#include "tarvex/testing/folder.h"

namespace Tarvex::Crypto {
namespace {

std::string Text(const Blob* blob) {
   return std::string(blob->GetData(), blob->GetData() + blob->GetSize());
}

std::string Length(uint32_t length) {
   return {char(length), char(length >> 8), char(length >> 16), char(length >> 24)};
}

// `claimed` puts another length than the true one into the header. It has 64 bits so that
// 0x80000000 stays positive and isn't taken for the default.
std::string Record(std::string tag, const std::string& payload, int64_t claimed = -1) {
   tag.resize(256);
   return tag + Length(claimed < 0 ? payload.size() : claimed) + payload;
}

std::string Sized(const std::string& bytes) {
   return Length(bytes.size()) + bytes;
}

// What certificates and keys hold does not matter to a key store.
Ref<Certificate> Chain(std::initializer_list<std::string_view> texts) {
   ChainBuilder chain;
   for (const std::string_view text : texts) {
      // ParseBlob wants a length in front, hence the 4 more. The temporary string lasts until the
      // statement ends, and ParseBlob has copied by then.
      chain.Add(MakeRef<CertificateImpl>(
            ParseBlob(Bytes(reinterpret_cast<const unsigned char*>(Sized(std::string(text)).data()),
                            text.size() + 4))));
   }
   return chain.GetHead();
}

Ref<KeyStore> Store(const char* key, const Ref<Certificate>& certificate,
                    const std::vector<Ref<Certificate>>& trusted) {
   Ref<PrivateKey> privateKey;
   if (key) {
      CreatePrivateKey(reinterpret_cast<const unsigned char*>(key), strlen(key), privateKey);
   }
   Ref<KeyStore> store;
   CreateKeyStore(privateKey.Get(), certificate.Get(), trusted, store);
   return store;
}

using KeyStoreTest = FolderTest;

TEST_F(KeyStoreTest, WritesItsRecordsBehindThoseOfOthers) {
   // The first tag only begins like a known one, so it must be kept: tags are compared whole.
   const std::string foreign = Record("--BEGIN PRIVATE KEY--more", "x") + Record("other", "");
   const std::string key = Record("--BEGIN PRIVATE KEY--", Sized("key"));
   const std::string own = Record("--BEGIN CERTIFICATE--", Sized(Sized("own") + Sized("above")));
   const std::string trusted =
         Record("--BEGIN TRUSTED CERTIFICATE--",
                Sized(Sized("a") + Sized("b")) + Sized("") + Sized(Sized("c")));
   // The first foreign record is 256 + 4 + 1 = 261 bytes long, so the cut falls between records.
   // The known records stand before and among the foreign ones, and saving has to move them
   // behind.
   Put("store", trusted + foreign.substr(0, 261) + own + foreign.substr(261));
   std::filesystem::permissions(Path("store"), std::filesystem::perms(0640));
   std::filesystem::create_symlink("store", Path("link"));

   const Ref<KeyStore> store =
         Store("key", Chain({"own", "above"}), {Chain({"a", "b"}), nullptr, Chain({"c"})});
   // The second round finds its own records there and must replace them, not add to them.
   for (int i = 0; i < 2; ++i) {
      store->Save(Path("link"), KeystoreFormat::Native);
      EXPECT_EQ(Content("store"), foreign + key + own + trusted);
   }
   // The link, the mode and nothing else is left.
   EXPECT_TRUE(std::filesystem::is_symlink(Path("link")));
   EXPECT_EQ(std::filesystem::status(Path("store")).permissions(), std::filesystem::perms(0640));
   EXPECT_EQ(std::distance(std::filesystem::directory_iterator(_folder), {}), 2);

   // Without a key of its own it keeps the one that is there.
   Store(nullptr, nullptr, {})->Save(Path("store"), KeystoreFormat::Native);
   EXPECT_EQ(Content("store"), foreign + key + own + Record("--BEGIN TRUSTED CERTIFICATE--", ""));
}

TEST_F(KeyStoreTest, ReadsWhatItWrote) {
   // Save needs a file that exists, but an empty one will do.
   Put("store", "");
   Store("key", Chain({"own", "above"}), {Chain({"a", "b"}), nullptr})
         ->Save(Path("store"), KeystoreFormat::Native);
   Ref<KeyStore> store;
   CreateKeyStore(Path("store"), KeystoreFormat::Native, store);
   EXPECT_EQ(Text(store->GetPrivateKey()->GetBlob()), "key");
   EXPECT_EQ(Text(store->GetCertificate()->GetBlob()), "own");
   EXPECT_EQ(Text(store->GetCertificate()->GetNext()->GetBlob()), "above");
   EXPECT_FALSE(store->GetCertificate()->GetNext()->GetNext());
   const std::vector<Ref<Certificate>> trusted = store->GetTrustedCertificates();
   ASSERT_EQ(trusted.size(), 2u);
   EXPECT_EQ(Text(trusted[0]->GetNext()->GetBlob()), "b");
   EXPECT_FALSE(trusted[0]->GetNext()->GetNext());
   EXPECT_FALSE(trusted[1]);
}

TEST_F(KeyStoreTest, RefusesDamagedFiles) {
   const std::string key = Record("--BEGIN PRIVATE KEY--", Sized("key"));
   const std::string own = Record("--BEGIN CERTIFICATE--", Sized(Sized("own")));
   const auto load = [this](const std::string& text) {
      Put("store", text);
      Ref<KeyStore> store;
      CreateKeyStore(Path("store"), KeystoreFormat::Native, store);
   };
   EXPECT_NO_THROW(load(key + own));
   // In turn: a header cut short, a payload one byte short, and two claimed lengths with nothing
   // behind them, the greatest positive and the least negative in 32 bits.
   for (const std::string& cut :
        {key + own.substr(0, 100), key + own.substr(0, own.size() - 1),
         key + own + Record("other", "", INT32_MAX), key + own + Record("other", "", 0x80000000)}) {
      EXPECT_THROW(load(cut), FileFormatException);
   }
   // In turn: nothing at all, no certificate, no key, a length of 4 before 3 bytes, a
   // certificate's length far beyond its block, and 3 bytes where a length needs 4. The records
   // themselves are whole, so it is the parsing of payloads that throws.
   for (const std::string& wrong :
        {std::string(), key, own, Record("--BEGIN PRIVATE KEY--", Length(4) + "key") + own,
         key + Record("--BEGIN CERTIFICATE--", Sized(Length(-1) + "own")),
         key + own + Record("--BEGIN TRUSTED CERTIFICATE--", "abc")}) {
      EXPECT_THROW(load(wrong), InvalidArgumentException);
   }
   EXPECT_THROW(Store("key", nullptr, {}), InvalidArgumentException);
   EXPECT_THROW(Store(nullptr, nullptr, {})->Save(Path("new"), KeystoreFormat::Native),
                FileIONotFoundException);
}

}  // namespace
}  // namespace Tarvex::Crypto
