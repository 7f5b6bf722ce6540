/*
 * Runs the TLS functions end to end: a client and a server in one process, joined by a socket
 * pair, shake hands with certificates made for the case. The fixture lays out a folder with the
 * settings, the trusted authorities and the server's own certificate and key. A test puts
 * certificates there, fills a block with Expect and calls Connect, which returns the client's
 * verdict and leaves the details in the block. Environment, settings and the switch that ignores
 * refusals belong to the process, so two fixtures must not be alive at once. Some tests call
 * single steps without Connect, such as a setup that fails.
 */
#include "tarvex/lib/ssl/connection.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <future>

#include "tarvex/lib/host/product_state.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/initialisation.h"
#include "tarvex/lib/ssl/server_certificate.h"
#include "tarvex/lib/ssl/state.h"
#include "tarvex/lib/ssl/verify_problem.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/settings.h"
#include "tarvex/testing/certificates.h"

using namespace Tarvex::Platform;

namespace {

// One process's TLS, with its default certificate in a folder of the test's own. The system trusts
// the authority "public" alone.
class SslConnectionTest : public testing::Test {
protected:
   SslConnectionTest() {
      // Replaces the six X's in place, so paths under the folder can be built only after this
      // call.
      mkdtemp(_folder.data());
      SetSettingsDirectory(_folder + "/settings");
      WriteSetting(ProductState_GetRegistryPath(), "AppDataPath", _folder);
      _ssl = _folder + "/Ostrel/SSL";
      std::filesystem::create_directories(_ssl);
      setenv("SSL_CERT_DIR", (_folder + "/trusted").c_str(), 1);
      // A value inherited from the machine would add its authorities to the one that the tests
      // trust.
      unsetenv("SSL_CERT_FILE");
      MakeCertificate(_folder, "public", {.subject = "/CN=Public", .authority = true});
      TrustCertificate(_folder + "/trusted", _folder + "/public.crt");
      SSL_Init(nullptr, nullptr, nullptr);
   }
   ~SslConnectionTest() override {
      // One test turns the switch to -1, which lets refused servers through. It would outlast the
      // fixture and spoil the refusals that later tests expect.
      SSL_SetVerifySSLCertificates(0);
      SSL_Exit();
      SetSettingsDirectory("");
      std::filesystem::remove_all(_folder);
   }

   std::string Path(const std::string& name) const { return _folder + "/" + name; }

   // The certificate and the key are replaced one after the other, so for a moment they don't
   // match. No server may be accepting meanwhile: Connect calls this before it starts its server,
   // and waits for that server before it returns.
   void UseAsOwn(const std::string& name) {
      constexpr auto kReplace = std::filesystem::copy_options::overwrite_existing;
      std::filesystem::copy_file(Path(name + ".crt"), _ssl + "/rui.crt", kReplace);
      std::filesystem::copy_file(Path(name + ".key"), _ssl + "/rui.key", kReplace);
   }

   // The tool prints one line with the digest's name, an equals sign and pairs of hexadecimal
   // digits with colons between them. What follows the sign is kept, without the line's end.
   std::string Thumbprint(const std::string& name, const std::string& digest) const {
      FILE* pipe = popen(
            ("openssl x509 -noout -fingerprint -" + digest + " -in " + Path(name) + ".crt").c_str(),
            "r");
      char line[512] = "";
      EXPECT_TRUE(fgets(line, sizeof line, pipe));
      pclose(pipe);
      std::string text = strchr(line, '=') + 1;
      text.pop_back();
      return text;
   }

