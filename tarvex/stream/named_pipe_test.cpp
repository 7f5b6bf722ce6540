/*
 * Tests pipe clients and servers against each other in one process, and against raw sockets where
 * a stream would hide the system's error. The fixture makes a server for each test, which listens
 * only from its first accept on. Its helpers turn callbacks into futures that hold an empty string
 * on success and the error's text otherwise. The parts that act as a second user run only as root.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include "tarvex/core/system_factory.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/platform/local_socket.h"
#include "tarvex/platform/named_pipe.h"
#include "tarvex/stream/security_descriptor.h"
#include "tarvex/system/impersonator.h"
#include "tarvex/testing/connection_chaos.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/stream_outcome.h"
#include "tarvex/testing/wait_until.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class NamedPipeTest : public FolderTest {
protected:
   NamedPipeTest() {
      JoinPool();
      _name = "tarvex-test-" + std::to_string(getpid());
      CreateServer(_name, 0);
   }
   // A server that listens holds a reference to itself, so without this it would outlive the test.
   ~NamedPipeTest() override { _server->Close(); }

   // In place of the one before, which would live on.
   void CreateServer(const std::string& name, int32_t accessFlags) {
      if (_server) {
         _server->Close();
      }
      _name = name;
      GetSystemFactorySafe()->CreateNamedPipeServer(name, accessFlags, _server);
   }

   // The stream is stored before the promise is set, so _accepted may be read once the future is
   // ready. When the server cannot listen, the call itself throws and no future is returned.
   std::future<std::string> AsyncAccept() {
      const auto ended = std::make_shared<std::promise<std::string>>();
      _server->AsyncAccept([this, ended](ServerSocket*, Exception* error, Stream* stream) {
         _accepted = stream;
         ended->set_value(What(error));
      });
      return ended->get_future();
   }

   std::future<std::string> AsyncConnect() {
      const auto ended = std::make_shared<std::promise<std::string>>();
      _client->AsyncConnect(
            [ended](NamedPipeClientStream*, Exception* error) { ended->set_value(What(error)); });
      return ended->get_future();
   }

   // The accept comes first because it makes the server listen; a connect before it would find no
   // pipe.
   void Connect() {
      auto accept = AsyncAccept();
      GetSystemFactorySafe()->CreateNamedPipeClientStream(_name, false, _client);
      _client->Connect();
      EXPECT_EQ(accept.get(), "");
   }

   // The number of the system error; 0 when nothing is thrown.
   template <typename Function>
   static int32_t ErrorOf(const Function& function) {
      try {
         function();
         return 0;
      } catch (const SystemException& error) {
         return error.ErrorId();
      }
   }

   std::string _name;
   Ref<NamedPipeServer> _server;
   Ref<NamedPipeClientStream> _client;
   Ref<Stream> _accepted;
   char _buffer[100];
};

}  // namespace

TEST_F(NamedPipeTest, MovesBytesBothWaysToTheEnd) {
   // Besides a plain name these are one with the Windows prefix, one of 300 characters, which is
   // more than a local socket address holds, one that starts with a step to the parent folder, and
   // a full path.
   for (const std::string& name :
        {_name, "\\\\.\\PIPE\\" + _name, std::string(300, 'x'), "../" + _name, Path("pipe")}) {
      CreateServer(name, 0);
      Connect();
      _client->Write("question", 8);
      EXPECT_EQ(Read(_accepted.Get(), _buffer, sizeof _buffer).get().bytes, 8) << name;
      _accepted->Write("answer", 6);
      _accepted->Close();
      // The 6 bytes written before the close still arrive, and only the next read meets the end.
      EXPECT_EQ(_client->Read(_buffer, sizeof _buffer), 6);
      EXPECT_EQ(_client->Read(_buffer, sizeof _buffer), 0);
      EXPECT_EQ(ErrorOf([&] { _client->Write("x", 1); }), Platform::kErrorPipeClosing);
      // Only a connect that failed may be repeated; this one had succeeded.
      EXPECT_THROW(_client->Connect(), InvalidStateException);
   }
   _server->Close();
   // The last name of the loop was this path, so closing the server has to remove its file.
   EXPECT_FALSE(std::filesystem::exists(Path("pipe")));
}

TEST_F(NamedPipeTest, EndsQuietlyWhenNotEverythingWasRead) {
   Connect();
   _client->Write("unread", 6);
   // The read is already waiting when the server closes with 6 bytes unread. A local socket
   // reports that to the other side as a reset connection, not as a plain end.
   auto pending = Read(_client.Get(), _buffer, sizeof _buffer);
   _accepted->Close();
   const Outcome end = pending.get();
   EXPECT_EQ(end.error, "");
   EXPECT_EQ(end.bytes, 0);
   _client->Close();
   // The stream's own Close is not an end of the data, so a read after it throws and does not
   // return 0.
   EXPECT_THROW(_client->Read(_buffer, 1), TimeoutException);
}

TEST_F(NamedPipeTest, TellsTheServerWhoItsClientIs) {
   Connect();
   Ref<BindingInfo> local;
   Ref<BindingInfo> peer;
   EXPECT_FALSE(_accepted->GetNativeObject(typeid(TCPBindingInfo), local, peer));
   ASSERT_TRUE(_accepted->GetNativeObject(typeid(NamedPipeBindingInfo), local, peer));
   auto* info = dynamic_cast<NamedPipeBindingInfo*>(peer.Get());
   EXPECT_EQ(info->ToString(), "<pipe '" + _name + "'>");
   std::string user;
   // A user id need not have a name, as in a container without an entry for it, and then there is
   // nothing to compare.
   if (Platform::GetUserName(getuid(), user)) {
      EXPECT_EQ(info->GetClientUserName(), user);
   }

   ASSERT_TRUE(_client->GetNativeObject(typeid(NamedPipeBindingInfo), local, peer));
   info = dynamic_cast<NamedPipeBindingInfo*>(peer.Get());
   EXPECT_THROW(info->GetClientUserName(), SystemException);

   // Only root can take on another identity.
   if (getuid() != 0) {
      return;
   }
   // As whom a thread acts when it connects.
   CreateServer(Path("pipe"), 8);
   // The server runs with flags 8 because nobody is served only as an anonymous user, as the cases
   // of AccessFlagsSayWhoMayConnect show.
   auto accept = AsyncAccept();
   GetSystemFactorySafe()->CreateNamedPipeClientStream(_name, true, _client);
   const Platform::Identity nobody{kNobody, kNobody, {7, kNobody}};
   std::future<std::string> connect;
   {
      const Platform::ImpersonationScope asNobody(&nobody);
      ASSERT_TRUE(asNobody.IsActive());
      // Started inside the scope and awaited outside it: the client's socket takes the identity
      // when it is made, so the connect may end later.
      connect = AsyncConnect();
   }
   EXPECT_EQ(connect.get(), "");
   EXPECT_EQ(accept.get(), "");
   ASSERT_TRUE(_accepted->GetNativeObject(typeid(NamedPipeBindingInfo), local, peer));
   Ref<AuthTokenHelper> token;
   dynamic_cast<NamedPipeBindingInfo&>(*peer).GetClientToken(token);
   const auto& identity = *static_cast<Platform::Identity*>(token->GetToken());
   EXPECT_EQ(identity.user, kNobody);
   EXPECT_EQ(identity.groups, nobody.groups);
   EXPECT_TRUE(identity.isFromPeer);
}

TEST_F(NamedPipeTest, HasOneServerAtATime) {
   GetSystemFactorySafe()->CreateNamedPipeClientStream(_name, false, _client);
   // The server exists but has not accepted yet, so there is no pipe to find.
   EXPECT_EQ(ErrorOf([&] { _client->Connect(); }), Platform::kErrorFileNotFound);
   auto accept = AsyncAccept();
   EXPECT_EQ(AsyncConnect().get(), "");  // a connect that failed may be tried again
   EXPECT_EQ(accept.get(), "");

   Ref<NamedPipeServer> second;
   GetSystemFactorySafe()->CreateNamedPipeServer(_name, 0, second);
   // The helpers use _server, which is the new server from here on, while `second` holds the one
   // that listens.
   _server.Swap(second);
   EXPECT_EQ(ErrorOf([&] { AsyncAccept(); }), Platform::kErrorPipeBusy);
   second->Close();
   // The name is free now, and the server that failed to listen succeeds on its next accept.
   accept = AsyncAccept();
   // One accept may be pending at a time. The second fails through its callback and leaves the
   // first waiting, until Close cancels it.
   EXPECT_EQ(AsyncAccept().get(), "Operation is already in progress");
   _server->Close();
   EXPECT_EQ(accept.get(), "Operation was canceled");
   EXPECT_EQ(AsyncAccept().get(), "Invalid state");

   // What a server that crashed has left is replaced, and nothing else.
   sockaddr_un address{AF_UNIX, {}};
   // The copy writes no terminating zero; it comes from the zeroed address, as long as the path is
   // shorter than the array.
   Path("dead").copy(address.sun_path, sizeof address.sun_path);
   const int dead = socket(AF_UNIX, SOCK_STREAM, 0);
   ASSERT_EQ(bind(dead, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
   CreateServer(Path("dead"), 0);
   EXPECT_EQ(ErrorOf([&] { AsyncAccept(); }), Platform::kErrorPipeBusy);  // may yet listen
   // Closing a bound socket leaves its file behind, as a crash does. Nobody holds it any more, so
   // the same server can now take the name.
   close(dead);
   Connect();
   Put("file");
   CreateServer(Path("file"), 0);
   EXPECT_EQ(ErrorOf([&] { AsyncAccept(); }), Platform::kErrorFileExists);
   EXPECT_EQ(Content("file"), "text");
}

TEST_F(NamedPipeTest, ClientsWaitForABusyServerUntilTheyAreClosed) {
   Connect();
   // Nobody accepts any more, so these fill the server's queue.
   std::vector<Platform::FileDescriptor> callers;
   while (Platform::FileDescriptor caller = Platform::ConnectToPipe(_name)) {
      callers.push_back(std::move(caller));
   }
   EXPECT_EQ(Platform::GetLastError(), Platform::kErrorPipeBusy);
   // The server asks for a queue of 99, and Linux refuses a caller only when the queue is longer
   // than that: with 99 waiting one more gets in, which makes 100.
   EXPECT_EQ(callers.size(), 100u);

   GetSystemFactorySafe()->CreateNamedPipeClientStream(_name, false, _client);
   auto connect = AsyncConnect();
   // 50 ms cover at least one retry after 20 ms, and the connect has to be still waiting then.
   EXPECT_EQ(connect.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
   _client->Close();
   EXPECT_EQ(connect.get(), "Operation was canceled");

   GetSystemFactorySafe()->CreateNamedPipeClientStream(_name, false, _client);
   connect = AsyncConnect();
   // This accept gets one of the earlier callers, not the new client. It frees a place in the
   // queue, which a later retry of the client takes.
   EXPECT_EQ(AsyncAccept().get(), "");
   EXPECT_EQ(connect.get(), "");
}

TEST_F(NamedPipeTest, AccessFlagsSayWhoMayConnect) {
   using Platform::Identity;
   SecurityDescriptorBuilder builder;
   // An empty list allows nobody, not even root.
   EXPECT_FALSE(builder.Build().Allows(Identity{0, 0, {}}));
   builder.AddAllowedSid(kSidAuthenticatedUsers);
   // Added last but checked first: user 0 fits both entries and is denied, while 12345 fits only
   // the one that allows.
   builder.AddDeniedSid(kSidAdministrators);
   EXPECT_TRUE(builder.Build().Allows(Identity{12345, 0, {}}));
   EXPECT_FALSE(builder.Build().Allows(Identity{0, 0, {}}));
   EXPECT_FALSE(builder.Build().Allows(Identity{kNobody, 0, {}}));

   if (getuid() != 0) {
      GTEST_SKIP() << "needs a second user";
   }
   // With 0 and 1 the connect itself fails, as the pipe is not open to other users. With 2 and 4
   // it succeeds, but the descriptor has no entry that fits nobody, so the server sends nothing.
   // Only with 8 does the byte arrive.
   const struct {
      int32_t flags;
      int32_t error;  // of nobody's connect
      bool isServed;
   } cases[] = {
         {0, Platform::kErrorAccessDenied, false},
         {1, Platform::kErrorAccessDenied, false},
         {2, 0, false},
         {4, 0, false},
         {8, 0, true},
         {1 | 8, 0, true},
   };
   for (const auto& [flags, error, isServed] : cases) {
      CreateServer("tarvex-access-" + std::to_string(getpid()), flags);
      // An accept still pending when the next case closes this server ends with an error and no
      // stream, hence the check.
      _server->AsyncAccept([](ServerSocket*, Exception* failure, Stream* stream) {
         if (!failure) {
            stream->Write("x", 1);
         }
      });
      const Identity nobody{kNobody, kNobody, {}};
      // The scope ends with each case, so that the next server is created as root again.
      const Platform::ImpersonationScope asNobody(&nobody);
      ASSERT_TRUE(asNobody.IsActive());
      const Platform::FileDescriptor pipe = Platform::ConnectToPipe(_name);
      EXPECT_EQ(pipe ? 0 : Platform::GetLastError(), error) << flags;
      char byte;
      size_t length = 0;
      EXPECT_EQ(pipe && Platform::ReadWithin(pipe.Get(), &byte, 1, std::chrono::minutes(1), length),
                isServed)
            << flags;
   }
}

TEST_F(NamedPipeTest, EveryCompletionRunsOnceWhenAConnectionEndsAtAnyMoment) {
   // The run gets the server and the two steps that are particular to pipes: making a client and
   // starting its connect.
   RunConnectionChaos<NamedPipeClientStream>(
         _server.Get(),
         [this](Ref<NamedPipeClientStream>& out) {
            GetSystemFactorySafe()->CreateNamedPipeClientStream(_name, false, out);
         },
         [](NamedPipeClientStream* client, const auto& callback) {
            client->AsyncConnect(callback);
         });
}
