/*
 * Tests the directory client against a real slapd and against a server that stops talking. The
 * first test goes through certificates and passwords and checks which error each combination
 * gives. The second lets MuteServer fall silent at different stages of a conversation and expects
 * the client to give up with kErrorServerDown instead of waiting on. MuteServer serves one
 * connection on a thread of its own, which its destructor wakes and joins.
 */
#include "tarvex/platform/ldap.h"

#include <thread>

#include "tarvex/platform/error.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/slapd.h"

using namespace Tarvex::Platform;

namespace {

// Accepts connections, answers the first message with the text, and is silent from then on.
class MuteServer {
public:
   explicit MuteServer(const std::string& answer) : _thread([this, answer] { Run(answer); }) {}
   ~MuteServer() {
      // Wakes the thread if it still waits in accept. The listener is closed only after the join,
      // because the thread uses it until then.
      shutdown(_listener, SHUT_RDWR);
      _thread.join();
      close(_listener);
   }
   std::string Port() const { return std::to_string(_port); }

private:
   void Run(const std::string& answer) {
      const int client = accept(_listener, nullptr, nullptr);
      char buffer[4096];
      recv(client, buffer, sizeof buffer, 0);
      send(client, answer.data(), answer.size(), MSG_NOSIGNAL);
      // Reads on without answering until the client hangs up, which ends the thread.
      while (recv(client, buffer, sizeof buffer, 0) > 0) {
      }
      close(client);
   }

   const int _port = FindFreePort();
   const int _listener = Listen(_port);
   // Declared after the port and the listener, since members are initialized in this order and the
   // thread uses the listener at once.
   std::thread _thread;

   static int Listen(int port) {
      const int listener = socket(AF_INET, SOCK_STREAM, 0);
      sockaddr_in address{};
      address.sin_family = AF_INET;
      address.sin_port = htons(port);
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
      listen(listener, 1);
      return listener;
   }
};

using Ldap = FolderTest;

}  // namespace

TEST_F(Ldap, GetsThePasswordOnlyBehindACertificateOfOurs) {
   // Makes the library's default accept every certificate, so that the foreign one below is
   // refused only if the connection sets its own demand.
   const int never = LDAP_OPT_X_TLS_NEVER;
   ldap_set_option(nullptr, LDAP_OPT_X_TLS_REQUIRE_CERT, &never);
   const struct {
      const char* issuer;
      const char* authority;
      const char* password;
      int32_t error;
   } cases[] = {
         {"ours", "ours", Slapd::kPassword, 0},
         {"ours", "ours", "wrong", kErrorLogonFailure},
         {"foreign", "ours", Slapd::kPassword, kErrorServerDown},
         {"ours", "missing", Slapd::kPassword, kErrorLocalError},
   };
   int number = 0;
   for (const auto& each : cases) {
      const std::string folder = Path(std::to_string(++number));
      std::filesystem::create_directory(folder);
      const Slapd server(folder, "", each.issuer);
      server.Trust(each.authority);
      std::string failure;
      // A success leaves the last error alone, so it must be zero beforehand for the first case.
      SetLastError(0);
      const auto connection =
            LdapConnection::Open({server.Uri(), Slapd::kUser, each.password}, failure);
      EXPECT_EQ(connection != nullptr, each.error == 0);
      EXPECT_EQ(GetLastError(), each.error) << failure;
   }
}

TEST(LdapServer, IsLeftWhenItFallsSilent) {
   // The length is given because the text contains zero bytes, at which a plain literal would end.
   const std::string startTls("\x30\x0c\x02\x01\x01\x78\x07\x0a\x01\x00\x04\x00\x04\x00", 14);
   const struct {
      const char* scheme;
      const char* user;
      std::string answer;
   } cases[] = {
         {"ldap", "", ""},                                          // about the search
         {"ldap", "", "\x30"},                                      // within its answer
         {"ldap", "", std::string("\x30\x84\x7f\xff\xff\xff", 6)},  // which has 2 GB
         {"ldap", "cn=reader", ""},                                 // about TLS
         {"ldap", "cn=reader", startTls},                           // when that begins
         {"ldap", "cn=reader", startTls + "\x16\x03\x03"},
         {"ldaps", "", ""},
   };
   for (const auto& each : cases) {
      MuteServer server(each.answer);
      std::string failure;
      const auto connection =
            LdapConnection::Open({each.scheme + ("://127.0.0.1:" + server.Port()), each.user,
                                  "s3cret", std::chrono::milliseconds(100)},
                                 failure);
      // Without a user, the ldap cases get through Open and fail in Search. Those with a user fail
      // in LogOn, and ldaps fails while connecting, as TLS begins there.
      EXPECT_FALSE(connection &&
                   connection->Search(
                         {"dc=corp", "(cn=*)", {"cn"}}, [](const auto&) { return true; }, failure));
      EXPECT_EQ(GetLastError(), kErrorServerDown) << failure;
   }
}
