/*
 * Runs real proxies on loopback ports and plays both their clients and their back ends over
 * sockets, comparing the bytes that arrive on either side. The fixture holds a scratch
 * configuration, two listening back ends and the proxy between them; a test changes settings first
 * and calls Start afterwards, because the proxy reads them in its constructor. One thread often
 * plays both ends, so the order of sending, accepting and reading is part of each test. Time-outs
 * are mostly provoked by ticking the time-out ticker by hand, and tests about logging capture the
 * log meanwhile.
 */
#include "tarvex/proxy/proxy_svc.h"

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/ioctl.h>

#include <future>
#include <thread>

#include "tarvex/config/config_factory.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/proxy/proxy_svc_impl.h"
#include "tarvex/stream/timeout_ticker.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/connection_left.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/raw_connection.h"
#include "tarvex/testing/tls_context.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;
using namespace Tarvex::Http;

namespace {

// `rest` has to bring the blank line that ends the head. MakeRequest("GET /a") gives the request
// line, "Host: a" and the blank line; with more fields or a body, `rest` holds them and the blank
// line as well.
std::string MakeRequest(const std::string& line, const std::string& rest = "\r\n") {
   return line + " HTTP/1.1\r\nHost: a\r\n" + rest;
}

// MakeAnswer("one") announces a length of 3, so its end can be told without closing the
// connection. The status line takes 17 bytes; tests that cut an answer after 20 bytes therefore
// stop inside the name of the length field.
std::string MakeAnswer(const std::string& body) {
   return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

// Fits as the `rest` of MakeRequest, as it ends with the blank line.
constexpr char kUpgrade[] = "Connection: Upgrade\r\nUpgrade: websocket\r\n\r\n";
constexpr char kSwitch[] = "HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n\r\n";

// What an administrator is to look at.
std::string GetWarnings(const CapturedLog& log) {
   // Captured lines begin with their level. An empty result means that there was neither a warning
   // nor an error.
   std::string warnings;
   for (const std::string& line : log.Lines()) {
      if (line.starts_with("warning ") || line.starts_with("error ")) {
         warnings += line + "\n";
      }
   }
   return warnings;
}

// Whether the system asks the proxy's client, when it is silent, if it is still there.
bool IsProbed(const RawConnection& client) {
   // The proxy runs in this process, so its end of the connection is one of the process's own
   // descriptors. It is the socket whose peer has the port that the client has itself.
   sockaddr_in own{}, peer{};
   socklen_t length = sizeof own;
   getsockname(client.GetSocket(), reinterpret_cast<sockaddr*>(&own), &length);
   int isProbed = 0;
   // Tries descriptors up to 1023 and stops at the first match that has the option set. Numbers
   // that are no connected socket make getpeername fail and are passed over.
   for (int socket = 0; socket < 1024 && !isProbed; ++socket) {
      length = sizeof peer;
      // Both ports are in network byte order, so they can be compared as they are.
      if (getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &length) == 0 &&
          peer.sin_port == own.sin_port) {
         length = sizeof isProbed;
         getsockopt(socket, SOL_SOCKET, SO_KEEPALIVE, &isProbed, &length);
      }
   }
   return isProbed;
}

// Lets each endpoint have one connection.
class LimiterOfOne : public ObjectImpl, public virtual ConnectionsPerEndpoint {
public:
   uint32_t GetDefaultMaxConnectionsPerEndpoint() override { return 1; }
   const uint32_t& GetDefaultMaxConnectionsPerEndpointRef() override { return _limit; }
   void AddEndpoint(const std::string&, uint32_t) override {}
   bool IncrementConnectionsPerEndpoint(const std::string&, Ref<Decrement>& out) override {
      // One counter serves all names, so this limits one endpoint at a time, which is how the
      // tests use it.
      if (taken > 0) {
         return false;
      }
      // The slot counts itself in its constructor and out in its destructor; the connection is
      // given back when the proxy drops `out`.
      out = new Slot(taken);
      return true;
   }

   // Public, so that a test can wait for it to return to 0.
   std::atomic<int> taken{0};

private:
   class Slot : public ObjectImpl, public virtual Decrement {
   public:
      explicit Slot(std::atomic<int>& taken) : _taken(taken) { ++_taken; }
      ~Slot() override { --_taken; }

   private:
      // Refers to the limiter's own counter, so the limiter has to outlive its slots. Tests that
      // use it wait for 0 before they end.
      std::atomic<int>& _taken;
   };

   const uint32_t _limit = 1;
};

// The test is client and back end in turn, so that it sees every step. Endpoint /a leads to one
// back end, /b to the other.
class ProxySvcTest : public FolderTest {
protected:
   ProxySvcTest() {
      JoinPool();
      Ref<Service::Config> config;
      Service::CreateScratchConfig(config);
      // StartProxy hands this view to the proxy as its "tarvex/http" settings, so a Set on it
      // before Start takes effect.
      config->GetRootView(_settings);
   }
   ~ProxySvcTest() override {
      // Null when a test has failed before it started one.
      if (_proxy) {
         _proxy->Stop();
      }
   }

   void Start(ConnectionsPerEndpoint* connections = nullptr) {
      // A second call, after Stop, makes a new proxy on a new port with the settings as they are
      // by then.
      _proxy = StartProxy(_port, connections, nullptr, false);
      AddLocal("/a", _a);
      AddLocal("/b", _b);
   }

   Ref<ProxySvc> StartProxy(int& port, ConnectionsPerEndpoint* connections,
                            Ssl::SSLContext* context, bool useSSL) {
      Ref<System::TCPServerSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
      port = FindFreePort();
      socket->Bind("127.0.0.1", port);
      // Made directly, because CreateReverseHttpProxy would take the settings of the application
      // rather than those of the test, and would keep the "proxy" ones for the whole process.
      const Ref<ProxySvc> proxy =
            MakeRef<ProxySvcImpl>(nullptr, socket.Get(), context, 443, useSSL, connections,
                                  ProxySettings(), ProxySvcImpl::Views{_settings, nullptr});
      proxy->Start();
      return proxy;
   }

   void AddLocal(const std::string& name, const RawListener& backEnd) {
      _proxy->AddEndpoint(
            MakeRef<LocalServiceSpec>(name, EndpointSpec::Allow, backEnd.GetPort()).Get());
   }

   // Sends it and reads to the end of the connection.
   std::string Exchange(const std::string& request) {
      // Returns only when the proxy ends the connection, so it suits requests after which the
      // proxy does that, such as those it refuses.
      RawConnection client(_port);
      client.Send(request);
      return client.ReadAll();
   }

   // The back end gets the head, with the body if it ends like that, and answers.
   static void Serve(RawConnection& backEnd, const std::string& target, const std::string& answer) {
      // The answer may be empty or only the beginning of one; the test then sends the rest itself,
      // at the moment it wants.
      const std::string head = backEnd.ReadUntil("\r\n\r\n");
      EXPECT_TRUE(head.starts_with("GET " + target + " HTTP/1.1\r\n")) << head;
      backEnd.Send(answer);
   }

