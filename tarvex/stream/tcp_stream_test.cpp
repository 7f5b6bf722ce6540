/*
 * Runs TCP clients and servers against each other over the loopback address: moving data, closing
 * and timing out, connecting, looking names up, accepting and keep-alive. The fixture gets its
 * sockets from the system factory; Listen or Connect sets the scene, and the asynchronous helpers
 * turn a callback into a future of the error's text, which is empty on success. Time limits are
 * driven by calling the ticker rather than by waiting. The getaddrinfo defined here takes the
 * place of the system's, so that tests can decide how a name server behaves.
 */
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <linux/sockios.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <future>
#include <latch>
#include <random>
#include <thread>

#include "tarvex/core/system_factory.h"
#include "tarvex/platform/impersonation.h"
#include "tarvex/pool/work_binder.h"
#include "tarvex/stream/accept_loop.h"
#include "tarvex/stream/generic_client_socket.h"
#include "tarvex/stream/generic_server_socket.h"
#include "tarvex/stream/keep_alive.h"
#include "tarvex/stream/stream_control.h"
#include "tarvex/stream/timeout_ticker.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/connection_chaos.h"
#include "tarvex/testing/descriptors.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/stream_outcome.h"
#include "tarvex/testing/wait_until.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

class TcpStreamTest : public testing::Test {
protected:
   TcpStreamTest() {
      // Bind takes its queue from the thread's current pool, so the test's thread has to belong to
      // one.
      JoinPool();
      GetSystemFactorySafe()->CreateTCPServerSocket(_server);
      GetSystemFactorySafe()->CreateTCPClientSocket(_client);
   }
   ~TcpStreamTest() override { _server->Close(); }

   void Listen(const std::string& address = "127.0.0.1") {
      _port = FindFreePort();
      _server->Bind(address, _port);
   }

   // One thread can do all of this: the system completes the handshake for a listening socket, so
   // the client's call returns before the server accepts.
   void Connect() {
      Listen();
      _client->Connect("127.0.0.1", _port);
      _server->Accept(_accepted);
   }

   // The callback shares the promise, so it may run after this has returned. A second run would
   // throw from set_value.
   std::future<std::string> AsyncConnect(const std::string& host, int32_t port,
                                         const TCPClientSocket::SocketHook& hook = nullptr) {
      const auto ended = std::make_shared<std::promise<std::string>>();
      _client->AsyncConnect(
            host, port,
            [ended](TCPClientSocket*, Exception* error) { ended->set_value(What(error)); }, hook);
      return ended->get_future();
   }

   // The stream is stored before the promise is set, so it can be read once the future is ready.
   // `out` has to live until then.
   std::future<std::string> AsyncAccept(Ref<Stream>* out = nullptr) {
      const auto ended = std::make_shared<std::promise<std::string>>();
      _server->AsyncAccept([ended, out](ServerSocket*, Exception* error, Stream* stream) {
         if (out) {
            *out = stream;
         }
         ended->set_value(What(error));
      });
      return ended->get_future();
   }

   Ref<TCPServerSocket> _server;
   Ref<TCPClientSocket> _client;
   Ref<Stream> _accepted;
   int32_t _port = 0;
   char _buffer[1024];
};

constexpr char kCanceled[] = "Operation was canceled";

// Gives the first line that holds the text. An empty result means that nothing of the kind was
// logged.
std::string FindLine(const CapturedLog& log, const std::string& text) {
   for (const std::string& line : log.Lines()) {
      if (line.find(text) != line.npos) {
         return line;
      }
   }
   return "";
}

// Shared by the test and the threads that look names up, hence atomic. The first counts the
// lookups that hang; the second lets them go.
std::atomic<int> stalledLookUps{0};
std::atomic<bool> isNameServerBack{false};

}  // namespace

// In place of the system's: the servers for some names are silent for a while.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                           addrinfo** found) {
   const std::string_view host(name ? name : "");
   if (host.ends_with(".stalled.test")) {
      ++stalledLookUps;
      // A lookup has to run as the process's own user, even if the thread that asked for it was
      // impersonating another.
      EXPECT_EQ(Platform::GetThreadIdentity().user, getuid());
      // Holds the looking thread as a silent name server would, until the test sets the flag and
      // wakes the waiters.
      isNameServerBack.wait(false);
      return EAI_AGAIN;
   }
   // RTLD_NEXT passes over this definition; a plain call by name would come back here.
   static const auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, __func__));
   // This name turns into an address, so it is found without any name server.
   return system(host == "answered.test" ? "127.0.0.1" : name, service, hints, found);
}

