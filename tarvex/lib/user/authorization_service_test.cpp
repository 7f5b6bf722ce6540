#include "tarvex/lib/user/authorization_service.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <thread>

#include "tarvex/platform/error.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex::Platform;

namespace {

// A service in a thread that answers each request with the same text, and a file if it is given
// one.
class Service {
public:
   explicit Service(const std::string& reply, const std::string& file = "") {
      _folder = mkdtemp(_folder.data());
      chmod(_folder.c_str(), 0755);
      _path = _folder + "/socket";
      authorizationService = {_path.c_str(), getuid()};
      sockaddr_un address{};
      address.sun_family = AF_UNIX;
      strcpy(address.sun_path, _path.c_str());
      _listener = socket(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0);
      EXPECT_EQ(bind(_listener, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
      chmod(_path.c_str(), 0777);
      listen(_listener, 5);
      _thread = std::thread([this, reply, file] {
         for (int client; (client = accept(_listener, nullptr, nullptr)) >= 0; close(client)) {
            char buffer[1024];
            const ssize_t got = recv(client, buffer, sizeof buffer, 0);
            if (got > 0) {  // some only look who listens
               const std::lock_guard lock(_mutex);
               _request.assign(buffer, got);
            }
            Reply(client, reply, file);
         }
      });
   }
   ~Service() {
      shutdown(_listener, SHUT_RDWR);
      _thread.join();
      close(_listener);
      std::filesystem::remove_all(_folder);
      authorizationService = {"/no/such/socket", 0};
   }

   std::string LastRequest() const {
      const std::lock_guard lock(_mutex);
      return _request;
   }

private:
   static void Reply(int client, std::string text, const std::string& file) {
      iovec place{text.data(), text.size()};
      alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
      msghdr message{};
      message.msg_iov = &place;
      message.msg_iovlen = 1;
      const int opened = file.empty() ? -1 : open(file.c_str(), O_RDONLY | O_CLOEXEC);
      if (opened >= 0) {
         message.msg_control = control;
         message.msg_controllen = sizeof control;
         cmsghdr* const part = CMSG_FIRSTHDR(&message);
         part->cmsg_level = SOL_SOCKET;
         part->cmsg_type = SCM_RIGHTS;
         part->cmsg_len = CMSG_LEN(sizeof(int));
         memcpy(CMSG_DATA(part), &opened, sizeof opened);
      }
      sendmsg(client, &message, MSG_NOSIGNAL);
      close(opened);
   }

   std::string _folder = "/tmp/authorization_service.XXXXXX";
   std::string _path;
   int _listener;
   mutable std::mutex _mutex;
   std::string _request;
   std::thread _thread;
};

class SecretFile {
public:
   SecretFile() {
      close(mkstemp(path.data()));
      std::ofstream(path) << "key";
   }
   ~SecretFile() { std::filesystem::remove(path); }
   std::string path = "/tmp/rui.key.XXXXXX";
};

std::string ReadAndClose(int64_t file) {
   char buffer[16];
   const ssize_t got = read(static_cast<int>(file), buffer, sizeof buffer);
   close(static_cast<int>(file));
   return std::string(buffer, std::max<ssize_t>(got, 0));
}

int64_t Open(const std::string& path, uint32_t shareMode = 3) {
   return W32Auth_OpenSecurable(2156, path.c_str(), 0x80000000, shareMode, 3, 1);
}

}  // namespace

TEST(AuthorizationService, AnswersWithAnOpenFileAndNothingElse) {
   const SecretFile secret;
   const struct {
      std::string reply;
      bool passesFile;
      std::string error;
   } cases[] = {
         {"TOKEN", true, ""},
         {"TOKEN 1a4", false, "Malformed TOKEN response: 1a4\n"},
         {"TOKEN 0", false, "Malformed TOKEN response: 0\n"},
         {"ERROR access denied", false, "access denied"},
         {"ERROR", true, ""},
         {"HELLO", true, "Unknown response \"HELLO\"."},
   };
   for (const auto& each : cases) {
      Service service(each.reply, each.passesFile ? secret.path : "");
      char error[200] = "";
      int64_t pipe, file;
      ASSERT_EQ(W32AuthConnect(&pipe, error, sizeof error), kAuthConnected) << error;
      const W32AuthOutcome outcome = W32AuthOpenSecurableRequest(
            error, sizeof error, pipe, 2156, "D:\\k\\rui.key", 0xC0000000, 7, 3, 1, &file);
      EXPECT_EQ(service.LastRequest(),
                "opensecurableD:\\k\\rui.key|2156 -1073741824 7 3 1 " + std::to_string(getpid()));
      EXPECT_EQ(error, each.error);
      const bool succeeds = each.reply == "TOKEN";
      EXPECT_EQ(outcome, succeeds ? kAuthConnected : kAuthProtocolError);
      EXPECT_EQ(file >= 0, succeeds);
      if (succeeds) {
         EXPECT_EQ(ReadAndClose(file), "key");
      }
      // A path that the request has no room for is not cut.
      EXPECT_EQ(W32AuthOpenSecurableRequest(error, sizeof error, pipe, 2156,
                                            std::string(480, 'k').c_str(), 0, 7, 3, 1, &file),
                kAuthProtocolError);
      EXPECT_EQ(GetLastError(), kErrorFilenameTooLong);
      close(static_cast<int>(pipe));
   }
}

TEST(AuthorizationService, IsAskedByProcessesThatMayNotOpenTheFile) {
   const SecretFile secret;
   const Service service("TOKEN", secret.path);
   RunWithoutRoot([&] {
      EXPECT_EQ(ReadAndClose(Open(secret.path)), "key");
      // Only the user who the service must be is believed.
      authorizationService.user += 1;
      EXPECT_EQ(Open(secret.path), -1);
      EXPECT_EQ(GetLastError(), 5);
      authorizationService.path = "/no/such/socket";
      EXPECT_EQ(Open(secret.path), -1);
      EXPECT_EQ(GetLastError(), 2);
   });
   EXPECT_EQ(Open(secret.path, 1), -1);
   if (getuid() == 0) {
      const std::string asked = service.LastRequest();
      EXPECT_EQ(ReadAndClose(Open(secret.path)), "key");
      EXPECT_EQ(Open("/tmp/no-such-key"), -1);
      EXPECT_EQ(GetLastError(), 2);
      EXPECT_EQ(service.LastRequest(), asked);
   }
}

TEST(AuthorizationService, ReadsAndWritesEndInTime) {
   int ends[2];
   ASSERT_EQ(pipe(ends), 0);
   char buffer[8];
   uint32_t moved = 9;
   EXPECT_FALSE(W32Util_ReadFileTimeout(ends[0], buffer, sizeof buffer, &moved, 20));
   EXPECT_EQ(GetLastError(), 258);
   EXPECT_EQ(moved, 0u);
   EXPECT_TRUE(W32Util_WriteFileTimeout(ends[1], "abc", 3, &moved, 20));
   EXPECT_TRUE(W32Util_ReadFileTimeout(ends[0], buffer, sizeof buffer, &moved, 20));
   EXPECT_EQ(std::string(buffer, moved), "abc");
   // More than a pipe holds, which nobody reads.
   const std::string much(1 << 20, 'x');
   EXPECT_FALSE(W32Util_WriteFileTimeout(ends[1], much.data(), much.size(), &moved, 20));
   EXPECT_EQ(GetLastError(), 258);
   EXPECT_GT(moved, 0u);
   close(ends[0]);
   close(ends[1]);
}