   // Connects to a server with the certificate, which answers one read.
   bool Connect(const std::string& name, SSLVerifyParam* param) {
      UseAsOwn(name);
      int sockets[2];
      EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
      // The client's handshake blocks until the server answers, so the server needs a thread of
      // its own. Without the async policy the call could be put off until get(), and the client
      // would wait forever.
      auto server = std::async(std::launch::async, [socket = sockets[1]] {
         SSLConnection* connection = SSL_New(socket, true);
         EXPECT_TRUE(SSL_Accept(connection));
         char text[5];
         const int64_t got = SSL_Read(connection, text, sizeof text);
         // A client that refuses the certificate makes the read return -1. The maximum turns that
         // into a write of no bytes instead of a huge length.
         SSL_Write(connection, text, std::max<int64_t>(got, 0));
         SSL_Shutdown(connection);
      });
      SSLConnection* client = SSL_New(sockets[0], true);
      const bool connected = SSL_ConnectAndVerify(client, param);
      if (connected) {
         // The sixth byte stays zero and ends the text after the five that are read.
         char text[6] = "";
         EXPECT_EQ(SSL_Write(client, "", 0), 0);
         EXPECT_EQ(SSL_Write(client, "hello", 5), 5);
         EXPECT_EQ(SSL_Read(client, text, 5), 5);
         EXPECT_STREQ(text, "hello");
         // The server shuts down after its one answer. That has to look like an orderly end, -1
         // with kErrorNone, and not like a broken connection.
         EXPECT_EQ(SSL_Read(client, text, 5), -1);
         EXPECT_EQ(GetLastError(), kErrorNone);
      }
      // Has to come before the wait for the server: closing this end is what releases a server
      // still reading after a refused handshake.
      SSL_Shutdown(client);
      server.get();
      // OpenSSL keeps its error queue per thread, so this checks the client's side: even a refused
      // connection may leave nothing behind for later calls to trip over.
      EXPECT_EQ(ERR_peek_error(), 0u);
      return connected;
   }

   std::string _folder = testing::TempDir() + "ssl.XXXXXX";
   std::string _ssl;
};

// The block starts zeroed and each copy leaves out the last byte, so both texts are always
// terminated; longer ones are cut. An empty thumbprint leaves that field empty.
SSLVerifyParam Expect(const std::string& host, const std::string& thumbprint = "",
                      uint32_t mode = kSSLVerifyServer) {
   SSLVerifyParam param{};
   host.copy(param.hostName, sizeof param.hostName - 1);
   thumbprint.copy(param.expectedThumbprint, sizeof param.expectedThumbprint - 1);
   param.mode = mode;
   return param;
}

// Bits({2, 22}) gives 0x400004. The shifted one has 64 bits because the cases use positions beyond
// 31, such as 39.
constexpr uint64_t Bits(std::initializer_list<int> bits) {
   uint64_t mask = 0;
   for (const int bit : bits) {
      mask |= uint64_t{1} << bit;
   }
   return mask;
}

}  // namespace