TEST_F(TcpStreamTest, MovesBytesBothWaysToTheEnd) {
   Connect();
   // More than the sockets hold: the write has to go on when there is room.
   const std::string sent(8'000'000, 'x');
   // Has to run beside the reads below. A blocking write would wait for a reader that never gets
   // its turn.
   auto written = Write(_client.Get(), sent.data(), sent.size());
   std::string received;
   while (received.size() < sent.size()) {
      // A read gives at most 1024 bytes, so the 8,000,000 take at least 7813 rounds.
      const int32_t length = _accepted->Read(_buffer, sizeof _buffer);
      ASSERT_GT(length, 0);
      received.append(_buffer, length);
   }
   EXPECT_EQ(written.get().error, "");
   EXPECT_EQ(received, sent);

   // A read of nothing waits for data and takes none.
   auto readable = Read(_client.Get(), nullptr, 0);
   // The pending read of nothing does not make the stream look readable.
   EXPECT_FALSE(HasInput(_client.Get()));
   _accepted->Write("answer", 6);
   EXPECT_EQ(readable.get().bytes, 0);
   EXPECT_TRUE(HasInput(_client.Get()));
   EXPECT_EQ(Read(_client.Get(), _buffer, sizeof _buffer).get().bytes, 6);
   EXPECT_FALSE(HasInput(_client.Get()));

   // Ending the sending side is the end to the peer, which can still answer.
   EXPECT_TRUE(EndSending(_client.Get()));
   const Outcome end = Read(_accepted.Get(), _buffer, sizeof _buffer).get();
   EXPECT_EQ(end.error, "");
   EXPECT_EQ(end.bytes, 0);
   _accepted->Write("late", 4);
   EXPECT_EQ(_client->Read(_buffer, sizeof _buffer), 4);
   _accepted->Close();
   EXPECT_EQ(_client->Read(_buffer, sizeof _buffer), 0);
}

TEST_F(TcpStreamTest, RefusesWhatCannotStartThroughTheCallback) {
   // Without a connection even the start is impossible, so the call itself throws.
   EXPECT_THROW(_client->Read(_buffer, 1), InvalidStateException);
   Connect();
   EXPECT_EQ(Read(_client.Get(), _buffer, -1).get().error, "Read buffer size must be non-negative");
   EXPECT_EQ(Write(_client.Get(), _buffer, -1).get().error, "Write buffer length must be positive");
   EXPECT_THROW(_client->Write(_buffer, 0), InvalidArgumentException);
   // Nothing to write is a success here, though the blocking call above refuses it.
   EXPECT_EQ(Write(_client.Get(), _buffer, 0).get().error, "");

   auto pending = Read(_client.Get(), _buffer, sizeof _buffer);
   // One read at a time: the second is refused and the first goes on. A write is not affected, as
   // the next line shows.
   EXPECT_EQ(Read(_client.Get(), _buffer, 1).get().error, "Operation is already in progress");
   EXPECT_EQ(Write(_client.Get(), "x", 1).get().error, "");
   _accepted->Write("y", 1);
   EXPECT_EQ(pending.get().bytes, 1);

   pending = Read(_client.Get(), _buffer, sizeof _buffer);
   _client->Close();
   EXPECT_EQ(pending.get().error, kCanceled);
   // The read that was pending at the close is told of a cancel; calls made later get the error of
   // a timeout.
   EXPECT_TRUE(Read(_client.Get(), _buffer, 1)
                     .get()
                     .error.starts_with("Operation timed out: Stream: <io_obj"));
   EXPECT_THROW(_client->Write("x", 1), TimeoutException);
}

TEST_F(TcpStreamTest, CloseEndsBlockedCalls) {
   Connect();
   std::thread closer([this] {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      _client->Close();
   });
   EXPECT_THROW(_client->Read(_buffer, sizeof _buffer), CanceledException);
   closer.join();
   const std::string much(20'000'000, 'x');
   closer = std::thread([this] {
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      _accepted->Close();
   });
   // The client is closed by now, so the write may fail because the peer has gone or because its
   // own side closes. Any Exception will do.
   EXPECT_THROW(_accepted->Write(much.data(), much.size()), Exception);
   closer.join();
}

