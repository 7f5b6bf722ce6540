/*
 * Checks certificates and keys against what the openssl program makes and prints. Each test works
 * in a folder of its own, writes PEM or DER files there and loads them through the public
 * functions. Besides the values, the tests pin down the rules on failure: the caller's reference
 * keeps its old value, bad bytes are reported only when they are looked at, and the crypto
 * library's error queue ends up empty.
 */
#include "tarvex/crypto/certificate.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "tarvex/core/exception.h"
#include "tarvex/crypto/certificate_impl.h"
#include "tarvex/crypto/crypto_exception.h"
#include "tarvex/crypto/key_impl.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/folder.h"

namespace Tarvex::Crypto {
namespace {

class CertificateTest : public FolderTest {
protected:
   // Runs after each test. An error left in the thread's queue could be taken by a later call for
   // its own, so failures that were thrown and caught must leave none either.
   ~CertificateTest() override { EXPECT_EQ(ERR_peek_error(), 0u); }

   // Runs the openssl program in the test's folder.
   void OpenSsl(const std::string& arguments) const {
      // The program's complaints go to a file, so that a failure can show them. ASSERT_EQ leaves
      // only this function; the test itself goes on.
      const std::string command = "cd " + _folder + " && openssl " + arguments + " 2>openssl.log";
      ASSERT_EQ(std::system(command.c_str()), 0) << arguments << "\n" << Content("openssl.log");
   }
   Ref<Certificate> Load(const std::string& name) const {
      Ref<Certificate> certificate;
      CreateCertificate(Path(name), "", certificate);
      return certificate;
   }
};

TEST_F(CertificateTest, TellsWhatItSays) {
   ::MakeCertificate(_folder, "a",
                     {.subject = "/O=Bögen, Söhne/CN=a", .key = "rsa:2048", .days = 10});
   const Ref<Certificate> certificate = Load("a.crt");
   // RFC 2253 lists the parts in reverse, so CN, given last, comes first. The comma inside the
   // name is escaped and the umlauts stay as they are.
   EXPECT_EQ(certificate->GetSubjectName(), "CN=a,O=Bögen\\, Söhne");
   EXPECT_EQ(certificate->GetIssuerName(), "CN=a,O=Bögen\\, Söhne");
   // The times are in microseconds: one day is 86,400 seconds, or 86,400,000,000 of them.
   EXPECT_EQ(certificate->GetNotAfter().GetUtcTime() - certificate->GetNotBefore().GetUtcTime(),
             10 * 86'400'000'000);
   EXPECT_NEAR(certificate->GetNotBefore().GetUtcTime() / 1e6, time(nullptr), 600);

   // The sed call strips the label up to the equals sign but keeps the line end, hence the newline
   // added in the comparison.
   OpenSsl("x509 -in a.crt -noout -fingerprint -sha256 | sed 's/.*=//' >thumbprint");
   EXPECT_EQ(certificate->GetThumbprint("sha256") + "\n", Content("thumbprint"));
   // SHA-1 has 20 bytes: 40 hex digits and 19 colons.
   EXPECT_EQ(certificate->GetThumbprint().size(), 59u);
   EXPECT_EQ(certificate->GetThumbprint("no such digest"), "");

   // The key is the same whichever way it is reached.
   OpenSsl("rsa -in a.key -RSAPublicKey_out -outform DER -out public.der");
   OpenSsl("rsa -in a.key -pubout -out public.pem");
   const std::string der = Content("public.der");
   Ref<PublicKey> fromCertificate, fromFile, fromDer;
   certificate->GetPublicKey(fromCertificate);
   CreatePublicKey(Path("a.crt"), "", fromFile);
   CreatePublicKey(reinterpret_cast<const unsigned char*>(der.data()), der.size(), fromDer);
   for (const Ref<PublicKey>& key : {fromCertificate, fromFile, fromDer}) {
      const Blob* blob = key->GetBlob();
      // The blob must be the bare RSA public key, without the wrapper naming the algorithm that
      // the PEM form has.
      EXPECT_EQ(std::string(blob->GetData(), blob->GetData() + blob->GetSize()), der);
      EXPECT_EQ(EVP_PKEY_eq(GetParsed(*key).get(), GetParsed(*fromFile).get()), 1);
      // Of the three, only the key loaded from a file keeps its PEM text.
      EXPECT_EQ(key->GetPEM(), key == fromFile ? Content("public.pem") : "");
   }
}

TEST_F(CertificateTest, ReadsAFileAsOneChainOrNotAtAll) {
   for (const char* name : {"a", "b", "c"}) {
      ::MakeCertificate(_folder, name);
   }
   const std::string a = Content("a.crt"), b = Content("b.crt"), c = Content("c.crt");
   // Exclamation marks are not base64, so the block keeps its markers and its length but cannot be
   // decoded.
   const std::string damaged = std::string(b).replace(b.size() / 2, 4, "!!!!");
   // The reader has to pass over a private key and a line of plain text to find all three
   // certificates.
   Put("chain.pem", Content("a.key") + a + "a remark\n" + b + c);
   const Ref<Certificate> chain = Load("chain.pem");
   EXPECT_TRUE(chain->Equals(Load("a.crt").Get()));
   EXPECT_TRUE(chain->GetNext()->Equals(Load("b.crt").Get()));
   EXPECT_TRUE(chain->GetNext()->GetNext()->Equals(Load("c.crt").Get()));
   EXPECT_FALSE(chain->GetNext()->GetNext()->GetNext());

   Ref<Certificate> certificate = chain;
   // In turn: an empty file, a damaged certificate between two good ones, a second certificate cut
   // off halfway, and a file with only a key.
   for (const std::string& bad :
        {std::string(), a + damaged + c, a + b.substr(0, b.size() / 2), Content("a.key")}) {
      Put("bad.pem", bad);
      EXPECT_THROW(CreateCertificate(Path("bad.pem"), "", certificate), CryptoException) << bad;
   }
   EXPECT_THROW(CreateCertificate(Path("missing"), "", certificate), CryptoException);
   EXPECT_EQ(certificate, chain);

   // With b in front, the result shows that the first certificate is taken and the second is not
   // linked to it.
   const std::string text = b + a;
   CreatePEMCertificate(text.data(), text.size(), certificate);
   EXPECT_TRUE(certificate->Equals(Load("b.crt").Get()));
   EXPECT_FALSE(certificate->GetNext());
   EXPECT_THROW(CreatePEMCertificate("text", 4, certificate), InvalidArgumentException);
}

TEST_F(CertificateTest, LooksAtBytesWhenAsked) {
   Ref<Certificate> certificate, same;
   const unsigned char bytes[] = "no certificate";
   CreateCertificate(bytes, sizeof bytes, certificate);
   CreateCertificate(bytes, sizeof bytes, same);
   EXPECT_EQ(certificate->GetBlob()->GetSize(), int32_t(sizeof bytes));
   EXPECT_TRUE(certificate->Equals(certificate.Get()));
   EXPECT_FALSE(certificate->Equals(nullptr));
   // Both hold the same bytes, but as different objects they must be parsed to be compared, which
   // fails.
   EXPECT_THROW(certificate->Equals(same.Get()), CryptoException);
   EXPECT_THROW(certificate->GetThumbprint(), CryptoException);
   EXPECT_THROW(CreateCertificate(bytes, -1, certificate), InvalidArgumentException);
}

TEST_F(CertificateTest, FreesAChainLongerThanTheStack) {
   ChainBuilder chain;
   for (int i = 0; i < 200'000; ++i) {
      // Nothing here parses the certificates, so they need no bytes. Freed recursively, 200,000 of
      // them would need as many nested destructor calls.
      chain.Add(MakeRef<CertificateImpl>(nullptr));
   }
}

TEST_F(CertificateTest, OpensPrivateKeys) {
   // Three kinds of key in the encrypted PKCS #8 form, and an RSA key in the older traditional
   // form, which is encrypted differently.
   struct {
      const char* make;
      int type;
   } const cases[] = {
         {"genpkey -algorithm RSA -aes128 -pass pass:secret -out key", EVP_PKEY_RSA},
         {"genpkey -algorithm EC -pkeyopt ec_paramgen_curve:P-256 -aes128 -pass pass:secret "
          "-out key",
          EVP_PKEY_EC},
         {"genpkey -algorithm ED25519 -aes128 -pass pass:secret -out key", EVP_PKEY_ED25519},
         {"genrsa -traditional -aes128 -passout pass:secret -out key", EVP_PKEY_RSA},
   };
   ::MakeCertificate(_folder, "a");
   for (const auto& [make, type] : cases) {
      SCOPED_TRACE(make);
      OpenSsl(make);
      Ref<PrivateKey> key;
      for (const char* wrong : {"", "wrong"}) {
         EXPECT_THROW(CreatePrivateKey(Path("key"), wrong, key), CryptoException);
      }
      EXPECT_FALSE(key);
      CreatePrivateKey(Path("key"), "secret", key);

      // The encrypted key stands between a certificate and an unencrypted key. Taking the last key
      // instead of the first would fail the comparison below.
      const std::string text = Content("a.crt") + Content("key") + Content("a.key");
      const Ref<PrivateKey> first = CreatePEMPrivateKey(text.data(), text.size(), "secret");
      Ref<PrivateKey> fromDer;
      CreatePrivateKey(first->GetBlob()->GetData(), first->GetBlob()->GetSize(), fromDer);
      EXPECT_EQ(EVP_PKEY_get_base_id(GetParsed(*fromDer).get()), type);
      EXPECT_EQ(EVP_PKEY_eq(GetParsed(*fromDer).get(), GetParsed(*key).get()), 1);
   }
   Ref<PrivateKey> key;
   const CapturedLog log;
   EXPECT_THROW(CreatePrivateKey(Path("missing"), "", key), CryptoException);
   // A missing file must leave exactly one line in the log, and that line names the path.
   ASSERT_EQ(log.Lines().size(), 1u);
   EXPECT_NE(log.Lines()[0].find(Path("missing")), std::string::npos);
   EXPECT_THROW(CreatePrivateKey(Path("a.crt"), "", key), CryptoException);
}

}  // namespace
}  // namespace Tarvex::Crypto
