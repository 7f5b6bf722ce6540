/*
 * Runs real handshakes between a client and a server in one process and checks what the
 * verification reports. The fixture makes certificates in a temporary folder and lets the system
 * trust one authority; each test then joins two contexts in a TlsPair, attaches its expectations
 * to one side, shakes hands and takes the binding info or the exception. The cases cover a change
 * of certificate on renegotiation, the wording of refusals, servers judging clients, revocation
 * lists, and the limits on text lengths.
 */
#include "tarvex/ssl/peer_verification.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tarvex/crypto/key_store.h"
#include "tarvex/crypto/parsed_form.h"
#include "tarvex/lib/log/log.h"
#include "tarvex/logging/log_bridge.h"
#include "tarvex/ssl/ssl_binding_info_impl.h"
#include "tarvex/ssl/ssl_context_impl.h"
#include "tarvex/ssl/ssl_exceptions.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/tls_pair.h"

namespace Tarvex::Ssl {
namespace {

// The system trusts "root"; nobody knows "stranger".
class PeerVerificationTest : public FolderTest {
protected:
   PeerVerificationTest() {
      // Has to come first, since "a" and "b" are signed with its key. Those two have the same name
      // and authority and differ in their keys.
      MakeCertificate(_folder, "root", {.subject = "/CN=Root", .authority = true});
      for (const char* name : {"a", "b"}) {
         MakeCertificate(_folder, name,
                         {.issuer = "root", .extensions = {"subjectAltName=DNS:a.test"}});
      }
      MakeCertificate(_folder, "stranger", {.subject = "/CN=stranger"});
      TrustCertificate(Path("trusted"), Path("root.crt"));
      // OpenSSL takes its default folder of authorities from this variable, so the test's root
      // stands in for those of the machine.
      setenv("SSL_CERT_DIR", Path("trusted").c_str(), 1);
   }