TEST_F(SslConnectionTest, TrustsServersByAuthorityAndName) {
   MakeCertificate(_folder, "private", {.subject = "/CN=Private", .authority = true});
   MakeCertificate(_folder, "weak", {.subject = "/CN=Weak", .key = "rsa:1024", .authority = true});
   // The weak authority is trusted, so that its row is refused for the key and not for an unknown
   // authority. The private one is left out of the trusted folder for the opposite reason.
   TrustCertificate(Path("trusted"), Path("weak.crt"));
   const struct {
      const char* what;
      CertificateRequest request;
      const char* host;
      uint32_t result;
      uint64_t problems;
   } cases[] = {
         {"name", {.extensions = {"subjectAltName=DNS:b.test,DNS:A.test"}}, "a.test", 5, 0},
         {"address", {.extensions = {"subjectAltName=IP:127.0.0.1,IP:::1"}}, "::1", 5, 0},
         {"common name", {.subject = "/CN=a.test"}, "a.test", 5, 0},
         {"wildcard", {.subject = "/CN=*.a.test"}, "x.a.test", 5, 0},
         {"wildcard, two labels", {.subject = "/CN=*.a.test"}, "x.y.a.test", 1, Bits({1})},
         {"wildcard, no label",
          {.extensions = {"subjectAltName=DNS:*.a.test"}},
          "a.test",
          1,
          Bits({1})},
         {"another address beside names",
          {.subject = "/CN=127.0.0.1", .extensions = {"subjectAltName=DNS:127.0.0.1,IP:10.1.2.3"}},
          "127.0.0.1",
          1,
          Bits({1})},
         {"wildcard for an address", {.subject = "/CN=*.0.0.1"}, "127.0.0.1", 1, Bits({1})},
         {"common name beside names",
          {.subject = "/CN=bank.test", .extensions = {"subjectAltName=DNS:a.test"}},
          "bank.test",
          1,
          Bits({1})},
         {"expired", {.subject = "/CN=a.test", .days = -1}, "a.test", 1, Bits({2, 22})},
         {"for clients only",
          {.subject = "/CN=a.test", .extensions = {"extendedKeyUsage=clientAuth"}},
          "a.test",
          1,
          Bits({6, 26, 39})},
         {"authority with a weak key",
          {.subject = "/CN=a.test", .issuer = "weak"},
          "a.test",
          1,
          Bits({36})},
         {"unknown authority",
          {.subject = "/CN=a.test", .issuer = "private"},
          "a.test",
          1,
          Bits({27, 31})},
   };
   // Takes copies, because the request is changed below while the table is constant.
   for (auto [what, request, host, result, problems] : cases) {
      SCOPED_TRACE(what);
      // Rows that name no issuer are signed by the trusted authority, which leaves the row's own
      // peculiarity as the reason for a refusal.
      request.issuer = request.issuer.empty() ? "public" : request.issuer;
      MakeCertificate(_folder, "server", request);
      SSLVerifyParam param = Expect(host);
      EXPECT_EQ(Connect("server", &param), result == kSSLTrusted);
      EXPECT_EQ(param.result, result);
      // The listed problems have to be there, but others may come with them. For the expired
      // certificate, bits 2 and 22 are required and an extra bit 1 would pass.
      EXPECT_EQ(param.problemMask & problems, problems) << std::hex << param.problemMask;
      // Only an unknown authority looks like one.
      constexpr uint64_t kUnknown = Bits({0, 7, 27, 31});
      // These four bits are compared exactly: bit 27 on the expired certificate would fail here,
      // though the check above lets it pass.
      EXPECT_EQ(param.problemMask & kUnknown, problems & kUnknown) << param.problemText;
      EXPECT_EQ(*param.problemText == '\0', result == kSSLTrusted) << param.problemText;
   }
}

TEST_F(SslConnectionTest, AThumbprintMakesUpForAnyOtherProblem) {
   // Wrong in several ways at once: signed by itself, expired, and made out to x while the client
   // asks for a.test.
   MakeCertificate(_folder, "own", {.subject = "/CN=x", .days = -1});
   for (const auto& [digest, id] : {std::pair("sha1", 0), {"sha256", 2}, {"sha512", 4}}) {
      std::string thumbprint = Thumbprint("own", digest);
      SSLVerifyParam param = Expect("a.test", thumbprint, kSSLVerifyThumbprint);
      EXPECT_TRUE(Connect("own", &param)) << digest;
      EXPECT_EQ(param.digestId, static_cast<uint32_t>(id));
      EXPECT_EQ(param.result, kSSLThumbprintMatched);
      EXPECT_TRUE(param.selfSigned);
      // Lower-case digits have to match as well, and so does a thumbprint in the ordinary server
      // mode with no host name.
      std::ranges::transform(thumbprint, thumbprint.begin(), Ascii_ToLower);
      param = Expect("", thumbprint);
      EXPECT_TRUE(Connect("own", &param)) << digest;

      // Changes one digit and is sure to make a difference: 0 becomes 1, and anything else becomes
      // 0.
      thumbprint.front() = thumbprint.front() == '0' ? '1' : '0';
      param = Expect("a.test", thumbprint);
      EXPECT_FALSE(Connect("own", &param)) << digest;
      EXPECT_EQ(param.problemMask & Bits({0, 7, 27}), Bits({0, 7, 27}));
   }
   // Now no thumbprint is given and the certificate is as bad as before. The connection succeeds,
   // but the result still tells an ignored refusal from real trust.
   SSL_SetVerifySSLCertificates(-1);
   SSLVerifyParam param = Expect("a.test");
   EXPECT_TRUE(Connect("own", &param));
   EXPECT_EQ(param.result, kSSLRefusalIgnored);
}