// Also one that is about to wait, and its descriptor does not stay behind.
TEST_F(TcpStreamTest, CloseEndsAReadAtAnyMoment) {
   Listen();
   // Counted after Listen, so that the server's own descriptors are not taken for leaks.
   const size_t descriptors = CountDescriptors();
   for (int i = 0; i < 500; ++i) {
      Ref<TCPClientSocket> client;
      GetSystemFactorySafe()->CreateTCPClientSocket(client);
      client->Connect("127.0.0.1", _port);
      std::thread closer([&] {
         // Shifts the close by 0 to 59 microseconds, so that it meets the read at different
         // moments.
         std::this_thread::sleep_for(std::chrono::microseconds(i % 60));
         client->Close();
      });
      // The read may be cancelled or find the stream closed already, which are different
      // exceptions.
      EXPECT_THROW(client->Read(_buffer, sizeof _buffer), Exception);
      closer.join();
   }
   EXPECT_LE(CountDescriptors(), descriptors);
}

TEST_F(TcpStreamTest, TimeoutClosesTheStreamAndIsReportedOnce) {
   const CapturedLog log;
   Connect();
   // Three ticks stand for 15 seconds in the log line below, so one is 5 seconds, and a limit of
   // 12 is rounded up to the third.
   _client->SetReadTimeout(12'000'000, Service::Logger::kInfo, "Peer");  // three ticks
   _client->SetWriteTimeout(1, Service::Logger::kTrivia, "Other direction");
   auto read = Read(_client.Get(), _buffer, sizeof _buffer);
   // It ends before the first tick, so a limit of one microsecond does it no harm.
   auto written = Write(_client.Get(), "x", 1);  // done in time
   EXPECT_EQ(written.get().error, "");
   GetTimeoutTicker().Tick();
   GetTimeoutTicker().Tick();
   EXPECT_EQ(read.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
   // An operation that ends in time gives the next one all of it.
   _accepted->Write("y", 1);
   EXPECT_EQ(read.get().bytes, 1);
   read = Read(_client.Get(), _buffer, sizeof _buffer);
   // After these, four ticks have passed since the first read began, more than the limit. Only two
   // of them belong to this read, so it must still wait.
   GetTimeoutTicker().Tick();
   GetTimeoutTicker().Tick();
   EXPECT_EQ(read.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
   GetTimeoutTicker().Tick();
   EXPECT_TRUE(read.get().error.starts_with("Operation timed out: Stream: "));
   int lines = 0;
   for (const std::string& line : log.Lines()) {
      lines += line.starts_with(
            "info Default: Peer : Read timeout after approximately 15000ms. Closing stream "
            "<io_obj");
   }
   EXPECT_EQ(lines, 1);

   // A blocked call ends in the same way.
   _accepted->SetReadTimeout(0, Service::Logger::kTrivia, nullptr);
   // A limit of 0 does not fail a read that need not wait: first comes the x from above, then the
   // end that the timeout brought by closing the client.
   EXPECT_EQ(_accepted->Read(_buffer, 1), 1);
   EXPECT_EQ(_accepted->Read(_buffer, 1), 0);
   Ref<TCPClientSocket> second;
   GetSystemFactorySafe()->CreateTCPClientSocket(second);
   second->Connect("127.0.0.1", _port);
   // 0 is a real limit and not the lack of one, as the read below shows.
   second->SetReadTimeout(0, Service::Logger::kTrivia, nullptr);
   std::atomic<bool> ended{false};
   std::thread ticker([&] {
      // Goes on until the read has ended, since a tick that comes before the read has begun does
      // not count for it.
      while (!ended) {
         GetTimeoutTicker().Tick();
         std::this_thread::sleep_for(std::chrono::milliseconds(1));
      }
   });
   EXPECT_THROW(second->Read(_buffer, 1), TimeoutException);
   ended = true;
   ticker.join();
}

// A write that waits until a peer on a slow line has taken megabytes would look stuck.
TEST_F(TcpStreamTest, LetsLittleWaitInTheSocketWhereWritesAreTimed) {
   Listen();
   // Set before the connect here and after the accept on the other side, so that both orders are
   // covered.
   _client->SetWriteTimeout(60'000'000, Service::Logger::kTrivia, nullptr);
   _client->Connect("127.0.0.1", _port);
   _server->Accept(_accepted);
   _accepted->SetWriteTimeout(60'000'000, Service::Logger::kTrivia, nullptr);
   const std::string piece(65'536, 'x');
   std::string taken(piece.size(), ' ');
   const auto getUnsent = [&](Stream* from, Stream* to) {
      int most = 0;
      // The system makes its buffers larger while much is moved.
      for (int64_t moved = 0; moved < 100'000'000;) {
         // Fills the socket until it takes no more, so that the count below is made at its
         // fullest.
         while (TryWrite(from, piece.data(), piece.size()) > 0) {
         }
         int unsent = 0;
         // SIOCOUTQNSD counts the bytes in the send queue that have not been sent at all yet.
         dynamic_cast<GenericStream&>(*from).GetIoObject()->UseNativeHandle(
               [&](int32_t socket) { ioctl(socket, SIOCOUTQNSD, &unsent); });
         most = std::max(most, unsent);
         // A read takes up to 65,536 bytes, so at least 1526 rounds are needed to reach the
         // 100,000,000.
         moved += to->Read(taken.data(), taken.size());
      }
      return most;
   };
   // Ten pieces, or 655,360 bytes, stay below the bound; eleven, or 720,896, do not.
   EXPECT_LT(getUnsent(_client.Get(), _accepted.Get()), 700'000);
   EXPECT_LT(getUnsent(_accepted.Get(), _client.Get()), 700'000);
}

TEST_F(TcpStreamTest, ACallbackThatThrowsLeavesTheStreamUsable) {
   Connect();
   std::promise<void> called;
   _accepted->Write("ab", 2);
   _client->AsyncRead(_buffer, 1, [&](Stream*, Exception*, int32_t) {
      called.set_value();
      // An int is no std::exception, so it gets past handlers for those.
      throw 42;
   });
   called.get_future().wait();
   // The b is still there, and the new read is not refused, so the failed callback has left no
   // read marked as under way.
   EXPECT_EQ(Read(_client.Get(), _buffer, 1).get().bytes, 1);
}

TEST_F(TcpStreamTest, WorksForThoseWhoWantToHearNothing) {
   Listen();
   // An accept with nobody to take the stream makes no sense, so it is refused. Connects, reads
   // and writes below do without a callback.
   EXPECT_THROW(_server->AsyncAccept(nullptr), InvalidArgumentException);
   EXPECT_THROW(_server->AsyncAccept([](ServerSocket*, Exception*) {}, nullptr),
                InvalidArgumentException);
   const CapturedLog log;
   _client->AsyncConnect("127.0.0.1", _port, nullptr);
   _client->AsyncConnect("127.0.0.1", _port, nullptr);  // refused
   _server->Accept(_accepted);
   _accepted->AsyncWrite("ab", 2, nullptr);
   // The write reports to nobody, so the test has to watch for its bytes.
   EXPECT_TRUE(WaitUntil([&] { return HasInput(_client.Get()); }));
   _client->AsyncRead(_buffer, 1, nullptr);
   _client->AsyncRead(_buffer, -1, nullptr);
   // Repeated because this read is refused for as long as the one without a callback is under way.
   EXPECT_TRUE(WaitUntil([&] { return Read(_client.Get(), _buffer, 1).get().bytes == 1; }));
   // The read that nobody heard of took the a.
   EXPECT_EQ(_buffer[0], 'b');
   EXPECT_EQ(FindLine(log, "exception"), "");
}

TEST_F(TcpStreamTest, NamesBothEndsOfAConnectionEvenAfterItHasGone) {
   Listen("");  // the address at which the client came is known only then
   _client->Connect("127.0.0.1", _port);
   _server->Accept(_accepted);
   Ref<BindingInfo> local;
   Ref<BindingInfo> peer;
   ASSERT_TRUE(_client->GetNativeObject(typeid(TCPBindingInfo), local, peer));
   // The client's port was chosen by the system, so it has to be learned here for the comparisons
   // below.
   const std::string clientEnd = local->ToString();
   EXPECT_EQ(peer->ToString(), "<TCP '127.0.0.1 : " + std::to_string(_port) + "'>");
   // Unread input makes this a reset.
   _accepted->Write("x", 1);
   EXPECT_TRUE(WaitUntil([&] { return HasInput(_client.Get()); }));
   _client->Close();
   EXPECT_TRUE(WaitUntil([&] { return HasInput(_accepted.Get()); }));
   // Once the connection is reset the system can no longer name the peer. The answer comes from
   // what accept said.
   ASSERT_TRUE(_accepted->GetNativeObject(typeid(TCPBindingInfo), local, peer));
   EXPECT_EQ(peer->ToString(), clientEnd);
   EXPECT_EQ(local->ToString(), "<TCP '127.0.0.1 : " + std::to_string(_port) + "'>");
   // The client has no descriptor left to ask, so its ends must have been kept.
   ASSERT_TRUE(_client->GetNativeObject(typeid(TCPBindingInfo), local, peer));
   EXPECT_EQ(local->ToString(), clientEnd);
   EXPECT_TRUE(_client->ToString().ends_with(" FD Closed>"));
   // Asking for the wrong kind answers false and also clears `local`, which still held the TCP
   // end.
   EXPECT_FALSE(_client->GetNativeObject(typeid(NamedPipeBindingInfo), local, peer));
   EXPECT_FALSE(local);
}

TEST_F(TcpStreamTest, ConnectsOnceAndSaysWhyItFails) {
   EXPECT_THROW(_client->SetReceiveBufferSize(-1), InvalidArgumentException);
   EXPECT_THROW(_client->Bind("localhost", 0), InvalidArgumentException);
   // A negative port is accepted and does not stand in the way of the connects below.
   _client->Bind("127.0.0.1", -5);
   Listen();
   auto first = AsyncConnect("127.0.0.1", _port);
   // Started while the first may still be under way: it has to fail without disturbing that one.
   auto second = AsyncConnect("127.0.0.1", _port);
   EXPECT_EQ(first.get(), "");
   EXPECT_NE(second.get(), "");
   EXPECT_EQ(AsyncConnect("127.0.0.1", _port).get(), "Invalid state");
   EXPECT_THROW(_client->Bind("", 0), InvalidStateException);

   const auto connect = [&](const std::string& host, int32_t port,
                            const TCPClientSocket::SocketHook& hook = nullptr) {
      // A client connects once, so each try takes a new one.
      GetSystemFactorySafe()->CreateTCPClientSocket(_client);
      return AsyncConnect(host, port, hook).get();
   };
   _server->Close();
   EXPECT_TRUE(connect("127.0.0.1", _port).starts_with("The remote side refused the connection.:"));
   const CapturedLog log;
   EXPECT_EQ(connect("no-such-host.invalid", 1).find("Operation"), std::string::npos);
   EXPECT_NE(FindLine(log, "Failed to resolve address").find("'no-such-host.invalid:1'"),
             std::string::npos);
   // Ports end at 65,535. The number has to be refused and not cut down to 4,464, its lowest 16
   // bits.
   EXPECT_EQ(connect("127.0.0.1", 70'000), "Invalid argument");
   // Nobody listens at the port any more, so a connect would be refused. The different error shows
   // that the hook's answer of -1 counted first.
   EXPECT_TRUE(connect("127.0.0.1", _port, [](int32_t) {
                  return -1;
               }).starts_with("Internal error caused (probably) by a firewall"));
}

// As over a network: the other side does not answer at once.
TEST_F(TcpStreamTest, WaitsForAnAnswerUntilItIsClosed) {
   // A bare socket, because the test has to choose the length of its queue.
   const int listener = socket(AF_INET, SOCK_STREAM, 0);
   _port = FindFreePort();
   const sockaddr_in address{AF_INET, htons(_port), {htonl(INADDR_LOOPBACK)}, {}};
   ASSERT_EQ(bind(listener, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
   // On Linux a queue of length 0 still holds one connection that waits to be accepted.
   ASSERT_EQ(listen(listener, 0), 0);
   Ref<TCPClientSocket> first, patient;
   GetSystemFactorySafe()->CreateTCPClientSocket(first);
   GetSystemFactorySafe()->CreateTCPClientSocket(patient);
   first->Connect("127.0.0.1", _port);  // now nobody else can, until it is accepted
   auto closed = AsyncConnect("127.0.0.1", _port);
   // AsyncConnect works on _client. From here on `patient` is the client whose connect is already
   // under way, and _client is the unused one.
   std::swap(_client, patient);
   auto connected = AsyncConnect("127.0.0.1", _port);
   EXPECT_EQ(closed.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
   patient->Close();
   EXPECT_EQ(closed.get(), kCanceled);
   // Makes room in the queue. The waiting client gets in when the system repeats its request,
   // without a new call from here.
   close(accept(listener, nullptr, nullptr));
   EXPECT_EQ(connected.get(), "");
   // The wait for the connect was one for writing, and must not be taken for input.
   EXPECT_FALSE(HasInput(_client.Get()));
   const int accepted = accept(listener, nullptr, nullptr);
   EXPECT_EQ(write(accepted, "x", 1), 1);
   EXPECT_EQ(_client->Read(_buffer, sizeof _buffer), 1);
   close(accepted);
   close(listener);
}

TEST_F(TcpStreamTest, TriesTheAddressesInTurnUntilItIsClosed) {
   // Knows the ports of this host at which the name can be reached.
   struct Resolver : ObjectImpl, SocketAddressResolver {
      explicit Resolver(std::vector<int> ports) : ports(std::move(ports)) {}
      void Resolve() override {}
      void AsyncResolve(StreamIoObject::WaitCompletion completion) override {
         // The completion goes to a queue of the pool, so the socket is not called back from
         // within its own call to AsyncResolve.
         callback =
               BindToQueue<const error_code&>(GetThreadPool()->GetIoQueue(), std::move(completion));
         // With ports the answer is there at once. Without any, the resolving stays open until the
         // socket cancels it.
         if (!ports.empty()) {
            Cancel();
         }
      }
      bool NextSocket(BindingInfo*, Ref<StreamSocketObject>& out) override {
         if (next == ports.size()) {
            return false;
         }
         out = new TCPSocketObjectAsio(
               GetIoService(), {},
               {boost::asio::ip::address_v4::loopback(), static_cast<uint16_t>(ports[next++])});
         return true;
      }
      bool NextAcceptor(Ref<SocketAcceptorObject>&, SocketFactory&, int32_t&) override {
         return false;
      }
      // Ends the resolving without an error, so the socket has to know for itself whether it was
      // closed.
      void Cancel() override { callback({}); }

      const std::vector<int> ports;
      size_t next = 0;
      StreamIoObject::WaitCompletion callback;
   };
   Listen();
   const int closed = FindFreePort();
   const auto connect = [](const std::vector<int>& ports, bool close) {
      const Ref<GenericClientSocket> socket(new GenericClientSocket);
      const Ref<SocketAddressResolver> resolver(new Resolver(ports));
      const auto ended = std::make_shared<std::promise<std::string>>();
      socket->AsyncConnect(
            resolver.Get(),
            [ended](GenericClientSocket*, Exception* error) { ended->set_value(What(error)); },
            nullptr);
      if (close) {
         socket->Close();
      }
      return ended->get_future().get();
   };
   // The first two ports refuse, so success needs a third socket.
   EXPECT_EQ(connect({closed, closed, _port}, false), "");
   // When no port is left the caller gets the refusal itself, not a complaint about a lack of
   // addresses.
   EXPECT_TRUE(connect({closed, closed}, false).starts_with("The remote side refused"));
   EXPECT_EQ(connect({}, true), kCanceled);  // before it is resolved
   // A resolver that offers no acceptor leaves the server nothing to listen with.
   EXPECT_THROW(Ref<GenericServerSocket>(new GenericServerSocket)
                      ->Bind(Ref<SocketAddressResolver>(new Resolver({})).Get()),
                InvalidArgumentException);
}

TEST_F(TcpStreamTest, NamesWithoutAnswerHoldUpNoOthers) {
   std::vector<std::future<std::string>> ends;
   // What root's threads do for a user is not done as that user.
   const bool isUser = Platform::Impersonate({kNobody, kNobody, {}});
   // Each of the 40 names is asked for twice, with different ports: client 0 and client 40 both
   // want 0.stalled.test. One lookup has to serve both, which gives the 40 at the end.
   for (int i = 0; i < 80; ++i) {
      GetSystemFactorySafe()->CreateTCPClientSocket(_client);
      ends.push_back(AsyncConnect(std::to_string(i % 40) + ".stalled.test", i));
   }
   EXPECT_TRUE(!isUser || Platform::StopImpersonating());
   // The last client, number 79, waits for 39.stalled.test together with number 39. Its close must
   // end its own connect while the lookup still hangs.
   _client->Close();
   EXPECT_EQ(ends.back().get(), kCanceled);
   ends.pop_back();
   Listen();
   GetSystemFactorySafe()->CreateTCPClientSocket(_client);
   // Succeeds while all the other lookups hang, so these may not use up what a new one needs.
   EXPECT_EQ(AsyncConnect("answered.test", _port).get(), "");
   isNameServerBack = true;
   isNameServerBack.notify_all();
   for (auto& end : ends) {
      EXPECT_NE(end.get(), "");
   }
   EXPECT_EQ(stalledLookUps, 40);
}

TEST_F(TcpStreamTest, AServerTakesOneAcceptAtATimeAndKeepsTheOtherCallers) {
   EXPECT_THROW(_server->SetSendBufferSize(1000), InvalidStateException);
   // With no acceptor nobody can refuse, so this gives 0 where a buffer size throws.
   EXPECT_EQ(_server->SetNativeOption(SOL_SOCKET, SO_KEEPALIVE, nullptr, 0), 0);
   auto early = AsyncAccept();
   // Refused without harm to the first accept, which waits until the close.
   EXPECT_EQ(AsyncAccept().get(), "Operation is already in progress");
   _server->Close();
   EXPECT_EQ(early.get(), kCanceled);
   EXPECT_EQ(AsyncAccept().get(), "Invalid state");

   GetSystemFactorySafe()->CreateTCPServerSocket(_server);
   Listen("localhost");
   EXPECT_THROW(_server->Bind("127.0.0.1", _port), AlreadyInitializedException);
   Ref<TCPServerSocket> other;
   GetSystemFactorySafe()->CreateTCPServerSocket(other);
   EXPECT_THROW(other->Bind("localhost", _port), ResourceInUseException);
   try {
      other->Bind("no-such-host.invalid", 1234);
      ADD_FAILURE();
   } catch (const SystemException& error) {
      // The code's own text differs between systems, so only the target in front is compared.
      EXPECT_TRUE(std::string(error.what()).starts_with("no-such-host.invalid:1234 : "))
            << error.what();
   }

   auto accept = AsyncAccept(&_accepted);
   std::vector<Ref<TCPClientSocket>> clients(4);
   for (size_t i = 0; i < clients.size(); ++i) {
      GetSystemFactorySafe()->CreateTCPClientSocket(clients[i]);
      // Even clients use the IPv4 address and odd ones the name, which may lead to IPv6. The
      // single accept has to notice callers at either.
      clients[i]->Connect(i % 2 == 0 ? "127.0.0.1" : "localhost", _port);
      clients[i]->Write("x", 1);
   }
   for (size_t i = 0; i < clients.size(); ++i) {
      EXPECT_EQ(accept.get(), "");
      EXPECT_EQ(_accepted->Read(_buffer, sizeof _buffer), 1);
      // Comes after the read, since the new stream takes the place of _accepted. Four clients make
      // five accepts in all, and the last one is left for the close to cancel.
      accept = AsyncAccept(&_accepted);
   }
   _server->Close();
   EXPECT_EQ(accept.get(), kCanceled);
}

#if !defined(__SANITIZE_ADDRESS__)  // it needs descriptors itself, to look at memory

TEST_F(TcpStreamTest, CallersWaitWhenThereAreNoDescriptorsForThem) {
   Listen();
   _client->Connect("127.0.0.1", _port);
   rlimit usual;
   ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
   // dup gives the lowest free number. If 0 to 11 are in use it gives 12, and a limit of 12 then
   // allows 0 to 11 and no more.
   const int next = dup(0);
   close(next);
   const rlimit exhausted{static_cast<rlim_t>(next), usual.rlim_max};
   ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &exhausted), 0);
   // Kept until the limit is lifted, so that a failing check does not have to report without
   // descriptors.
   const std::string refusal = AsyncAccept().get();
   ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
   EXPECT_EQ(refusal, "Too many sockets are open.");
   // The refused accept has not lost the client: it waited in the system's queue for this one.
   EXPECT_EQ(AsyncAccept(&_accepted).get(), "");
   _client->Write("hello", 5);
   EXPECT_EQ(_accepted->Read(_buffer, sizeof _buffer), 5);
}

#endif

// With one descriptor left, clients take turns with failures for hours.
TEST_F(TcpStreamTest, FailingAcceptsFillNoLogWhenClientsComeInBetween) {
   // A server without sockets that answers each accept from within the call, in a fixed order, so
   // that the loop meets the same run of results each time.
   class Flapping : public ObjectImpl, public virtual ServerSocket {
   public:
      void Accept(Ref<Stream>&) override {}
      void AsyncAccept(const AcceptCallback&) override {}
      void AsyncAccept(const Functor<void, ServerSocket*, Exception*>& accepted,
                       const Functor<void, Stream*, Exception*>&) override {
         Exception full("Too many sockets are open.");
         CanceledException closed;
         ++accepts;
         // Odd accepts succeed and even ones fail, up to 20: ten of each. The 21st is told that
         // the socket has closed, which ends the loop.
         accepted(this, accepts == 21 ? &closed : accepts % 2 == 0 ? &full : nullptr);
      }
      void Close() override {}

      std::atomic<int> accepts{0};
   };
   class Loop : public ObjectImpl, public AcceptLoop {
   public:
      void Start(ServerSocket* socket) { AcceptNext(socket, 0); }
      bool OnAccepted() override { return true; }
      void OnReady(Stream*, Exception*) override {}
      void OnAcceptFailed(const Exception&, bool isFinal) override {
         ++(isFinal ? ends : failures);
      }

      std::atomic<int> failures{0}, ends{0};
   };
   const Ref<Loop> loop(new Loop);
   // The test's own reference ends with this statement, so the loop has to hold the socket for as
   // long as it uses it.
   loop->Start(Ref<Flapping>(new Flapping).Get());
   EXPECT_TRUE(WaitUntil([&] { return loop->ends == 1; }));
   // Ten failures came, with a success before each. A success must not make the next failure count
   // as news.
   EXPECT_EQ(1, loop->failures);
}

TEST_F(TcpStreamTest, KeepAliveReachesTheSocket) {
   Service::GetServerKeepAliveSettings() = {true, 30'000'000, 1, 4};
   Connect();
   // The settings belong to the whole process, so they are put back once the connection has taken
   // them.
   Service::GetServerKeepAliveSettings() = {};
   auto* const options = dynamic_cast<TCPNativeOptions*>(_accepted.Get());
   EXPECT_TRUE(options->IsKeepAliveEnabled());
   EXPECT_EQ(options->GetKeepAliveIdleTime(), 30'000'000);
   // The setting was a single microsecond; times go up to the next whole second.
   EXPECT_EQ(options->GetKeepAliveProbeTime(), 1'000'000);
   EXPECT_EQ(options->GetKeepAliveProbeCount(), 4);

   Service::GetClientKeepAliveSettings() = {true, 30'000'000, 1, 4};
   Ref<TCPClientSocket> other;
   GetSystemFactorySafe()->CreateTCPClientSocket(other);
   other->Connect("127.0.0.1", _port);
   Service::GetClientKeepAliveSettings() = {};
   EXPECT_TRUE(other->IsKeepAliveEnabled());

   // It connected while the server's settings were on and the client's were not, so each side
   // follows its own.
   EXPECT_FALSE(_client->IsKeepAliveEnabled());
   EXPECT_THROW(_client->GetKeepAliveProbeTime(), NotAvailableException);
   EXPECT_THROW(_client->SetKeepAliveIdleTime(-1), InvalidArgumentException);
   _client->SetKeepAliveProbeTime(1'000'001);
   // One microsecond over a second makes two.
   EXPECT_EQ(_client->GetKeepAliveProbeTime(), 2'000'000);
   // Setting the probe time leaves this at Linux's default of two hours, or 7200 seconds.
   EXPECT_EQ(_client->GetKeepAliveIdleTime(), 7'200'000'000);
   _client->Close();
   EXPECT_THROW(_client->EnableKeepAlive(), InvalidArgumentException);
   // With the socket closed this reports -1, where EnableKeepAlive throws.
   EXPECT_EQ(_client->SetNativeOption(SOL_SOCKET, SO_KEEPALIVE, nullptr, 0), -1);
}

TEST_F(TcpStreamTest, EveryCompletionRunsOnceWhenAConnectionEndsAtAnyMoment) {
   Listen();
   // The runner is told just how to make a client and how to connect it, so nothing in it has to
   // know about addresses and ports.
   RunConnectionChaos<TCPClientSocket>(
         _server.Get(),
         [](Ref<TCPClientSocket>& out) { GetSystemFactorySafe()->CreateTCPClientSocket(out); },
         [this](TCPClientSocket* client, const TCPClientSocket::ConnectCallback& callback) {
            client->AsyncConnect("127.0.0.1", _port, callback);
         });
}