   Ref<Crypto::Certificate> Load(const std::string& name) const {
      Ref<Crypto::Certificate> certificate;
      Crypto::CreateCertificate(Path(name + ".crt"), "", certificate);
      return certificate;
   }
   SSL_CTX* Context(const std::string& name, const ContextSettings& settings = {}) {
      Ref<Crypto::PrivateKey> key;
      Crypto::CreatePrivateKey(Path(name + ".key"), "", key);
      Ref<Crypto::KeyStore> store;
      Crypto::CreateKeyStore(key.Get(), Load(name).Get(), {}, store);
      // The caller gets a bare pointer, so the context is kept here until the test ends.
      _contexts.push_back(MakeRef<SSLContextImpl>(store.Get(), false, settings));
      return _contexts.back()->GetAsioContext()->native_handle();
   }

private:
   std::vector<Ref<SSLContextImpl>> _contexts;
};

TEST_F(PeerVerificationTest, KnowsTheServerAndKeepsToIt) {
   // The client's context comes first, the server's second.
   TlsPair pair(Context("stranger"), Context("a"));
   AttachVerifyParam(pair.client, "a.test", "", kSSLVerifyServer);
   ASSERT_TRUE(pair.Handshake());
   Ref<System::SSLBindingInfo> peer;
   TakePeerBindingInfo(pair.client, peer);
   ASSERT_TRUE(peer);
   EXPECT_TRUE(peer->GetPeerCertificate()->Equals(Load("a").Get()));
   EXPECT_EQ(peer->GetPeerThumbprint(), Load("a")->GetThumbprint());
   EXPECT_TRUE(peer->IsTrustedAndHostMatched());
   EXPECT_EQ(peer->ToString(), "<SSL '/CN=localhost', trusted: true>");

   // The server shows the same certificate again, so VerifySamePeer lets the handshake pass.
   SSL_renegotiate(pair.server);
   EXPECT_TRUE(pair.Handshake());
   // Another certificate of the same name, from the same authority.
   const Ref<Crypto::Certificate> other = Load("b");
   Ref<Crypto::PrivateKey> key;
   Crypto::CreatePrivateKey(Path("b.key"), "", key);
   // The final 1 allows the certificate and key already set to be replaced; with 0 the call would
   // fail.
   ASSERT_EQ(SSL_use_cert_and_key(pair.server, Crypto::GetParsed(*other).get(),
                                  Crypto::GetParsed(*key).get(), nullptr, 1),
             1);
   SSL_renegotiate(pair.server);
   // "b" would pass a first handshake for a.test. It is refused because it is not the certificate
   // that was kept.
   EXPECT_FALSE(pair.Handshake());
}

TEST_F(PeerVerificationTest, TellsWhyAServerWasRefused) {
   TlsPair pair(Context("a"), Context("stranger"));
   AttachVerifyParam(pair.client, "a.test", "AA:BB", kSSLVerifyServer);
   EXPECT_FALSE(pair.Handshake());
   std::shared_ptr<Exception> exception;
   TakeVerifyException(pair.client, exception);
   // Cloning through the base class must keep the type and the fields, so the checks read the
   // copy. It also outlives the change to the original below.
   const std::unique_ptr<Exception> copy(exception->Clone());
   const auto* refused = dynamic_cast<SSLVerifyException*>(copy.get());
   ASSERT_TRUE(refused);
   EXPECT_EQ(refused->GetPeerThumbprint(), Load("stranger")->GetThumbprint());
   EXPECT_EQ(refused->GetExpectedThumbprint(), "AA:BB");
   EXPECT_EQ(refused->GetExpectedPeerName(), "a.test");
   EXPECT_TRUE(refused->GetPeerCertificate()->Equals(Load("stranger").Get()));
   EXPECT_TRUE(refused->IsSelfSigned());
   EXPECT_EQ(refused->GetProblemMask() & 3, 3u);  // self-signed, and another name
   EXPECT_EQ(std::string(refused->what()),
             "SSL Exception: Verification parameters:\nPeerThumbprint: " +
                   refused->GetPeerThumbprint() +
                   "\nExpectedThumbprint: AA:BB\nExpectedPeerName: a.test\n" +
                   refused->GetProblemText());

   // The first call took the block out of the connection, so nothing is left to report.
   TakeVerifyException(pair.client, exception);
   EXPECT_FALSE(exception);
}

TEST_F(PeerVerificationTest, NamesOnlyWhatDecided) {
   // An authority that the system does not know: a context trusts it through its caFile.
   MakeCertificate(_folder, "private", {.subject = "/CN=Private", .authority = true});
   MakeCertificate(_folder, "inside", {.subject = "/CN=a.test", .issuer = "private"});
   // Each server has one fault. In the first case the authority comes from the caFile and in the
   // second from the system, and both times the name alone is wrong. In the third the name is
   // right, but no revocation list can be found.
   const struct {
      ContextSettings settings;
      const char* server;
      const char* name;
      const char* problem;
   } cases[] = {
         {{.caFile = Path("private.crt")},
          "inside",
          "b.test",
          "Host name does not match the subject name(s) in certificate."},
         {{}, "a", "b.test", "Host name does not match the subject name(s) in certificate."},
         {{.checkCrl = true}, "a", "a.test", "unable to get certificate CRL"},
   };
   // The same where the system does not know the authority that the context does.
   MakeCertificate(_folder, "expired", {.subject = "/CN=a.test", .issuer = "private", .days = -1});
   {
      TlsPair pair(Context("a", {.caFile = Path("private.crt")}), Context("expired"));
      AttachVerifyParam(pair.client, "a.test", "", kSSLVerifyServer);
      EXPECT_FALSE(pair.Handshake());
      std::shared_ptr<Exception> exception;
      TakeVerifyException(pair.client, exception);
      const auto* refused = dynamic_cast<SSLVerifyException*>(exception.get());
      ASSERT_TRUE(refused);
      // The whole mask is compared, so a further bit, such as one for an unknown authority, would
      // fail the test.
      EXPECT_EQ(refused->GetProblemMask(), kSSLProblemTime | kSSLProblemChainTime)
            << refused->GetProblemText();
   }
   for (const auto& [settings, server, name, problem] : cases) {
      TlsPair pair(Context("a", settings), Context(server));
      AttachVerifyParam(pair.client, name, "", kSSLVerifyServer);
      EXPECT_FALSE(pair.Handshake());
      std::shared_ptr<Exception> exception;
      TakeVerifyException(pair.client, exception);
      const auto* refused = dynamic_cast<SSLVerifyException*>(exception.get());
      ASSERT_TRUE(refused);
      // Again the whole text: a second problem in the list would show.
      EXPECT_EQ(refused->GetProblemText(),
                std::string("The remote host certificate has these problems:\n\n* ") + problem);
   }
}

TEST_F(PeerVerificationTest, LetsServersJudgeTheirClients) {
   // The same client "a" is trusted when the system's authorities may be asked and not trusted
   // when they are ignored, since the context has no caFile that knows the root.
   const struct {
      const char* client;
      SystemStore store;
      bool trusted;
   } cases[] = {
         {"a", SystemStore::kAsk, true},
         {"a", SystemStore::kIgnore, false},
         {"stranger", SystemStore::kAsk, false},
   };
   for (const auto& [client, store, trusted] : cases) {
      TlsPair pair(Context(client), Context("a"));
      AttachVerifyParam(pair.server, "", "", kSSLVerifyClient, store);
      // Holds for the untrusted clients too: a server finishes the handshake and leaves the
      // judgement to whoever reads the binding info.
      ASSERT_TRUE(pair.Handshake());
      Ref<System::SSLBindingInfo> peer;
      TakePeerBindingInfo(pair.server, peer);
      EXPECT_TRUE(peer->GetPeerCertificate()->Equals(Load(client).Get()));
      EXPECT_EQ(peer->IsTrusted(), trusted) << client;
      EXPECT_EQ(peer->GetProblemText().empty(), trusted);
      // False even for a trusted client, as no host name was expected of it.
      EXPECT_FALSE(peer->IsTrustedAndHostMatched());
   }
}

TEST_F(PeerVerificationTest, TheSystemsTrustStandsInForNoRevocationList) {
   // Of the same name, so that its list is found, but not of the same key.
   MakeCertificate(_folder, "forger", {.subject = "/CN=Root", .authority = true});
   MakeRevocationList(_folder, "forged", "forger");
   // In force for January 2020 and long expired. It revokes nobody, so a refusal of "a" comes from
   // its age.
   MakeRevocationList(_folder, "old", "root", {}, "20200101000000Z", "20200201000000Z");
   // Revokes "b" and not "a".
   MakeRevocationList(_folder, "list", "root", {"b"});
   const struct {
      const char* list;
      const char* server;
      bool accepted;
   } cases[] = {
         {"list", "a", true},
         {"list", "b", false},
         {"old", "a", false},
         {"forged", "b", false},
   };
   // Gives a TLS warning of its own while a line is being written, so the test also covers a
   // warning that comes from inside the log.
   const LogCallback writeOverTls = [](int32_t level, char* line) {
      SSLWarnOfSetting("This connection's certificate");  // as any handshake may
      BaseLogFunc(level, line);
   };
   Log_RegisterCustomOutput(0, writeOverTls, kLogWarning);
   const CapturedLog log;
   for (const auto& [list, server, accepted] : cases) {
      // The authority and its list go into one file, which caFile then names. It is written anew
      // for each case.
      Put("authorities", Content("root.crt") + Content(list));
      ContextSettings settings;
      settings.caFile = Path("authorities");
      settings.checkCrl = true;
      TlsPair pair(Context("a", settings), Context(server));
      AttachVerifyParam(pair.client, "a.test", "", kSSLVerifyServer);
      EXPECT_EQ(pair.Handshake(), accepted) << list << " " << server;
   }
   // One of the cases has the expired list, and its warning must appear a single time.
   EXPECT_EQ(std::ranges::count(log.Lines(),
                                "warning Libs: The revocation list of CN=Root has expired on "
                                "Feb  1 00:00:00 2020 GMT, and nobody whom it is for is trusted"),
             1);
}

TEST_F(PeerVerificationTest, RefusesTextsThatDoNotFit) {
   TlsPair pair(Context("a"), Context("a"));
   // The longest texts that fit: one character more, 512 or 192, leaves no room for the
   // terminating zero and throws.
   AttachVerifyParam(pair.client, std::string(511, 'a'), std::string(191, 'A'), kSSLVerifyServer);
   EXPECT_THROW(AttachVerifyParam(pair.client, std::string(512, 'a'), "", kSSLVerifyServer),
                InvalidArgumentException);
   EXPECT_THROW(AttachVerifyParam(pair.client, "a", std::string(192, 'A'), kSSLVerifyServer),
                InvalidArgumentException);
}

}  // namespace
}  // namespace Tarvex::Ssl