TEST_F(SslConnectionTest, ProblemsBeyondTheRoomOfTheirTextStillCount) {
   SSLVerifyParam param{};
   for (int bit = 0; bit < 40; ++bit) {
      SSLAddProblem(&param, SSLProblemMessage(bit), uint64_t{1} << bit);
   }
   // The text stops at 511 characters while the mask goes on: bits 0 to 39 together are 2^40 - 1.
   EXPECT_EQ(strlen(param.problemText), 511u);
   EXPECT_EQ(param.problemMask, (uint64_t{1} << 40) - 1);
}

TEST_F(SslConnectionTest, TrustedCertificatesReplaceTheSystemsForOneConnection) {
   MakeCertificate(_folder, "private", {.subject = "/CN=Private", .authority = true});
   MakeCertificate(_folder, "inside", {.subject = "/CN=a.test", .issuer = "private"});
   MakeCertificate(_folder, "outside", {.subject = "/CN=a.test", .issuer = "public"});
   std::ifstream file(Path("private.crt"));
   const std::string pem{std::istreambuf_iterator<char>(file), {}};
   // An entry that is no certificate and one that comes twice must not spoil the rest of the list.
   // The pointers lead into pem, which has to outlive the connections.
   const char* trusted[] = {"no certificate", pem.c_str(), pem.c_str()};
   for (const bool isInside : {true, false}) {
      SSLVerifyParam param = Expect("a.test");
      param.trustedCerts = trusted;
      param.numTrustedCerts = std::size(trusted);
      EXPECT_EQ(Connect(isInside ? "inside" : "outside", &param), isInside);
      // A fresh block without the list. The verdicts turn round, which shows that the list
      // replaced the system's authorities and that nothing of it stayed for the next connection.
      param = Expect("a.test");
      EXPECT_EQ(Connect(isInside ? "inside" : "outside", &param), !isInside);
   }
}

TEST_F(SslConnectionTest, TheSystemMayHaveItsAuthoritiesInOneFile) {
   MakeCertificate(_folder, "private", {.subject = "/CN=Private", .authority = true});
   MakeCertificate(_folder, "inside", {.subject = "/CN=a.test", .issuer = "private"});
   MakeCertificate(_folder, "outside", {.subject = "/CN=a.test", .issuer = "public"});
   // The file doesn't exist yet, and SSL_Init has already run. The steps below change the file and
   // the folder between connections without initialising again, so each connection has to see
   // their present state.
   setenv("SSL_CERT_FILE", Path("authorities").c_str(), 1);
   const auto isTrusted = [this](const char* server) {
      SSLVerifyParam param = Expect("a.test");
      return Connect(server, &param);
   };
   EXPECT_FALSE(isTrusted("inside"));
   std::filesystem::copy_file(Path("private.crt"), Path("authorities"));
   EXPECT_TRUE(isTrusted("inside"));
   EXPECT_TRUE(isTrusted("outside")) << "by the folder";
   // Replaces the private authority in the file by the public one, so a remembered copy of the old
   // file would show up as trust in "inside".
   std::filesystem::rename(Path("public.crt"), Path("authorities"));
   EXPECT_FALSE(isTrusted("inside"));
   // With the folder gone, only the file can vouch for "outside"; once the variable is unset too,
   // nothing does.
   std::filesystem::remove_all(Path("trusted"));
   EXPECT_TRUE(isTrusted("outside"));
   unsetenv("SSL_CERT_FILE");
   EXPECT_FALSE(isTrusted("outside"));
}