   Ref<Service::Config::View> _settings;
   Ref<ProxySvc> _proxy;
   int _port = 0;
   RawListener _a, _b;
};

TEST_F(ProxySvcTest, KeepsOneConnectionToEachBackEnd) {
   Start();
   RawConnection client(_port);
   client.Send(MakeRequest("GET /a/1"));
   RawConnection a = _a.Accept();
   const std::string head = a.ReadUntil("\r\n\r\n");
   // The proxy adds its two fields behind those of the client and leaves the rest of the head as
   // it was.
   EXPECT_EQ(
         "GET /a/1 HTTP/1.1\r\nHost: a\r\nX-Forwarded-For: 127.0.0.1\r\n"
         "X-Forwarded-Proto: http\r\n\r\n",
         head);
   a.Send(MakeAnswer("one"));
   EXPECT_EQ(MakeAnswer("one"), client.ReadUntil("one"));
   client.Send(MakeRequest("GET /b"));
   RawConnection b = _b.Accept();
   Serve(b, "/b", MakeAnswer("two"));
   EXPECT_EQ(MakeAnswer("two"), client.ReadUntil("two"));
   // An equal endpoint in place of the old one changes nothing.
   _proxy->RemoveEndpoint("/a");
   AddLocal("/a", _a);
   client.Send(MakeRequest("GET /a/3"));
   // Only the first 20 bytes, so that this answer is still under way when the other back end
   // speaks up below.
   Serve(a, "/a/3", MakeAnswer("three").substr(0, 20));
   // Some say goodbye before they close an idle connection.
   b.Send("HTTP/1.1 408 Request Timeout\r\n\r\n");
   // The proxy ends that connection. Nothing of the 408 may reach the client, which is in the
   // middle of an answer from /a; the comparison with "three" shows it.
   EXPECT_EQ("", b.ReadAll());
   a.Send(MakeAnswer("three").substr(20));
   EXPECT_EQ(MakeAnswer("three"), client.ReadUntil("three"));
   // All requests for /a came over the connection accepted first, although its endpoint was
   // removed and added again in between.
   EXPECT_FALSE(_a.HasCaller());
   // One that has closed meanwhile is replaced.
   client.Send(MakeRequest("GET /b/4"));
   RawConnection other = _b.Accept();
   Serve(other, "/b/4", MakeAnswer("four"));
   EXPECT_EQ(MakeAnswer("four"), client.ReadUntil("four"));
   // When the client leaves, so do its connections.
   client.Close();
   EXPECT_EQ("", a.ReadAll());
   EXPECT_EQ("", other.ReadAll());
}

// Between requests the time-out counts, or those whose network has gone would stay for ever.
TEST_F(ProxySvcTest, OnlyDuringARequestMayAClientBeSilent) {
   _settings->Set("readTimeoutMs", 10'000);
   Start();
   // Plays a silence by ticks instead of waiting. If these counted during a request, the proxy
   // would hang up and a later read would come up short.
   const auto beSilent = [] {
      for (int i = 0; i < 5; ++i) {
         System::GetTimeoutTicker().Tick();
      }
   };
   RawConnection client(_port);
   // An upload that pauses before and behind its answer, and a back end that does.
   client.Send(MakeRequest("POST /a", "Content-Length: 4\r\n\r\nbo"));
   RawConnection a = _a.Accept();
   a.ReadUntil("bo");
   beSilent();
   // The answer arrives when only "bo" of the announced four bytes has been sent, so the request
   // is not over for the client yet.
   a.Send(MakeAnswer("one"));
   client.ReadUntil("one");
   beSilent();
   // Ends the body and brings two more requests at once. The back end has to see "dy" with the
   // next request line right behind it.
   client.Send("dy" + MakeRequest("GET /a/2") + MakeRequest("GET /a/3"));
   EXPECT_TRUE(a.ReadUntil("/3 HTTP/1.1\r\n").starts_with("dyGET /a/2 "));
   beSilent();
   // Here one answer is complete and the next has begun, so a request is still under way and the
   // silence that follows is allowed too.
   a.Send(MakeAnswer("two") + MakeAnswer("three").substr(0, 20));
   client.ReadUntil("two");
   beSilent();
   a.Send(MakeAnswer("three").substr(20));
   EXPECT_EQ(MakeAnswer("three"), client.ReadUntil("three"));
   // Now no request is left, and ticks have to end the connection. When it ends, poll reports it
   // as readable, and ReadAll finds nothing more.
   pollfd end{client.GetSocket(), POLLIN, 0};
   EXPECT_TRUE(WaitUntil([&] {
      System::GetTimeoutTicker().Tick();
      return poll(&end, 1, 10) > 0;
   }));
   EXPECT_EQ("", client.ReadAll());
}

// Whoever closes first in the ordinary way keeps a port for a minute.
TEST_F(ProxySvcTest, AClientThatLeavesCostsNoPort) {
   Start();
   // Leads to the same listener as /a, so the loop accepts at one place whether the path is a
   // tunnel or not.
   _proxy->AddEndpoint(MakeRef<LocalTunnelSpec>("/t", EndpointSpec::Allow, _a.GetPort()).Get());
   const std::string whole = MakeAnswer("one");
   // Behind an answer, amid one, out of a web socket, and out of a tunnel.
   for (const auto& [path, answer] : std::vector<std::pair<std::string, std::string>>{
              {"/a", whole}, {"/a", whole.substr(0, 20)}, {"/a", kSwitch}, {"/t", whole}}) {
      RawConnection client(_port);
      client.Send(MakeRequest("GET " + path, answer == kSwitch ? kUpgrade : "\r\n"));
      RawConnection a = _a.Accept();
      Serve(a, path, answer);
      client.ReadUntil(answer);
      // Made while the connection stands. It is asked once before the client leaves, so that its
      // absence afterwards proves something.
      const ConnectionLeft left(a.GetSocket());
      EXPECT_TRUE(left.IsThere());
      client.Close();
      EXPECT_EQ("", a.ReadAll());
      EXPECT_TRUE(WaitUntil([&] { return !left.IsThere(); })) << path << answer;
   }
}

TEST_F(ProxySvcTest, AnswersPipelinedRequestsInOrder) {
   Start();
   RawConnection client(_port);
   // Five requests in one go: two for one back end, one for the other, a HEAD for the first again
   // and one that no endpoint serves.
   client.Send(MakeRequest("GET /a/1") + MakeRequest("GET /a/2") + MakeRequest("GET /b/3") +
               MakeRequest("HEAD /a/4") + MakeRequest("GET /none"));
   RawConnection a = _a.Accept();
   // A chunked answer without its last chunk. The client has to get this part at once, with the
   // chunk extension unchanged.
   Serve(a, "/a/1", "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3;x\r\none\r\n");
   EXPECT_TRUE(client.ReadUntil("one\r\n").ends_with("3;x\r\none\r\n"));
   // Answers nothing yet; it only shows that the second request reached the same back end while
   // the first answer was unfinished.
   Serve(a, "/a/2", "");
   // The third request belongs to another back end, so it has to wait until the answers before it
   // are through.
   EXPECT_FALSE(_b.HasCaller());
   a.Send("0\r\nT: t\r\n\r\n" + MakeAnswer("two"));
   RawConnection b = _b.Accept();
   Serve(b, "/b/3", MakeAnswer("three"));
   EXPECT_TRUE(a.ReadUntil("\r\n\r\n").starts_with("HEAD /a/4 "));
   // An answer to HEAD announces a length but has no body. A proxy that forgot the method would
   // wait for four more bytes and hold back the 404.
   const std::string headAnswer = "HTTP/1.1 200 OK\r\nContent-Length: 4\r\n\r\n";
   a.Send(headAnswer);
   // ReadAll returns because the proxy closes after its own 404.
   const std::string rest = client.ReadAll();
   const std::string expected = "0\r\nT: t\r\n\r\n" + MakeAnswer("two") + MakeAnswer("three") +
                                headAnswer + "HTTP/1.1 404 Not Found\r\n";
   EXPECT_TRUE(rest.starts_with(expected)) << rest;
}

// The client asks again when the connection has ended.
TEST_F(ProxySvcTest, ARequestWaitsForNoEndThatNobodyCanTell) {
   Start();
   for (const char* const length : {"3, 3", "3"}) {
      const CapturedLog log;
      RawConnection client(_port);
      client.Send(MakeRequest("GET /a"));
      RawConnection a = _a.Accept();
      // The lines of this head end in a bare "\n", which the client has to receive unchanged.
      const std::string answer =
            ASPrint("HTTP/1.1 200 OK\nContent-Length: %1\n\none", std::string(length));
      Serve(a, "/a", answer);
      EXPECT_EQ(answer, client.ReadUntil("one"));
      client.Send(MakeRequest("GET /b"));
      // With one valid length the answer ends after "one", so the connection goes on and the next
      // request reaches its back end.
      if (length == std::string("3")) {
         RawConnection b = _b.Accept();
         Serve(b, "/b", MakeAnswer("two"));
         EXPECT_EQ(MakeAnswer("two"), client.ReadUntil("two"));
         EXPECT_EQ("", GetWarnings(log));
         continue;
      }
      pollfd end{client.GetSocket(), POLLIN, 0};
      ASSERT_TRUE(WaitUntil([&] {
         // With "3, 3" the proxy cannot say where the answer ends, so the request for /b is never
         // answered. The ticks have to end the connection even though the client keeps sending.
         client.Send("G");  // which puts nothing off
         System::GetTimeoutTicker().Tick();
         return poll(&end, 1, 10) > 0;
      }));
      EXPECT_EQ("", client.ReadAll());
      EXPECT_NE(std::string::npos, GetWarnings(log).find("ends can't be told"));
   }
}

TEST_F(ProxySvcTest, RefusesWhatABackEndCouldReadInAnotherWay) {
   Start();
   const std::string post = "POST /a HTTP/1.1\r\n";
   for (const std::string& request : {
              // With each of these the proxy and a back end could disagree about where the request
              // ends or what it asks for. If one goes by Content-Length and the other by the
              // chunks, for example, the remaining bytes are a body to one and a new request to
              // the other. The path with %2e%2e reads as /a/../b, which is chosen as /a and could
              // be served as /b. The last head is simply too long.
              post + "Content-Length: 5\r\nContent-Length: 5\r\n\r\nabcde",
              post + "Content-Length: 5\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n",
              post + "Content-Length: +5\r\n\r\nabcde",
              post + "Transfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n",
              post + "Transfer-Encoding : chunked\r\n\r\n0\r\n\r\n",
              post + "A: b\r\n c\r\n\r\n",
              post + "A: b\nB: c\r\n\r\n",
              std::string("GET /a HTTP/2.0\r\n\r\n"),
              std::string("GET /a/%2e%2e/b HTTP/1.1\r\n\r\n"),
              "GET /a HTTP/1.1\r\nA: " + std::string(70'000, 'a') + "\r\n\r\n",
        }) {
      EXPECT_TRUE(Exchange(request).starts_with("HTTP/1.1 400 Bad Request\r\n"))
            << request.substr(0, 80);
   }
   // None of them may have reached the back end, not even in part.
   EXPECT_FALSE(_a.HasCaller());
}

TEST_F(ProxySvcTest, AWebSocketBeginsWhenTheBackEndAccepts) {
   // Allows one connection at a time, which makes it visible when the proxy lets go of one.
   const Ref<LimiterOfOne> limiter = MakeRef<LimiterOfOne>();
   Start(limiter.Get());
   RawConnection client(_port);
   client.Send(MakeRequest("GET /a"));
   RawConnection plain = _a.Accept();
   Serve(plain, "/a", MakeAnswer("one"));
   client.ReadUntil("one");
   // A refusal, whose body and field may say what they like, and a second try.
   client.Send(MakeRequest("GET /a/ws", kUpgrade));
   // The upgrade request gets a new connection. As the limit is 1, the idle one has to be given up
   // first, which the next line confirms.
   RawConnection a = _a.Accept();
   EXPECT_EQ("", plain.ReadAll());
   // The 22 bytes of the body are a line break, the 18 characters of the field and another line
   // break. Neither this nor the field in the head may turn the connection into a web socket, as
   // the status is not 101.
   const std::string refusal =
         "HTTP/1.1 401 Unauthorized\r\nUpgrade: websocket\r\nContent-Length: 22\r\n\r\n"
         "\r\nUpgrade: websocket\r\n";
   // The refusal leaves the connection usable; the second try below arrives on it.
   Serve(a, "/a/ws", refusal);
   EXPECT_EQ(refusal, client.ReadUntil("22\r\n\r\n\r\nUpgrade: websocket\r\n"));
   // Frames come right behind either head; they are no requests.
   client.Send(MakeRequest("GET /a/ws", kUpgrade) + "GET /b HTTP/1.1\r\n\r\n");
   EXPECT_TRUE(a.ReadUntil("\r\n\r\n").find("\r\nUpgrade: websocket\r\n") != std::string::npos);
   // The first 40 bytes are the status line with its 34 and then "Upgrad", so the field that
   // matters is cut in two. Data follows right behind the blank line and must not get lost.
   a.Send(std::string(kSwitch).substr(0, 40));
   a.Send(std::string(kSwitch).substr(40) + "first");
   EXPECT_EQ(std::string(kSwitch) + "first", client.ReadUntil("first"));
   // Looks like a request for /b but was sent behind the upgrade. It comes to the same back end,
   // without the forwarding fields that a request would get.
   EXPECT_EQ("GET /b HTTP/1.1\r\n\r\n", a.ReadUntil("\r\n\r\n"));
   client.Send("ping");
   EXPECT_EQ("ping", a.ReadUntil("ping"));
   a.Send("pong");
   EXPECT_EQ("pong", client.ReadUntil("pong"));
   // Both may be silent for days, and one may vanish.
   EXPECT_TRUE(IsProbed(client));
   // It counts until it ends.
   EXPECT_TRUE(Exchange(MakeRequest("GET /a")).starts_with("HTTP/1.1 503 "));
   // The end of the client ends the back end's connection too, and only then is the place given
   // back.
   client.Close();
   EXPECT_EQ("", a.ReadAll());
   EXPECT_TRUE(WaitUntil([&] { return limiter->taken == 0; }));
}

TEST_F(ProxySvcTest, TunnelsPassOnEverything) {
   Start();
   // A namespace without a slash, for the target of a CONNECT request, which is a host and a port.
   _proxy->AddEndpoint(MakeRef<LocalTunnelSpec>("tun:1", EndpointSpec::Allow, _a.GetPort()).Get());
   _proxy->AddEndpoint(
         MakeRef<LocalTunnelSpec>("/tunnel", EndpointSpec::Allow, _a.GetPort()).Get());
   RawConnection client(_port);
   client.Send("CONNECT tun:1 HTTP/1.1\r\nHost: tun:1\r\n\r\nearly");
   RawConnection a = _a.Accept();
   // The first thing the back end sees is "early": the CONNECT head is answered by the proxy and
   // not passed on, and what was sent before that answer is kept.
   EXPECT_EQ("early", a.ReadUntil("early"));
   const std::string answer = client.ReadUntil("\r\n\r\n");
   EXPECT_TRUE(answer.starts_with("HTTP/1.1 200 OK\r\n")) << answer;
   EXPECT_TRUE(answer.find("\r\nContent-Length: 0\r\n") != std::string::npos) << answer;
   client.Send("later");
   EXPECT_EQ("later", a.ReadUntil("later"));
   a.Send("last words");
   // Closed right after sending; the proxy has to deliver what it has received before it ends the
   // client's connection.
   a.Close();
   EXPECT_EQ("last words", client.ReadAll());

   // Any other method at a tunnel's namespace is passed on with its head unchanged, so the whole
   // text is compared.
   const std::string post = "POST /tunnel HTTP/1.1\r\nContent-Length: 4\r\n\r\nbody";
   RawConnection other(_port);
   other.Send(post);
   RawConnection b = _a.Accept();
   EXPECT_EQ(post, b.ReadUntil("body"));
   b.Send("anything");
   EXPECT_EQ("anything", other.ReadUntil("anything"));
   other.Close();
   EXPECT_EQ("", b.ReadAll());
   // The endpoint at /a is no tunnel, so CONNECT is refused there.
   EXPECT_TRUE(Exchange("CONNECT /a HTTP/1.1\r\n\r\n").starts_with("HTTP/1.1 405 "));
}

// Whoever knows a ticket may connect with it.
TEST_F(ProxySvcTest, TicketsOpenTheirPipeAndStayOutOfTheLog) {
   Start();
   // The namespace is written with escapes. The requests use the raw bytes once and escapes in
   // small letters once, and both have to find it. The ticket "secret" then takes the place of %1
   // and names secret.pipe.
   _proxy->AddEndpoint(
         MakeRef<TicketTunnelSpec>("/%C3%BC", EndpointSpec::Allow, Path("%1.pipe")).Get());
   Ref<System::NamedPipeServer> server;
   System::GetSystemFactorySafe()->CreateNamedPipeServer(Path("secret.pipe"), 0, server);
   // Begins after the setup, so what the making of the pipe may log is not searched for the
   // ticket.
   const CapturedLog log;
   {
      std::promise<Ref<System::Stream>> accepted;
      server->AsyncAccept([&](System::ServerSocket*, Exception*, System::Stream* stream) {
         accepted.set_value(stream);
      });
      RawConnection client(_port);
      client.Send(MakeRequest("GET /\xc3\xbc/secret"));
      // Waits until the proxy has opened the pipe. The promise has to outlive the callback, which
      // holds it by reference.
      const Ref<System::Stream> pipe = accepted.get_future().get();
      pipe->Write("hello", 5);
      EXPECT_EQ("hello", client.Read(5));
      pipe->Close();
      client.ReadAll();
   }
   // With the pipe gone, the same ticket now leads to a failure, which is where a name would most
   // easily slip into a message.
   server->Close();
   const std::string refusal = Exchange(MakeRequest("GET /%c3%bc/secret"));
   EXPECT_TRUE(refusal.starts_with("HTTP/1.1 503 ")) << refusal;
   EXPECT_EQ(std::string::npos, refusal.find("secret"));
   bool isFailureLogged = false;
   for (const std::string& line : log.Lines()) {
      EXPECT_EQ(std::string::npos, line.find("secret")) << line;
      // The template may be logged, the name made from it may not.
      isFailureLogged |= line.find("%1.pipe") != std::string::npos;
   }
   // Without this, the search above would also succeed on a log in which nothing was written about
   // the failure.
   EXPECT_TRUE(isFailureLogged);
}

TEST_F(ProxySvcTest, ClientsBeyondTheLimitWait) {
   // `first` holds one of the two places throughout, `second` takes the other in each round, and
   // `third` has to wait for it.
   _settings->Set("maxConnections", 2);
   Start();
   _proxy->AddEndpoint(
         MakeRef<LocalTunnelSpec>("/tunnel", EndpointSpec::Allow, _b.GetPort()).Get());
   RawConnection first(_port);
   first.Send(MakeRequest("GET /a"));
   RawConnection a = _a.Accept();
   for (const char* request : {"GET /tunnel", "GET /b", "GET /none"}) {
      RawConnection second(_port);
      // The head is left unfinished until `third` has connected and sent, so `second` is ahead of
      // it in the queue.
      second.Send(std::string(request) + " HTTP/1.1\r\n");
      RawConnection third(_port);
      third.Send(MakeRequest("GET /none"));
      second.Send("\r\n");
      if (request == std::string("GET /none")) {
         second.ReadAll();
         second.Send("more");  // answered, but still connected
      } else {
         // The accepted connection is a temporary and closes at the end of this statement. The
         // place stays taken all the same, as the client itself is still connected.
         _b.Accept().ReadUntil("\r\n\r\n");
      }
      pollfd answer{third.GetSocket(), POLLIN, 0};
      // The system completes the connection of `third` by itself, so connecting proves nothing;
      // the missing answer does.
      EXPECT_EQ(0, poll(&answer, 1, 50)) << request;
      second.Close();
      // Its 404 ends its connection, which leaves a free place for the next round.
      EXPECT_TRUE(third.ReadAll().starts_with("HTTP/1.1 404 ")) << request;
   }
}

// Sends until nobody takes any more.
void Fill(RawConnection& connection) {
   const std::string data(100'000, 'd');
   pollfd room{connection.GetSocket(), POLLOUT, 0};
   // Writable for no longer than 50 ms means that the buffers along the whole way are full.
   while (poll(&room, 1, 50) > 0) {
      // Room for some bytes is not room for 100'000, so a blocking send could hang here.
      // MSG_NOSIGNAL turns a closed connection into an error instead of a signal that ends the
      // process.
      ASSERT_LT(0, send(room.fd, data.data(), data.size(), MSG_DONTWAIT | MSG_NOSIGNAL));
   }
}

TEST_F(ProxySvcTest, WhoTakesNothingHoldsNoPlace) {
   // With a single place, any answer to a new client proves that the one before has lost its own.
   _settings->Set("maxConnections", 1);
   _settings->Set("writeTimeoutMs", 5000);  // two ticks, as one may come amid an upload
   Start();
   // Ticks until the new client gets its answer. The ticks are what makes the write time-out of
   // the stuck one run out.
   const auto expectPlace = [&](const char* why) {
      RawConnection next(_port);
      next.Send(MakeRequest("GET /none"));
      pollfd answer{next.GetSocket(), POLLIN, 0};
      EXPECT_TRUE(WaitUntil([&] {
         System::GetTimeoutTicker().Tick();
         return poll(&answer, 1, 10) > 0;
      })) << why;
   };
   // So long that neither body is ever complete; only a time-out or a closed connection can end
   // the request.
   const std::string length = "Content-Length: 1000000000\r\n\r\n";
   {
      RawConnection client(_port);
      client.Send(MakeRequest("GET /a"));
      RawConnection a = _a.Accept();
      a.ReadUntil("\r\n\r\n");
      a.Send("HTTP/1.1 200 OK\r\n" + length);
      Fill(a);
      // Called while the client is still connected, so it has to be the proxy that gives up.
      expectPlace("a client that reads nothing");
   }
   const auto upload = [&](const char* request, RawListener& listener) {
      RawConnection client(_port);
      client.Send(MakeRequest(request, length));
      RawConnection backEnd = listener.Accept();
      Fill(client);
      // The client's end can only arrive when there is room for all that it has sent.
      int waiting;
      do {
         // TIOCOUTQ tells how many sent bytes the other side has not acknowledged. The back end
         // reads just until this is 0 and then stops, so the proxy still has data for it that it
         // cannot get rid of.
         ioctl(client.GetSocket(), TIOCOUTQ, &waiting);
      } while (waiting > 0 && !backEnd.Read(100'000).empty());
      client.Close();
      expectPlace(request);
   };
   upload("POST /a", _a);
   // No tick ends what is under way in a tunnel, which has a timer of its own.
   _proxy->Stop();
   _settings->Set("writeTimeoutMs", 100);
   // A new proxy, because the changed time-out is read only when one is made.
   Start();
   _proxy->AddEndpoint(
         MakeRef<LocalTunnelSpec>("/tunnel", EndpointSpec::Allow, _b.GetPort()).Get());
   upload("POST /tunnel", _b);
   // Those at the ends of a tunnel may be as silent as they like.
   RawConnection client(_port);
   client.Send(MakeRequest("GET /a", kUpgrade));
   RawConnection a = _a.Accept();
   Serve(a, "/a", kSwitch);
   client.ReadUntil("\r\n\r\n");
   // Both directions of the web socket are full now and nobody reads.
   Fill(client);
   Fill(a);
   // Three rounds of 60 ms exceed the write time-out of 100 ms, and yet the connection has to
   // survive.
   for (int i = 0; i < 3; ++i) {
      System::GetTimeoutTicker().Tick();
      std::this_thread::sleep_for(std::chrono::milliseconds(60));
   }
   // Ends one direction only. The client then has to receive everything that was stuck on the way,
   // down to the last bytes.
   shutdown(a.GetSocket(), SHUT_WR);
   EXPECT_TRUE(client.ReadAll().ends_with("ddd"));
}

TEST_F(ProxySvcTest, LastAnswersArriveDuringAnUpload) {
   Start();
   const std::string upload(3'000'000, 'u');
   const std::string length = "Content-Length: 3000000\r\n\r\n";
   const std::string early =
         "HTTP/1.1 413 Too Large\r\nConnection: close\r\nContent-Length: 2\r\n\r\nno";
   for (const bool isReset : {false, true}) {
      RawConnection client(_port);
      client.Send(MakeRequest("POST /a", length));
      RawConnection a = _a.Accept();
      a.ReadUntil("\r\n\r\n");
      // The upload is larger than what the buffers can be relied on to hold, so sending needs a
      // thread of its own while this one plays the back end.
      std::thread sender([&] { client.Send(upload); });
      // Makes sure that the answer comes in the middle of the upload and not before it.
      a.ReadUntil("uuu");
      a.Send(early);
      // Without a reset, the back end ends its answer and goes on reading. With one, it closes
      // while upload data lies unread, which throws the connection away.
      if (!isReset) {
         shutdown(a.GetSocket(), SHUT_WR);
         a.ReadAll();
      }
      a.Close();  // with input unread, this resets
      // Joined before the answer is read: the proxy has to keep taking the upload although no back
      // end wants it, or the client would never finish sending.
      sender.join();
      EXPECT_EQ(early, client.ReadAll()) << isReset;
   }
   RawConnection client(_port);
   client.Send(MakeRequest("POST /none", length));
   // No thread this time. The send returns only if the proxy reads on after it has decided on its
   // 404.
   client.Send(upload);
   EXPECT_TRUE(client.ReadAll().starts_with("HTTP/1.1 404 "));
}

TEST_F(ProxySvcTest, PassesBodiesOnUnchangedAtThePaceOfTheSlower) {
   Start();
   std::string body;
   for (int i = 0; i < 2'000'000; ++i) {
      // The term i * 7 alone repeats every 256 bytes, so a lost or doubled block of that size
      // would go unnoticed. Adding i / 251 makes bytes that are 256 apart differ by 1 or 2.
      body += static_cast<char>(i * 7 + i / 251);
   }
   RawConnection client(_port);
   std::string request = MakeRequest("POST /a", "Transfer-Encoding: chunked\r\n\r\n");
   // The sizes are hexadecimal: 0xab is 171 and 0x1e0000 is 1'966'080, one tiny chunk and one far
   // larger than a buffer. The extension and the trailer have to pass unchanged as well.
   const std::string chunks = "ab;x=\"1\"\r\n" + body.substr(0, 0xab) + "\r\n1e0000\r\n" +
                              body.substr(0, 0x1e0000) + "\r\n0\r\nT: t\r\n\r\n";
   std::thread sender([&] { client.Send(request + chunks); });
   RawConnection a = _a.Accept();
   // Gives the client time to fill everything on the way, so the proxy has to hold it back until
   // the back end reads.
   std::this_thread::sleep_for(std::chrono::milliseconds(50));
   a.ReadUntil("\r\n\r\n");
   // Compared outside of EXPECT_EQ, which would print two megabytes when it fails.
   EXPECT_TRUE(chunks == a.Read(chunks.size()));
   sender.join();
   // Without a length, the end of the connection ends the answer.
   std::thread answering([&] {
      // The interim answer is not the final one; the proxy has to pass on both and to go on until
      // the back end closes.
      a.Send("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\n\r\n" + body);
      a.Close();
   });
   // Now the client is the slower side.
   std::this_thread::sleep_for(std::chrono::milliseconds(50));
   EXPECT_TRUE("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 200 OK\r\n\r\n" + body == client.ReadAll());
   answering.join();
}

TEST_F(ProxySvcTest, SaysWhatItCannotDo) {
   Start();
   const auto add = [&](EndpointSpec* spec) { _proxy->AddEndpoint(spec); };
   using Spec = EndpointSpec;
   // A port on which nobody listens, so connecting fails at once.
   add(new LocalServiceSpec("/down", Spec::Allow, FindFreePort()));
   add(new LocalServiceSpec("/no", Spec::Reject, _a.GetPort()));
   add(new LocalServiceSpec("/s", Spec::Redirect, _a.GetPort()));
   add(new ServerRedirectSpec("/r", Spec::Redirect, "", 81, 307, false));
   add(new ServerRedirectSpec("/odd", Spec::Allow, "h", 81, 301, false));
   add(new WSTunnelSpec("/ws", Spec::Allow, "localhost", _a.GetPort()));
   add(new TicketTunnelSpec("/t/", Spec::Allow, "/tmp/none-%1"));
   // The clients of this test are on the same machine, so without this /s would not redirect them.
   _proxy->SetRedirectLocalClients(true);
   // A ticket with a slash or a backslash is refused, as it could name a pipe elsewhere than the
   // template intends. The bare "GET" makes a request line without a target.
   const struct {
      std::string request, answer;
   } cases[] = {
         {"GET /down", "503 Service Unavailable (Failed to connect to endpoint: "},
         {"GET /no", "403 Forbidden"},
         {"GET /s/x?y", "301 Moved Permanently"},
         {"GET /r", "302 Found"},
         {"GET /odd", "503 Service Unavailable"},
         {"GET /ws", "503 Service Unavailable"},
         {"GET /t/a/b", "400 Bad Request"},
         {"GET /t/a\\b", "400 Bad Request"},
         {"TRACE /a", "501 Not Implemented"},
         {"GET", "400 Bad Request"},
   };
   for (const auto& [request, answer] : cases) {
      const std::string received = Exchange(MakeRequest(request));
      EXPECT_TRUE(received.starts_with("HTTP/1.1 " + answer)) << request << ": " << received;
      // An answer must not show the address of an object in memory.
      EXPECT_EQ(std::string::npos, received.find("0x")) << received;
   }
   // The host is the one from the client's Host field. The port is 443, the usual one for https,
   // and is left out.
   EXPECT_TRUE(Exchange(MakeRequest("GET /s/x?y")).find("\r\nLocation: https://a/s/x?y\r\n") !=
               std::string::npos);
   // An answer to HEAD ends with its head, also when the proxy writes it itself.
   EXPECT_TRUE(Exchange(MakeRequest("HEAD /none")).ends_with("\r\n\r\n"));
}

TEST_F(ProxySvcTest, WarnsOfNothingThatClientsDo) {
   _settings->Set("readTimeoutMs", 100);
   Start();
   _proxy->AddEndpoint(
         MakeRef<LocalTunnelSpec>("/tunnel", EndpointSpec::Allow, _b.GetPort()).Get());
   const CapturedLog log;
   const auto reset = [](RawConnection& client) {
      // Lingering for 0 seconds makes close send a reset instead of an orderly end.
      const linger none{1, 0};
      setsockopt(client.GetSocket(), SOL_SOCKET, SO_LINGER, &none, sizeof none);
      client.Close();
   };
   // Before a request, and amid a head, a body, an answer, a web socket, a tunnel.
   for (const std::string& request :
        {std::string(), std::string("GET /a"), MakeRequest("POST /a", "Content-Length: 9\r\n\r\n"),
         MakeRequest("GET /a"), MakeRequest("GET /a", kUpgrade), MakeRequest("GET /tunnel")}) {
      RawConnection client(_port);
      client.Send(request);
      // A head without its blank line reaches no back end, so there is nothing to accept.
      if (!request.ends_with("\r\n\r\n")) {
         reset(client);
         continue;
      }
      RawConnection backEnd = (request.find("/tunnel") == request.npos ? _a : _b).Accept();
      backEnd.ReadUntil("\r\n\r\n");
      if (request.starts_with("GET")) {
         backEnd.Send(request.find("Upgrade") == request.npos
                            ? "HTTP/1.1 200 OK\r\nContent-Length: 100000000\r\n\r\n"
                            : kSwitch);
         client.ReadUntil("\r\n\r\n");
         // Keeps data under way to the client, so the reset hits the proxy while it is writing.
         Fill(backEnd);
      }
      reset(client);
      char end;
      // Waits until the proxy has dropped the back end, so that what it logs about this client
      // comes before the check at the end.
      EXPECT_GE(0, recv(backEnd.GetSocket(), &end, 1, 0));
   }
   for (const std::string& request :
        {MakeRequest("PROPFIND /a"), MakeRequest("TRACE /a"), MakeRequest("GET /none")}) {
      EXPECT_TRUE(Exchange(request).starts_with("HTTP/1.1 "));
   }
   // "hello" is no hexadecimal chunk size. The proxy gives up on the request without an answer.
   EXPECT_EQ("", Exchange(MakeRequest("POST /a", "Transfer-Encoding: chunked\r\n\r\nhello")));
   const RawConnection idle(_port);
   pollfd end{idle.GetSocket(), POLLIN, 0};
   // A client that never sends anything runs into the read time-out, which is no reason for a
   // warning either.
   EXPECT_TRUE(WaitUntil([&] {
      System::GetTimeoutTicker().Tick();
      return poll(&end, 1, 10) > 0;
   }));
   EXPECT_EQ("", GetWarnings(log));
}

// Each client can cause these warnings as often as it likes.
TEST_F(ProxySvcTest, ABackEndThatIsDownFillsNoLog) {
   Start();
   for (const char* const name : {"/down", "/too"}) {
      _proxy->AddEndpoint(
            MakeRef<LocalServiceSpec>(name, EndpointSpec::Allow, FindFreePort()).Get());
   }
   const CapturedLog log;
   for (int i = 0; i < 20; ++i) {
      // The two take turns, so a log that held back only repetitions of its latest line would
      // still fill up: forty requests fail in these rounds.
      Exchange(MakeRequest(i % 2 == 0 ? "GET /down" : "GET /too"));
      RawConnection client(_port);
      client.Send(MakeRequest("GET /a"));
      // Accepts, reads the request and hangs up without an answer, as the temporary ends here.
      _a.Accept().ReadUntil("\r\n\r\n");
      client.ReadAll();
   }
   const std::string warnings = GetWarnings(log);
   // Two back ends that are down, each with an address of both families, and one that hangs up.
   EXPECT_GE(7, std::count(warnings.begin(), warnings.end(), '\n')) << warnings;
   // Holding lines back must not hide a back end: each of the three has to be named at least once.
   for (const char* const name : {"(/down)", "(/too)", "(/a)"}) {
      EXPECT_NE(std::string::npos, warnings.find(name)) << warnings;
   }
}

TEST_F(ProxySvcTest, RequestsThatCannotBeServedFillNoLog) {
   Start();
   // Above 65'535, so it is no TCP port at all.
   constexpr int kNoPort = 70'000;
   _proxy->AddEndpoint(MakeRef<LocalServiceSpec>("/bad", EndpointSpec::Allow, kNoPort).Get());
   _proxy->AddEndpoint(MakeRef<TicketTunnelSpec>("/t", EndpointSpec::Allow, "/tmp/none-%1").Get());
   const CapturedLog log;
   constexpr int kTimes = 20;
   for (int i = 0; i < kTimes; ++i) {
      for (const char* const line :
           {"GET /bad", "GET /t/1", "GET /none", "GET /a/%2e%2e/b", "TRACE /a", "CONNECT /a"}) {
         EXPECT_TRUE(Exchange(MakeRequest(line)).starts_with("HTTP/1.1 ")) << line;
      }
      EXPECT_TRUE(Exchange("GET /a HTTP/1.1\r\nA: b\nB: c\r\n\r\n").starts_with("HTTP/1.1 400 "));
   }
   // One for each reason.
   std::string lines;
   for (const std::string& line : log.Lines()) {
      // The lines of the thread pool do not depend on these requests and would blur the count.
      if ((line.starts_with("info ") || line.starts_with("warning ")) &&
          line.find(" ThreadPool: ") == line.npos) {
         lines += line + "\n";
      }
   }
   // Seven kinds of request, twenty times each, must leave fewer than twenty lines. So not even
   // one kind may write a line each time.
   EXPECT_GT(kTimes, std::count(lines.begin(), lines.end(), '\n')) << lines;
}

TEST_F(ProxySvcTest, ClosesWhatIsStillConnectingWhenTheClientLeaves) {
   const Ref<LimiterOfOne> limiter = MakeRef<LimiterOfOne>();
   Start(limiter.Get());
   // Nobody answers there: the queue of a listener that never accepts is full.
   RawListener full;
   listen(full.GetSocket(), 0);
   // Takes the only room in that queue, which leaves the proxy's own attempt to connect pending.
   RawConnection waiting(full.GetPort());
   AddLocal("/full", full);
   RawConnection client(_port);
   client.Send(MakeRequest("GET /full"));
   // The place is taken before the connection exists, so a 1 here means that the attempt has
   // begun.
   ASSERT_TRUE(WaitUntil([&] { return limiter->taken == 1; }));
   client.Close();
   // The attempt has to be given up with the client; otherwise the place would stay taken until
   // connecting fails by itself.
   EXPECT_TRUE(WaitUntil([&] { return limiter->taken == 0; }));
}

TEST_F(ProxySvcTest, AHeadHasOneTimeoutForAllOfIt) {
   _settings->Set("readTimeoutMs", 200);
   Start();
   RawConnection client(_port);
   // On a later request too.
   client.Send(MakeRequest("GET /a"));
   RawConnection a = _a.Accept();
   Serve(a, "/a", MakeAnswer("one"));
   client.ReadUntil("one");
   char end;
   int sent = 0;
   // Sends one byte every 20 ms, up to 100 times, which is about two seconds. If each byte started
   // the 200 ms anew, the head could go on for ever. EAGAIN means that the connection is still
   // open and silent.
   for (; sent < 100 && recv(client.GetSocket(), &end, 1, MSG_DONTWAIT) < 0 && errno == EAGAIN;
        ++sent) {
      client.Send("G");
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
   }
   // Ending before the hundredth byte shows that the proxy hung up.
   EXPECT_LT(sent, 100);
}

TEST_F(ProxySvcTest, ForwardsTheCertificateOfAClientThatShowsOne) {
   // The root signs the certificates of the server and the user but not the stranger's. The proxy
   // gets the root as its list, so only the user's certificate can be verified.
   MakeCertificate(_folder, "root", {.subject = "/CN=Root", .authority = true});
   MakeCertificate(_folder, "server", {.issuer = "root"});
   MakeCertificate(_folder, "user", {.issuer = "root"});
   MakeCertificate(_folder, "stranger");
   _settings->Set("clientCAListFile", Path("root.crt"));
   const Ref<Ssl::SSLContext> server = MakeTlsContext(Path("server"));
   // Lets the client recognize the server by its certificate.
   const std::string thumbprint = server->GetKeyStore()->GetCertificate()->GetThumbprint();
   _proxy = StartProxy(_port, nullptr, server.Get(), true);
   AddLocal("/a", _a);
   _proxy->AddEndpoint(
         MakeRef<LocalServiceSpec>("/cert", EndpointSpec::RequestCertificate, _b.GetPort()).Get());
   // Both clients get all four answers; they differ only in what the back end learns about them.
   for (const char* name : {"user", "stranger"}) {
      const Ref<Ssl::SSLContext> context = MakeTlsContext(Path(name));
      Ref<System::TCPClientSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPClientSocket(socket);
      socket->Connect("127.0.0.1", _port);
      Ref<Ssl::SSLStream> client;
      context->CreateSSLStream(socket.Get(), client);
      client->ClientHandshake("", thumbprint);
      // Both at once: the second may not disturb the first one's answer.
      const std::string requests =
            MakeRequest("GET /a") +
            MakeRequest("POST /cert",
                        "X-SSL_Client-Certificate: forged\r\nContent-Length: 4\r\n\r\n"
                        "body") +
            MakeRequest("GET /a") + MakeRequest("GET /cert");
      client->Write(requests.data(), static_cast<int32_t>(requests.size()));
      std::string received;
      // Has to read all along: the proxy asks for the certificate in the middle of the connection,
      // and TLS handles such a request in the course of a read.
      std::thread reader([&] {
         JoinPool();
         char buffer[1000];
         while (!received.ends_with("four")) {
            received.append(buffer, client->Read(buffer, sizeof buffer));
         }
      });
      RawConnection a = _a.Accept();
      Serve(a, "/a", MakeAnswer("one"));
      RawConnection b = _b.Accept();
      const std::string head = b.ReadUntil("\r\n\r\n");
      EXPECT_EQ("body", b.Read(4));
      b.Send(MakeAnswer("two"));
      // The endpoint at /a asks for no certificate, so its back end is not told of one, though the
      // connection has shown it by now.
      EXPECT_EQ(std::string::npos, a.ReadUntil("\r\n\r\n").find("Certificate"));
      a.Send(MakeAnswer("three"));
      // The second request for /cert has to carry the certificate as well.
      const std::string next = b.ReadUntil("\r\n\r\n");
      b.Send(MakeAnswer("four"));
      reader.join();
      EXPECT_EQ(MakeAnswer("one") + MakeAnswer("two") + MakeAnswer("three") + MakeAnswer("four"),
                received);
      const Crypto::Blob* const der = context->GetKeyStore()->GetCertificate()->GetBlob();
      const std::string line = "\r\nX-SSL-Client-Certificate: " +
                               StringUtil::Base64Encode(der->GetData(), der->GetSize()) + "\r\n";
      for (const std::string& request : {head, next}) {
         // The stranger's requests are served too, but without the field, because its certificate
         // could not be verified.
         EXPECT_EQ(name == std::string("user"), request.find(line) != std::string::npos) << request;
      }
      // The client sent a field of nearly the same name, with an underscore. A back end that
      // treats both signs alike would take it for the proxy's own, so it has to be removed.
      EXPECT_EQ(std::string::npos, head.find("forged"));
      EXPECT_NE(std::string::npos, head.find("\r\nX-Forwarded-Proto: https\r\n"));
      client->Close();
   }
}

TEST_F(ProxySvcTest, HangsUpOnOtherMachinesWhoseHandshakeTimedOut) {
   MakeCertificate(_folder, "server");
   // An hour, so that the entry cannot run out during the test.
   _settings->Set("blacklistPeriodMs", 3'600'000);
   _proxy = StartProxy(_port, nullptr, MakeTlsContext(Path("server")).Get(), true);
   for (const bool isLocal : {true, false}) {
      const int from = isLocal ? 1 : 2;
      const CapturedLog log;
      // Connects and never begins a handshake. It stays open, so it is the time-out that ends it.
      const RawConnection silent(_port, from);
      ASSERT_TRUE(WaitUntil([&] {
         System::GetTimeoutTicker().Tick();
         const std::vector<std::string> lines = log.Lines();
         return std::any_of(lines.begin(), lines.end(), [](const std::string& line) {
            // Matches the message for local clients and the one for others, as both contain these
            // words.
            return line.find("SSL Handshake timed out for") != std::string::npos;
         });
      }));
      const RawConnection next(_port, from);
      pollfd end{next.GetSocket(), POLLIN, 0};
      // The local client must still be connected and silent after 50 ms, while the other one has
      // to be hung up on. The 60 seconds are only an upper limit; poll returns as soon as that
      // happens.
      EXPECT_EQ(isLocal ? 0 : 1, poll(&end, 1, isLocal ? 50 : 60'000));
   }
}

TEST_F(ProxySvcTest, ReachesBackEndsOverTls) {
   MakeCertificate(_folder, "server");
   const Ref<Ssl::SSLContext> context = MakeTlsContext(Path("server"));
   int securePort = 0;
   // A second proxy plays the back end over TLS and passes what it gets on to `_a` in plain text,
   // where the test can read it.
   const Ref<ProxySvc> secure = StartProxy(securePort, nullptr, context.Get(), true);
   secure->AddEndpoint(MakeRef<LocalServiceSpec>("/", EndpointSpec::Allow, _a.GetPort()).Get());
   // Here the context is for back ends alone; the clients come without TLS.
   _proxy = StartProxy(_port, nullptr, context.Get(), false);
   const std::string thumbprint = context->GetKeyStore()->GetCertificate()->GetThumbprint();
   const auto add = [&](const std::string& name, const std::string& expected) {
      _proxy->AddEndpoint(MakeRef<SSLRemoteServiceSpec>(name, EndpointSpec::Allow, "localhost",
                                                        securePort, "/", true, expected)
                                .Get());
   };
   add("/s", thumbprint);
   // Changes the first digit into one that is certainly different: a 0 becomes a 1 and anything
   // else a 0.
   add("/wrong", (thumbprint[0] == '0' ? "1" : "0") + thumbprint.substr(1));
   add("/trusted", "");
   EXPECT_TRUE(Exchange(MakeRequest("GET /wrong")).starts_with("HTTP/1.1 503 "));
   // Fails only because the certificate is not trusted yet; the same path succeeds once it is.
   EXPECT_TRUE(Exchange(MakeRequest("GET /trusted")).starts_with("HTTP/1.1 503 "));
   // The proxy trusts whom the context given to it does.
   context->LoadVerifyLocations(Path("server.crt"), "");
   RawConnection client(_port);
   client.Send(MakeRequest("GET /trusted"));
   RawConnection trusted = _a.Accept();
   // The endpoint's own path takes the place of its namespace: /trusted arrives as /, and /s/ws
   // below as /ws.
   Serve(trusted, "/", MakeAnswer("one"));
   EXPECT_EQ(MakeAnswer("one"), client.ReadUntil("one"));
   client.Send(MakeRequest("GET /s/ws", kUpgrade));
   RawConnection a = _a.Accept();
   Serve(a, "/ws", std::string(kSwitch) + "first");
   EXPECT_EQ(std::string(kSwitch) + "first", client.ReadUntil("first"));
   client.Send("ping");
   EXPECT_EQ("ping", a.ReadUntil("ping"));
   a.Send("pong");
   a.Close();
   EXPECT_EQ("pong", client.ReadAll());
   // The fixture stops only its own proxy, so this one has to be stopped here.
   secure->Stop();
}

TEST_F(ProxySvcTest, StopsAcceptingWhenItCannotGoOn) {
   Ref<System::TCPServerSocket> socket;
   System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
   _port = FindFreePort();
   socket->Bind("127.0.0.1", _port);
   // Goes through the public function, and `socket` stays in reach so that the test can close it
   // without the proxy's knowledge.
   _proxy = CreateReverseHttpProxy(nullptr, socket.Get(), nullptr, 443, false, nullptr);
   const CapturedLog log;
   const auto countFailures = [&] {
      const std::vector<std::string> lines = log.Lines();
      return std::count_if(lines.begin(), lines.end(), [](const std::string& line) {
         return line.starts_with("warning ") &&
                line.find("Accept on client connection failed") != std::string::npos;
      });
   };
   _proxy->Start();
   // Asks for a second accept while the first is pending. That one fails, which makes the one
   // warning awaited below, while the first goes on and serves the request after it.
   _proxy->Start();
   ASSERT_TRUE(WaitUntil([&] { return countFailures() == 1; }));
   EXPECT_TRUE(Exchange(MakeRequest("GET /")).starts_with("HTTP/1.1 404 "));
   // Not closed by Stop, so the proxy still holds the socket and logs a warning instead of a quiet
   // line.
   socket->Close();
   ASSERT_TRUE(WaitUntil([&] { return countFailures() == 2; }));
   std::this_thread::sleep_for(std::chrono::milliseconds(150));  // longer than before a new try
   // A third failure would mean that the proxy keeps trying on a socket that is closed for good.
   EXPECT_EQ(2, countFailures());
}

TEST(ProxySettings, MustFitEachOther) {
   Ref<Service::Config> config;
   Service::CreateScratchConfig(config);
   Ref<Service::Config::View> root;
   config->GetRootView(root);
   const struct {
      std::string key, value;
   } cases[] = {{"bufferInitSize", "0"},
                {"bufferInitSize", "70000"},
                {"bufferGrowRatio", "1.0"},
                {"uriMaxDistensionSize", "-1"},
                {"uriMaxDistensionSize", "70000"}};
   int number = 0;
   for (const auto& [key, value] : cases) {
      // Each case has a view of its own, so a bad value from an earlier one cannot be what makes
      // this one throw.
      const std::string name = "case" + std::to_string(++number);
      root->Set(name + "/" + key, value);
      Ref<Service::Config::View> view;
      config->GetView(name, view);
      EXPECT_THROW(ReadProxySettings(view.Get()), InvalidArgumentException) << key << value;
   }
   // Without a view the defaults apply, and they have to pass the same checks.
   EXPECT_EQ(8192, ReadProxySettings(nullptr).bufferInitSize);
}

}  // namespace
