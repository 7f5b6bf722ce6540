/*
 * Checks whom TLS contexts trust, and which ciphers, curves and protocols they settle on, mainly
 * by running handshakes. Typically a test writes keys and certificates into its folder, makes key
 * stores and contexts from them, and joins a client and a server in a TlsPair, whose Handshake
 * tells whether they came to terms. Where one side has to be more lenient than the library's own
 * contexts, a plain asio context with security level 0 takes its place.
 */
#include "tarvex/ssl/ssl_context.h"

#include <gtest/gtest.h>

#include "tarvex/config/config_factory.h"
#include "tarvex/ssl/ssl_context_impl.h"
#include "tarvex/ssl/ssl_exceptions.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/tls_pair.h"

namespace Tarvex::Ssl {
namespace {

class SslContextTest : public FolderTest {
protected:
   // Runs after the test body: code that swallows a failure but leaves its error in the crypto
   // library's queue fails the test here.
   ~SslContextTest() override { EXPECT_EQ(ERR_peek_error(), 0u); }

   Ref<Crypto::Certificate> Load(const std::string& name) const {
      Ref<Crypto::Certificate> certificate;
      Crypto::CreateCertificate(Path(name), "", certificate);
      return certificate;
   }
   // The certificate file may hold a chain, own certificate first. Key and certificate aren't
   // matched here, so a test can pair own.crt with root.key and see CreateSSLContext refuse them.
   Ref<Crypto::KeyStore> Store(const std::string& certificate, const std::string& keyName) const {
      Ref<Crypto::PrivateKey> key;
      Crypto::CreatePrivateKey(Path(keyName), "", key);
      Ref<Crypto::KeyStore> store;
      Crypto::CreateKeyStore(key.Get(), Load(certificate).Get(), {}, store);
      return store;
   }
   static Ref<Crypto::KeyStore> Trusting(const std::vector<Ref<Crypto::Certificate>>& trusted) {
      Ref<Crypto::KeyStore> store;
      Crypto::CreateKeyStore(nullptr, nullptr, trusted, store);
      return store;
   }
};

// The shared pointer is gone when this returns, so the handle is good only as long as `context`
// lives.
SSL_CTX* Handle(const Ref<SSLContext>& context) {
   return Asio::GetAsioSslContext(context.Get())->native_handle();
}

// A client that demands a trusted server.
bool Trusts(const Ref<SSLContext>& client, const Ref<SSLContext>& server) {
   TlsPair pair(Handle(client), Handle(server));
   // By default the crypto library lets a client go on with a server it can't verify, and a
   // refusal would not show. Set on the connection, this leaves the context as it was.
   SSL_set_verify(pair.client, SSL_VERIFY_PEER, nullptr);
   return pair.Handshake();
}

TEST_F(SslContextTest, ShowsItsChainWithAnyKindOfKey) {
   MakeCertificate(_folder, "root", {.subject = "/CN=Root", .authority = true});
   MakeCertificate(_folder, "middle",
                   {.subject = "/CN=Middle", .issuer = "root", .authority = true});
   const Ref<Crypto::Certificate> root = Load("root.crt");
   Ref<SSLContext> client, stranger;
   // Twice, and with a gap.
   CreateSSLContext(Trusting({root, nullptr, root}).Get(), false, client);
   CreateSSLContext(Trusting({}).Get(), false, stranger);
   for (const char* key : {"ec -pkeyopt ec_paramgen_curve:P-256", "rsa:2048"}) {
      MakeCertificate(_folder, "own", {.issuer = "middle", .key = key});
      // The client has only the root, so it gets from own over middle to root only if the server
      // sends middle along.
      Put("chain.crt", Content("own.crt") + Content("middle.crt"));
      Ref<SSLContext> server;
      CreateSSLContext(Store("chain.crt", "own.key").Get(), false, server);
      EXPECT_TRUE(Trusts(client, server)) << key;
      EXPECT_FALSE(Trusts(stranger, server)) << key;
   }

   // Starts as a second reference to the client's context and must still be that one after three
   // failed creations.
   Ref<SSLContext> unchanged = client;
   EXPECT_THROW(CreateSSLContext(Store("own.crt", "root.key").Get(), false, unchanged),
                SSLException);
   Ref<Crypto::Certificate> bad;
   Crypto::CreateCertificate(reinterpret_cast<const unsigned char*>("bad"), 3, bad);
   EXPECT_THROW(CreateSSLContext(Trusting({bad}).Get(), false, unchanged), SSLException);
   EXPECT_THROW(CreateSSLContext(nullptr, false, unchanged), InvalidArgumentException);
   EXPECT_EQ(unchanged, client);
}

TEST_F(SslContextTest, TakesTheAuthoritiesSetBeforeItWasMade) {
   MakeCertificate(_folder, "root", {.subject = "/CN=Root", .authority = true});
   MakeCertificate(_folder, "own", {.issuer = "root"});
   TrustCertificate(Path("hashed"), Path("root.crt"));
   const auto make = [] {
      Ref<SSLContext> context;
      CreateSSLContext(Trusting({}).Get(), false, context);
      return context;
   };
   Ref<SSLContext> server;
   CreateSSLContext(Store("own.crt", "own.key").Get(), false, server);
   // All contexts are made before the first handshake, while the process-wide settings change in
   // between. So byFile must still trust the root after the locations have been replaced and
   // emptied.
   const Ref<SSLContext> before = make();
   SetVerifyLocations(Path("root.crt"), "");
   const Ref<SSLContext> byFile = make();
   SetVerifyLocations("", Path("hashed"));
   const Ref<SSLContext> byFolder = make();
   SetCheckCRL(true);  // there is none
   // Differs from byFolder only in the check: the root is there, but without a list the server is
   // refused.
   const Ref<SSLContext> withCrl = make();
   SetCheckCRL(false);
   SetVerifyLocations(Path("missing"), "");
   EXPECT_THROW(make(), SSLException);
   // The locations hold for the whole process; left at the missing file, they would make
   // CreateSSLContext throw in later tests.
   SetVerifyLocations("", "");

   EXPECT_FALSE(Trusts(before, server));
   EXPECT_TRUE(Trusts(byFile, server));
   EXPECT_TRUE(Trusts(byFolder, server));
   EXPECT_FALSE(Trusts(withCrl, server));
}

TEST_F(SslContextTest, AListWithNothingToUseLeavesTheDefault) {
   const auto getNames = [](const SSLContextSettings& settings) {
      boost::asio::ssl::context context(boost::asio::ssl::context::tls);
      SSLApplySettings(context.native_handle(), settings);
      std::string names;
      const STACK_OF(SSL_CIPHER)* ciphers = SSL_CTX_get_ciphers(context.native_handle());
      for (int i = 0; i < sk_SSL_CIPHER_num(ciphers); ++i) {
         names += std::string(SSL_CIPHER_get_name(sk_SSL_CIPHER_value(ciphers, i))) + ' ';
      }
      return names;
   };
   SSLContextSettings wrong;
   wrong.ciphers = wrong.curves = wrong.protocols = "wrong";
   EXPECT_EQ(getNames(wrong), getNames({}));
}

TEST_F(SslContextTest, NoCipherListGoesAroundTheCertificate) {
   // Whoever sits on the way answers without any.
   boost::asio::ssl::context stranger(boost::asio::ssl::context::tls);
   // Above level 0 the crypto library refuses ciphers without authentication, and this server
   // would have nothing to offer.
   SSL_CTX_set_security_level(stranger.native_handle(), 0);
   ASSERT_EQ(1, SSL_CTX_set_cipher_list(stranger.native_handle(), "aNULL"));
   MakeCertificate(_folder, "own");
   Ref<SSLContext> server;
   CreateSSLContext(Store("own.crt", "own.key").Get(), false, server);
   // ALL and HIGH include anonymous ciphers in the crypto library, so taken as they stand they
   // would let the client meet the stranger. The third matches nothing.
   for (const char* ciphers : {"ALL", "HIGH", "none of these"}) {
      boost::asio::ssl::context client(boost::asio::ssl::context::tls);
      SSLContextSettings settings;
      settings.protocols = "tls1.1 tls1.2";
      settings.ciphers = ciphers;
      SSLApplySettings(client.native_handle(), settings);
      EXPECT_FALSE(TlsPair(client.native_handle(), stranger.native_handle()).Handshake())
            << ciphers;
      // The same client must reach a server with a certificate; otherwise the refusal above could
      // come from a client left without usable ciphers.
      EXPECT_TRUE(TlsPair(client.native_handle(), Handle(server)).Handshake()) << ciphers;
   }
}

TEST_F(SslContextTest, OldProtocolsMakeNoWeakCertificateTrusted) {
   MakeCertificate(_folder, "root", {.subject = "/CN=Root", .authority = true});
   for (const bool isWeak : {false, true}) {
      MakeCertificate(_folder, "own", {.issuer = "root", .key = isWeak ? "rsa:512" : "rsa:2048"});
      boost::asio::ssl::context server(boost::asio::ssl::context::tls);
      // Lets the server load and show a 512-bit key, so that the refusal has to come from the
      // client.
      SSL_CTX_set_security_level(server.native_handle(), 0);
      server.use_certificate_file(Path("own.crt"), boost::asio::ssl::context::pem);
      server.use_private_key_file(Path("own.key"), boost::asio::ssl::context::pem);
      ContextSettings settings;
      settings.tls.protocols = "tls1.1 tls1.2";
      settings.caFile = Path("root.crt");
      const auto client = MakeRef<SSLContextImpl>(Trusting({}).Get(), false, settings);
      TlsPair pair(client->GetAsioContext()->native_handle(), server.native_handle());
      SSL_set_verify(pair.client, SSL_VERIFY_PEER, nullptr);
      // The trusted root has signed both certificates: with 2048 bits the handshake passes, with
      // 512 it must fail although TLS 1.1 is allowed.
      EXPECT_EQ(pair.Handshake(), !isWeak);
   }
}

TEST_F(SslContextTest, PrefersTheCheapCurveToItsClients) {
   MakeCertificate(_folder, "own");
   Ref<SSLContext> server;
   CreateSSLContext(Store("own.crt", "own.key").Get(), false, server);
   boost::asio::ssl::context client(boost::asio::ssl::context::tls);
   // The client puts P-384 first, so P-256 comes out only if the server's order decides.
   SSL_CTX_set1_curves_list(client.native_handle(), "P-384:P-256");
   TlsPair pair(client.native_handle(), Handle(server));
   ASSERT_TRUE(pair.Handshake());
   EXPECT_EQ(SSL_get_negotiated_group(pair.server), NID_X9_62_prime256v1);
}

TEST_F(SslContextTest, AllowsTheProtocolsOfItsSettings) {
   constexpr int kOld = TLS1_VERSION, kTls11 = TLS1_1_VERSION, kTls12 = TLS1_2_VERSION;
   // An empty list still counts as a list: in the third case the environment disables tlsv1.2, yet
   // TLS 1.2 stays. Naming TLS 1.3 doesn't turn it on. With all three older versions disabled,
   // nobody gets in. Options win over a list: tls1.0 is named beside them, but only TLS 1.2 is
   // allowed.
   const struct {
      const char* protocols;
      const char* disabled;  // by the environment
      const char* options;
      std::vector<int> expected;
   } cases[] = {
         {nullptr, nullptr, nullptr, {kTls12}},
         {"TLS1.1, tls1.2 tls1.3", nullptr, nullptr, {kTls11, kTls12}},
         {"", "tlsv1.2", nullptr, {kTls12}},
         {"wrong", nullptr, nullptr, {kTls12}},
         {nullptr, "TLSv1", nullptr, {kTls12}},
         {nullptr, "wrong", nullptr, {kTls12}},
         {nullptr, "tlsv1,tlsv1.1,tlsv1.2", nullptr, {}},
         // All but TLS 1.2 off, in the numbers of old.
         {"tls1.0", nullptr, "385875968", {kTls12}},
         {nullptr, nullptr, "none", {kTls12}},
   };
   MakeCertificate(_folder, "own");
   const Ref<Crypto::KeyStore> store = Store("own.crt", "own.key");
   for (const auto& [protocols, disabled, options, expected] : cases) {
      Ref<Service::Config> config;
      Ref<Service::Config::View> view;
      Service::CreateScratchConfig(config);
      config->GetRootView(view);
      if (protocols) {
         view->Set("protocols", protocols);
      }
      if (options) {
         view->Set("sslOptions", options);
      }
      ContextSettings settings;
      settings.tls = ReadContextSettings(view.Get(), disabled);
      const auto server = MakeRef<SSLContextImpl>(store.Get(), false, settings);
      EXPECT_TRUE(SSL_CTX_get_options(server->GetAsioContext()->native_handle()) &
                  SSL_OP_NO_TICKET);
      std::vector<int> allowed;
      for (const int version : {kOld, kTls11, kTls12, TLS1_3_VERSION}) {
         boost::asio::ssl::context client(boost::asio::ssl::context::tls);
         // At higher levels newer releases of the crypto library don't offer TLS 1.0 and 1.1, and
         // a failed handshake would say nothing about the server.
         SSL_CTX_set_security_level(client.native_handle(), 0);
         // With lowest and highest version equal, the handshake passes only if the server allows
         // this very one.
         SSL_CTX_set_min_proto_version(client.native_handle(), version);
         SSL_CTX_set_max_proto_version(client.native_handle(), version);
         if (TlsPair(client.native_handle(), server->GetAsioContext()->native_handle())
                   .Handshake()) {
            allowed.push_back(version);
         }
      }
      EXPECT_EQ(allowed, expected) << (protocols ? protocols : "-") << (disabled ? disabled : "-");
   }
}

TEST_F(SslContextTest, LoadsAuthoritiesIntoAStoreOfTheHost) {
   MakeCertificate(_folder, "root", {.subject = "/CN=Root", .authority = true});
   Ref<SSLContext> context;
   CreateSSLContext(Trusting({}).Get(), false, context);
   SSL_CTX* const native = Handle(context);
   // The context takes the new store over and frees the one it had. Authorities must therefore go
   // into the store in place at the time of the call, not into one remembered from the creation.
   SSL_CTX_set_cert_store(native, X509_STORE_new());
   context->LoadVerifyLocations(Path("root.crt"), _folder);
   EXPECT_EQ(sk_X509_OBJECT_num(X509_STORE_get0_objects(SSL_CTX_get_cert_store(native))), 1);
}

}  // namespace
}  // namespace Tarvex::Ssl