TEST_F(SslConnectionTest, AcceptsWithTheFilesOfTheMoment) {
   MakeCertificate(_folder, "first", {.subject = "/CN=first", .issuer = "public"});
   MakeCertificate(_folder, "second", {.subject = "/CN=second", .issuer = "public"});
   for (const char* name : {"first", "second"}) {
      // The name expected is that of the certificate just installed, so a server still showing the
      // first one would fail the second round.
      SSLVerifyParam param = Expect(name);
      EXPECT_TRUE(Connect(name, &param)) << param.problemText;
   }
   const auto accepts = [] {
      // There is no socket behind this connection: the setup alone decides, by whether the
      // certificate and key can be used.
      SSLConnection* connection = SSL_New(-1, false);
      const bool accepted = SSL_SetupAcceptWithContext(connection, SSL_DefaultContext());
      char byte;
      // Any value other than -1 would do; it shows that the call overwrites the descriptor even
      // when it fails.
      int32_t descriptor = 7;
      if (!accepted) {
         // After a failed setup the connection must refuse to move data. Falling back to plain
         // reads would go around the handshake.
         EXPECT_EQ(SSL_RecvDataAndFd(connection, &byte, 1, &descriptor), -1);
         EXPECT_EQ(GetLastError(), kErrorSocketAccess);
         EXPECT_EQ(descriptor, -1);
      }
      SSL_Shutdown(connection);
      return accepted;
   };
   EXPECT_TRUE(accepts());
   // The certificate is still the second one, so this key doesn't belong to it.
   std::filesystem::copy_file(Path("first.key"), _ssl + "/rui.key",
                              std::filesystem::copy_options::overwrite_existing);
   EXPECT_FALSE(accepts()) << "half replaced";

   // Must not ask for the pass phrase at the terminal.
   const std::string encrypt = "openssl pkey -aes128 -passout pass:x -in " + Path("second.key") +
                               " -out " + _ssl + "/rui.key";
   ASSERT_EQ(system(encrypt.c_str()), 0);
   EXPECT_FALSE(accepts()) << "encrypted";

   std::filesystem::resize_file(_ssl + "/rui.crt", 10485761);
   EXPECT_FALSE(accepts()) << "too large";
}

TEST_F(SslConnectionTest, NothingGoesAroundAHandshake) {
   int sockets[2];
   ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, sockets), 0);
   SSLConnection* client = SSL_New(sockets[0], true);
   // No handshake is set up yet, so the bytes arrive at the other end as they are.
   EXPECT_EQ(SSL_Write(client, "plain", 5), 5);
   char text[5];
   EXPECT_EQ(recv(sockets[1], text, sizeof text, 0), 5);

   ASSERT_TRUE(SSL_SetupConnectAndVerifyWithContext(client, nullptr, SSL_DefaultContext()));
   // The client has sent its greeting and nobody answers. As the socket doesn't block, the step
   // returns 0 instead of waiting.
   EXPECT_EQ(SSL_TryCompleteConnect(client), 0);
   EXPECT_TRUE(SSL_WantRead(client));
   // From the setup on, data has to wait for the handshake; sent now, it would travel unencrypted.
   EXPECT_EQ(SSL_Write(client, "secret", 6), -1);
   EXPECT_EQ(GetLastError(), kErrorWouldBlock);
   EXPECT_EQ(SSL_Read(client, text, sizeof text), -1);
   EXPECT_EQ(GetLastError(), kErrorWouldBlock);

   close(sockets[1]);
   EXPECT_EQ(SSL_TryCompleteConnect(client), -1);
   // The failure is final. Reporting kErrorWouldBlock here would have the caller wait for a socket
   // that can no longer help.
   EXPECT_EQ(SSL_Write(client, "secret", 6), -1);
   EXPECT_EQ(GetLastError(), kErrorSocketAccess);
   EXPECT_EQ(SSL_Shutdown(client), 0);
}

TEST_F(SslConnectionTest, TurnsCertificatesIntoText) {
   ASSERT_EQ(system(("openssl x509 -in " + Path("public.crt") + " -outform der -out " +
                     Path("public.der"))
                          .c_str()),
             0);
   std::ifstream file(Path("public.der"));
   const std::string der{std::istreambuf_iterator<char>(file), {}};
   DynBuf pem;
   DynBuf_Init(&pem);
   const auto* bytes = reinterpret_cast<const uint8_t*>(der.data());
   EXPECT_TRUE(SSL_DER2PEM(bytes, der.size(), &pem));
   std::ifstream expected(Path("public.crt"));
   // Compares byte for byte with what the tool wrote, line breaks included.
   EXPECT_EQ(std::string(pem.data, pem.size),
             std::string(std::istreambuf_iterator<char>(expected), {}));
   // An encoding that lacks its last byte has to be refused. The buffer is still the caller's to
   // destroy afterwards.
   EXPECT_FALSE(SSL_DER2PEM(bytes, der.size() - 1, &pem));
   DynBuf_Destroy(&pem);
}
