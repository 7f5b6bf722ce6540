/*
 * The tests run TLS streams against each other over real TCP connections on the loopback address,
 * with certificates made afresh in a folder. Connect makes the plain pair, Wrap puts TLS over it
 * and Handshake secures it, in this order; ConnectSecurely does all three and puts a new pair in
 * the place of the old one. Asynchronous calls are turned into futures of text, where an empty
 * text stands for success. After the handshake, a request for the client's certificate gets on
 * only through reads and writes, so tests that await one keep some going at both ends. Time-outs
 * are brought about by moving the ticker by hand.
 */
#include "tarvex/ssl/ssl_stream.h"

#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/resource.h>

#include <boost/asio/ssl/context.hpp>
#include <future>
#include <random>
#include <thread>

#include "tarvex/core/system_factory.h"
#include "tarvex/lib/ssl/crypto_library.h"
#include "tarvex/lib/ssl/library_contexts.h"
#include "tarvex/ssl/ssl_context.h"
#include "tarvex/ssl/ssl_exceptions.h"
#include "tarvex/ssl/tls_engine.h"
#include "tarvex/stream/generic_stream.h"
#include "tarvex/stream/stream_control.h"
#include "tarvex/stream/timeout_ticker.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/certificates.h"
#include "tarvex/testing/descriptors.h"
#include "tarvex/testing/folder.h"
#include "tarvex/testing/free_port.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/tls_context.h"
#include "tarvex/testing/wait_until.h"

namespace Tarvex::Ssl {
namespace {

using System::Stream;

// Success has no exception and gives an empty text, so two results can be added up and compared
// with "" in one check.
std::string What(const Exception* error) {
   return error ? error->what() : "";
}

// The two ends of a TCP connection, with TLS over them.
class SslStreamTest : public FolderTest {
protected:
   SslStreamTest() {
      JoinPool();
      MakeCertificate(_folder, "root", {.subject = "/CN=Root", .authority = true});
      MakeCertificate(_folder, "a.test",
                      {.issuer = "root", .extensions = {"subjectAltName=DNS:a.test"}});
      MakeCertificate(_folder, "user", {.subject = "/CN=User", .issuer = "root"});
      TrustCertificate(Path("trusted"), Path("root.crt"));
      // The variable holds for the whole process. Overwriting it here gives each test its own
      // folder, even after a test that has unset it.
      setenv("SSL_CERT_DIR", Path("trusted").c_str(), 1);
      _serverContext = MakeTlsContext(Path("a.test"));
      _clientContext = MakeTlsContext(Path("user"));
      System::GetSystemFactorySafe()->CreateTCPServerSocket(_listener);
      _port = FindFreePort();
      _listener->Bind("127.0.0.1", _port);
   }
   ~SslStreamTest() override { _listener->Close(); }

   // One thread can connect first and accept after that, because the system itself completes a
   // connection to a listening socket and queues it until it is accepted.
   void Connect() {
      Ref<System::TCPClientSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPClientSocket(socket);
      socket->Connect("127.0.0.1", _port);
      _plainClient = socket;
      _listener->Accept(_plainServer);
   }
   // No byte is sent yet. The contexts are read at this point, so a test that wants another one
   // assigns it before. The plain ends may be TLS streams themselves.
   void Wrap() {
      _clientContext->CreateSSLStream(_plainClient.Get(), _client);
      _serverContext->CreateSSLStream(_plainServer.Get(), _server);
   }
   // The server's part has to be under way first, since the client's call blocks until the server
   // has answered. A failure of the client throws and leaves the server's result unread. The
   // assertion ends only this helper, not the test that calls it.
   void Handshake() {
      auto served = Served();
      _client->ClientHandshake("a.test", "");
      ASSERT_EQ(served.get(), "");
   }
   void ConnectSecurely() {
      Connect();
      Wrap();
      Handshake();
   }

   // A completion and the text of its exception.
   static std::pair<SSLStream::HandshakeCallback, std::future<std::string>> Expect() {
      // The promise is shared with the callback, which may run long after this function has
      // returned. A promise takes one value, so a second completion would throw instead of passing
      // unnoticed.
      const auto ended = std::make_shared<std::promise<std::string>>();
      return {[ended](Exception* error) { ended->set_value(What(error)); }, ended->get_future()};
   }
   // Returns while the handshake is still open; the future is ready once it has succeeded or
   // failed.
   std::future<std::string> Served() {
      auto [callback, ended] = Expect();
      _server->AsyncServerHandshake(callback);
      // A name from a structured binding is not moved by a plain return, and a future cannot be
      // copied.
      return std::move(ended);
   }
   // What was read, or the exception's text.
   static std::future<std::string> Read(Stream* stream, int32_t length = 4096) {
      const auto ended = std::make_shared<std::promise<std::string>>();
      // The completion holds the buffer too, so a test may drop the future of a read that is still
      // pending. The end of the stream and a read of length 0 both come out as an empty text.
      const auto buffer = std::make_shared<std::string>(length, '\0');
      stream->AsyncRead(buffer->data(), length,
                        [ended, buffer](Stream*, Exception* error, int32_t read) {
                           ended->set_value(error ? What(error) : buffer->substr(0, read));
                        });
      return ended->get_future();
   }
   // Only the address of the data is passed on, so the caller's string has to live until the
   // future is ready; a temporary would not.
   static std::future<std::string> Write(Stream* stream, const std::string& data) {
      const auto ended = std::make_shared<std::promise<std::string>>();
      stream->AsyncWrite(data.data(), static_cast<int32_t>(data.size()),
                         [ended](Stream*, Exception* error) { ended->set_value(What(error)); });
      return ended->get_future();
   }
   // May return more than was asked for, as a part can have up to 100,000 bytes, and less when the
   // stream ends. The text of an exception is added like data, and then shows as a difference from
   // what was expected.
   static std::string ReadAll(Stream* stream, size_t length) {
      std::string all;
      while (all.size() < length) {
         const std::string part = Read(stream, 100'000).get();
         if (part.empty()) {
            break;
         }
         all += part;
      }
      return all;
   }
   // The pointer belongs to `peer` and is good only as long as the caller keeps that. It is null
   // when the other end has shown no certificate, which is why tests assert it before they use it.
   static System::SSLBindingInfo* GetPeer(Stream* stream, Ref<System::BindingInfo>& peer) {
      Ref<System::BindingInfo> local;
      EXPECT_TRUE(stream->GetNativeObject(typeid(System::SSLBindingInfo), local, peer));
      EXPECT_TRUE(local);
      return dynamic_cast<System::SSLBindingInfo*>(peer.Get());
   }

   Ref<SSLContext> _serverContext, _clientContext;
   Ref<System::TCPServerSocket> _listener;
   int32_t _port = 0;
   Ref<Stream> _plainClient, _plainServer;
   Ref<SSLStream> _client, _server;
};

TEST_F(SslStreamTest, MovesBytesBothWaysAtOnceToTheEnd) {
   ConnectSecurely();
   Ref<System::BindingInfo> peer;
   ASSERT_TRUE(GetPeer(_client.Get(), peer));
   EXPECT_TRUE(GetPeer(_client.Get(), peer)->IsTrustedAndHostMatched());
   // In this handshake the server has not asked for a certificate, so it has nothing to tell about
   // the client.
   EXPECT_FALSE(GetPeer(_server.Get(), peer));
   Ref<System::BindingInfo> local;
   // This kind is not TLS's own, so the answer has to come from the stream below.
   EXPECT_TRUE(_client->GetNativeObject(typeid(System::TCPBindingInfo), local, peer));
   EXPECT_EQ(peer->ToString(), "<TCP '127.0.0.1 : " + std::to_string(_port) + "'>");

   std::string question(6'000'000, 'q');
   std::string answer(6'000'000, 'a');
   // Marks make a lost, doubled or swapped block visible among equal letters. As 997 is odd, the
   // low byte of the position takes all 256 values before it repeats: 0, then 229 at 997, then 202
   // at 1994, and so on for 255,232 bytes.
   for (size_t i = 0; i < question.size(); i += 997) {
      question[i] = answer[i] = static_cast<char>(i);
   }
   // Both writes start before anybody reads, so neither end may make its reading wait until its
   // own write is done.
   auto asked = Write(_client.Get(), question);
   auto answered = Write(_server.Get(), answer);
   // A thread that a test starts calls JoinPool before it uses a stream, as the constructor does
   // for the thread of the test.
   auto received = std::async(std::launch::async, [&] {
      JoinPool();
      return ReadAll(_server.Get(), question.size());
   });
   // Comparing inside EXPECT_TRUE keeps a failure from printing megabytes.
   EXPECT_TRUE(ReadAll(_client.Get(), answer.size()) == answer);
   EXPECT_TRUE(received.get() == question);
   EXPECT_EQ(asked.get() + answered.get(), "");

   // The end of one direction leaves the other open.
   EXPECT_TRUE(System::EndSending(_client.Get()));
   EXPECT_EQ(Read(_server.Get()).get(), "");
   _server->Write("late", 4);
   char buffer[10];
   EXPECT_EQ(_client->Read(buffer, sizeof buffer), 4);
   _server->Close();
   // An orderly close by the peer is a read of 0 bytes and no exception.
   EXPECT_EQ(_client->Read(buffer, sizeof buffer), 0);
}

TEST_F(SslStreamTest, AReadOfNothingSeesWhatTheEngineHolds) {
   ConnectSecurely();
   // A read of length 0 takes nothing and completes when there is something to read, so it must
   // still be pending at the next line.
   auto readable = Read(_server.Get(), 0);
   EXPECT_FALSE(System::HasInput(_server.Get()));
   _client->Write("one", 3);
   EXPECT_EQ(readable.get(), "");
   EXPECT_TRUE(System::HasInput(_server.Get()));
   // TLS decrypts a record as a whole: for this one byte all three are taken from the socket, and
   // "ne" stays in the engine. Whoever asked only the socket would now wait for input that is
   // already there.
   EXPECT_EQ(Read(_server.Get(), 1).get(), "o");
   // The rest has left the socket.
   EXPECT_EQ(Read(_server.Get(), 0).get(), "");
   EXPECT_EQ(Read(_server.Get()).get(), "ne");
   EXPECT_FALSE(System::HasInput(_server.Get()));
}

TEST_F(SslStreamTest, TellsHowAHandshakeFailed) {
   Connect();
   Wrap();
   // An empty host name is refused before the connection is touched, so the same streams can still
   // go through the handshake below.
   EXPECT_THROW(_client->ClientHandshake("", ""), InvalidArgumentException);
   auto served = Served();
   try {
      // The server's certificate is for a.test, and the exception has to carry the name asked for,
      // the certificate seen and the reason.
      _client->ClientHandshake("b.test", "");
      ADD_FAILURE();
   } catch (const SSLVerifyException& exception) {
      EXPECT_EQ(exception.GetExpectedPeerName(), "b.test");
      EXPECT_TRUE(exception.GetPeerCertificate());
      EXPECT_NE(exception.GetProblemText().find("Host name does not match"), std::string::npos);
   }
   // The client has given up, so the server's handshake must end with an error too and not wait
   // on.
   EXPECT_NE(served.get(), "");

   // The peer goes amid the handshake, which is the end of a stream only later.
   Connect();
   // Only the server's end gets TLS. The client's stays plain and silent, so the handshake is open
   // for as long as the test needs.
   _serverContext->CreateSSLStream(_plainServer.Get(), _server);
   served = Served();
   // A read amid the handshake is refused at once, and the handshake goes on regardless.
   EXPECT_EQ(Read(_server.Get()).get(), "Operation is already in progress");
   _plainClient->Close();
   EXPECT_EQ(served.get(),
             "SSL Exception: short read: The connection was closed by the remote end during "
             "handshake.");

   // The peer says nothing.
   Connect();
   _serverContext->CreateSSLStream(_plainServer.Get(), _server);
   // The callback may refer to this local because the test waits for the result before it leaves.
   std::promise<bool> timedOut;
   _server->AsyncServerHandshake([&](Exception* error) {
      // On success the pointer is null and the cast gives null, so a handshake that ended well
      // would count as false.
      timedOut.set_value(dynamic_cast<SSLHandshakeTimeoutException*>(error) != nullptr);
   });
   // Nobody waits for real time: five ticks are more than enough for the time-out of a silent
   // handshake to run out.
   for (int tick = 0; tick < 5; ++tick) {
      System::GetTimeoutTicker().Tick();
   }
   EXPECT_TRUE(timedOut.get_future().get());
}

// On the threads for I/O, or among the work that comes from there, they would hold up everybody.
TEST_F(SslStreamTest, HandshakesComputeTheirKeysInAQueueOfTheirOwn) {
   // The watcher goes to the library as a plain function pointer and can capture nothing, hence
   // statics. They are atomic because both ends report from their own threads, and are reset since
   // they outlive one run of the test.
   static std::atomic<int> there, elsewhere;
   there = elsewhere = 0;
   // The library calls this at each change of state. The three states are the server writing its
   // key exchange, the server reading the client's, and the client writing its own. Such messages
   // exist up to TLS 1.2, and one full handshake passes each of them once, so the sum of both
   // counters is 3.
   constexpr auto kWatch = [](const SSL* connection, int event, int) {
      const OSSL_HANDSHAKE_STATE state = SSL_get_state(connection);
      if (event & SSL_CB_LOOP && (state == TLS_ST_SW_KEY_EXCH || state == TLS_ST_SR_KEY_EXCH ||
                                  state == TLS_ST_CW_KEY_EXCH)) {
         const std::string queue = System::GetThreadPool()->GetCurrentWorkQueue()->GetName();
         ++(queue == "tarvexTlsHandshakeQueue" ? there : elsewhere);
      }
   };
   for (const auto& context : {_clientContext, _serverContext}) {
      SSL_CTX_set_info_callback(Asio::GetAsioSslContext(context.Get())->native_handle(), kWatch);
   }
   Connect();
   Wrap();
   auto served = Served();
   auto [callback, connected] = Expect();
   // Unlike in Handshake, no thread blocks for the client here, so both ends complete through
   // callbacks.
   _client->AsyncClientHandshake("a.test", "", callback);
   EXPECT_EQ(connected.get() + served.get(), "");
   EXPECT_EQ(there, 3);
   EXPECT_EQ(elsewhere, 0);
}

// They use contexts of the crypto library that are not the same.
TEST_F(SslStreamTest, HandshakesAtOnceShowAndTrustWhatOneAloneWould) {
   // Now the root is trusted only through SetVerifyLocations, and only while the client's context
   // is made. The locations are emptied straight after, so the handshakes below show that the
   // context has kept what was set at its making.
   unsetenv("SSL_CERT_DIR");
   SetVerifyLocations(Path("root.crt"), "");
   const Ref<SSLContext> client = _clientContext = MakeTlsContext(Path("user"));
   SetVerifyLocations("", "");
   Connect();
   Wrap();
   // These references keep the first pair alive while the loop replaces the members. Its client
   // says nothing, so the server's handshake stays open beside all the others.
   const auto waiting = std::pair(_client, _server);
   auto served = Served();
   // With the one that is waiting, this makes one more handshake than there are library contexts.
   for (size_t i = 0; i < kSSLLibraryContexts; ++i) {
      ConnectSecurely();
      Ref<System::BindingInfo> peer;
      ASSERT_TRUE(GetPeer(_client.Get(), peer));
      EXPECT_TRUE(GetPeer(_client.Get(), peer)->IsTrustedAndHostMatched());
      auto [done, isDone] = Expect();
      _server->AsyncRenegotiate("", {}, done);
      // The request travels to the client and the answer back only while both ends read. No data
      // comes, so the two futures are dropped without a look; such a future does not block when it
      // goes.
      auto read = Read(_client.Get());
      auto answer = Read(_server.Get());
      EXPECT_EQ(isDone.get(), "");
      ASSERT_TRUE(GetPeer(_server.Get(), peer));
      // The client has now been asked, so the certificate that its first handshake did not show is
      // there.
      EXPECT_EQ(GetPeer(_server.Get(), peer)->GetSubject(), "/CN=User");
   }
   // What a host changes counts for all.
   SSL_CTX_set_max_proto_version(Asio::GetAsioSslContext(client.Get())->native_handle(),
                                 TLS1_1_VERSION);
   Connect();
   Wrap();
   // With TLS 1.1 as the highest version no handshake succeeds. One would if the limit, set
   // through a single handle, had not reached the library context that serves this connection.
   EXPECT_THROW(Handshake(), Exception);
}

TEST_F(SslStreamTest, AHandshakeEndsOnceWheneverAnEndCloses) {
   const size_t descriptors = CountDescriptors();
   // Seeded by default, so each run draws the same delays; what they meet still varies with the
   // threads.
   std::minstd_rand random;
   for (int i = 0; i < 200; ++i) {
      Connect();
      Wrap();
      auto served = Served();
      auto [callback, connected] = Expect();
      _client->AsyncClientHandshake("a.test", "", callback);
      // Between 0 and 1999 microseconds, so that the close falls before, into or after the
      // handshake.
      std::this_thread::sleep_for(std::chrono::microseconds(random() % 2000));
      (i % 2 ? _client : _server)->Close();
      // Either result is fine, success or error. What counts is that both completions come, as a
      // missing one would hang here.
      served.get();
      connected.get();
      _client->Close();
      _server->Close();
   }
   // Other threads may still hold the last references for a moment, so the number is awaited and
   // not compared at once.
   EXPECT_TRUE(WaitUntil([&] { return CountDescriptors() <= descriptors; }));
}

TEST_F(SslStreamTest, OnlyAnOrderlyCloseTellsThePeerThatItHasAll) {
   // Reads from the I/O object beneath the stream, because the stream itself makes a plain end of
   // both cases and so hides the difference.
   const auto getEnd = [](const Ref<SSLStream>& stream) {
      char byte;
      boost::system::error_code end;
      dynamic_cast<System::GenericStream&>(*stream).GetIoObject()->ReadSome({&byte, 1}, end);
      return end;
   };
   ConnectSecurely();
   // An orderly close sends TLS's own farewell first, which the other end sees as eof.
   _client->Close();
   EXPECT_EQ(getEnd(_server), boost::asio::error::eof);

   ConnectSecurely();
   _client->SetReadTimeout(0, 7, nullptr);
   auto read = Read(_client.Get());
   // The time-out closes the connection without that farewell, so the server's end reports a short
   // read: what it has got may not be everything.
   System::GetTimeoutTicker().Tick();
   EXPECT_TRUE(read.get().starts_with("Operation timed out: Stream: <SSL(<io_obj"));
   EXPECT_EQ(getEnd(_server), GetShortReadError());
   // Many peers end like this, so to a stream it is an end too.
   EXPECT_EQ(Read(_server.Get()).get(), "");
}

TEST_F(SslStreamTest, ClosesAtOnceTowardsAPeerThatNeverReads) {
   ConnectSecurely();
   // Far more than the sockets take in while the client reads nothing, so the write is still
   // pending after 50 milliseconds. Close must not wait for it to drain, and has to end the
   // pending read as well.
   const std::string much(30'000'000, 'x');
   auto written = Write(_server.Get(), much);
   auto read = Read(_server.Get());
   EXPECT_EQ(written.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
   _server->Close();
   EXPECT_EQ(written.get(), "Operation was canceled");
   EXPECT_EQ(read.get(), "Operation was canceled");
}

TEST_F(SslStreamTest, AsksForACertificateAmidTraffic) {
   MakeCertificate(_folder, "stranger", {.subject = "/CN=Stranger", .authority = true});
   const std::string much(3'000'000, 'x');
   // The client sends one letter only, so wherever a part begins or ends it can be checked without
   // knowing its place in the whole.
   const std::string question(20'000, 'y');
   ConnectSecurely();
   // What the client says all the time.
   std::atomic<bool> isOver{false};
   std::atomic<size_t> sent{0};
   auto sending = std::async(std::launch::async, [&] {
      JoinPool();
      // `sent` grows only after a write has returned, so it is final once this thread has been
      // joined.
      for (; !isOver; sent += question.size()) {
         _client->Write(question.data(), static_cast<int32_t>(question.size()));
      }
      EXPECT_TRUE(System::EndSending(_client.Get()));
   });
   size_t received = 0;
   const auto receive = [&] {
      const std::string part = Read(_server.Get(), 100'000).get();
      // The text of an exception would differ from a row of the same length, so errors fail here
      // too.
      EXPECT_EQ(part, std::string(part.size(), 'y'));
      received += part.size();
      return !part.empty();
   };
   // The client's certificate comes from the root. It is trusted with the context's own
   // authorities and with root.crt, but not with the stranger's. The last case repeats the first,
   // to show that a request's authority does not outlast that request.
   const struct {
      std::string authority;
      bool trusted;
   } cases[] = {{"", true}, {Path("root.crt"), true}, {Path("stranger.crt"), false}, {"", true}};
   for (const auto& [authority, trusted] : cases) {
      // Half written: what the handshake sends must not meet it.
      auto written = Write(_server.Get(), much);
      auto [ready, isReady] = Expect();
      auto [done, isDone] = Expect();
      _server->AsyncRenegotiate(authority, ready, done);
      // The request is out although the big write is unfinished and the thread that reads at the
      // client has not started.
      EXPECT_EQ(isReady.get(), "");
      auto all = std::async(std::launch::async, [&] {
         JoinPool();
         return ReadAll(_client.Get(), much.size() + 3);  // the request may lie before the last
      });
      // The client's answer lies among its data, so the server has to go on reading until the
      // handshake is done. The client sends all the time, so no read waits for long.
      do {
         EXPECT_TRUE(receive());
      } while (isDone.wait_for(std::chrono::seconds(0)) != std::future_status::ready);
      EXPECT_EQ(isDone.get(), "");
      EXPECT_EQ(written.get(), "");
      // These three bytes follow the handshake. The client's reader wants 3,000,003 bytes and so
      // reads on past everything that belongs to the handshake.
      _server->Write("yes", 3);
      EXPECT_TRUE(all.get() == much + "yes");
      Ref<System::BindingInfo> peer;
      ASSERT_TRUE(GetPeer(_server.Get(), peer));
      EXPECT_EQ(GetPeer(_server.Get(), peer)->GetSubject(), "/CN=User");
      EXPECT_EQ(GetPeer(_server.Get(), peer)->IsTrusted(), trusted) << authority;
   }
   isOver = true;
   // The client notices the flag after the write it is in and then ends its direction, so what is
   // under way must be read to the end before the thread can be joined.
   while (receive()) {
   }
   sending.get();
   // Equal sums mean that no handshake has swallowed or doubled a byte of the traffic around it.
   EXPECT_EQ(received, sent);
}

// Who writes first and reads then must not wait for its own reading.
TEST_F(SslStreamTest, AWriteCarriesTheHandshakeThroughWhatNobodyReads) {
   ConnectSecurely();
   auto [done, isDone] = Expect();
   _server->AsyncRenegotiate("", {}, done);
   const std::string answer(300'000, 'x');
   auto written = Write(_server.Get(), answer);
   EXPECT_EQ(Read(_client.Get(), 1).get(), "x");  // has met the request
   auto asked = Read(_server.Get());
   // To finish the handshake this write must read what the server sends, and nearly 300,000 bytes
   // of the answer lie in the way. Nobody takes them, so they are kept for a later read.
   _client->Write("question", 8);
   EXPECT_EQ(asked.get(), "question");
   EXPECT_EQ(isDone.get(), "");
   EXPECT_EQ(written.get(), "");
   // Bytes kept in this way count as input, and come out in order after the one already read.
   EXPECT_TRUE(System::HasInput(_client.Get()));
   EXPECT_EQ(ReadAll(_client.Get(), answer.size() - 1), answer.substr(1));
   EXPECT_FALSE(System::HasInput(_client.Get()));
}

// More than is kept: then the write waits, for a reader or for the end.
TEST_F(SslStreamTest, AWriteAmidTheHandshakeWaitsForAReaderOfMuch) {
   const std::string text = "question";
   for (const bool isRead : {true, false}) {
      ConnectSecurely();
      auto [done, isDone] = Expect();
      _server->AsyncRenegotiate("", {}, done);
      // With 300,000 bytes the rest was kept and the write went through; 9,000,000 are beyond what
      // is kept.
      const std::string answer(9'000'000, 'x');
      // The server reads nothing, so the handshake stays where it is.
      auto written = Write(_server.Get(), answer);
      EXPECT_EQ(Read(_client.Get(), 1).get(), "x");
      auto question = Write(_client.Get(), text);
      EXPECT_EQ(question.wait_for(std::chrono::milliseconds(100)), std::future_status::timeout);
      if (isRead) {
         // Reading makes room again, the handshake gets on, and the write that waited ends well.
         EXPECT_TRUE(ReadAll(_client.Get(), answer.size() - 1) == answer.substr(1));
         EXPECT_EQ(Read(_server.Get()).get(), text);
         EXPECT_EQ(question.get() + isDone.get(), "");
      } else {
         // Without a reader only closing can free the write, and it must do so with an error
         // instead of leaving it pending.
         _client->Close();
         EXPECT_EQ(question.get(), "Operation was canceled");
         _server->Close();
      }
      // The result differs between the two cases and is not judged, but the write must have ended
      // before the text it sends goes.
      written.get();
   }
}

TEST_F(SslStreamTest, TwoWhoAskForTheCertificateDoSoInTurn) {
   ConnectSecurely();
   // One pending read at each end carries all sixty handshakes, since no data comes that would
   // complete it.
   auto read = Read(_client.Get());
   auto answers = Read(_server.Get());
   std::atomic<int> answered{0};
   const auto ask = [&] {
      JoinPool();
      // The count goes up only on success. Who finds the other's request still open is refused and
      // simply tries again.
      for (int i = 0; i < 30;) {
         auto [done, isDone] = Expect();
         _server->AsyncRenegotiate("", {}, done);
         const std::string result = isDone.get();
         if (result != "Operation is already in progress") {
            Ref<System::BindingInfo> peer;
            // An assertion in a lambda ends only the lambda. The total at the end would then fall
            // short of 60.
            ASSERT_EQ(result, "");
            ASSERT_TRUE(GetPeer(_server.Get(), peer));
            ++answered;
            ++i;
         }
      }
   };
   auto other = std::async(std::launch::async, ask);
   ask();
   other.get();
   EXPECT_EQ(answered, 60);
}

TEST_F(SslStreamTest, ATimeoutSetAmidTheHandshakeIsForTheReads) {
   Connect();
   Wrap();
   auto [callback, connected] = Expect();
   _client->AsyncClientHandshake("a.test", "", callback);
   _client->SetReadTimeout(0, 7, nullptr);
   // No server has started its part yet, so the handshake is certainly still open at this tick. It
   // must survive, although a read with this time-out would not.
   System::GetTimeoutTicker().Tick();
   auto served = Served();
   EXPECT_EQ(connected.get(), "");
   EXPECT_EQ(served.get(), "");
   auto read = Read(_client.Get());
   // Now a read is pending, and a single tick is enough to end it.
   System::GetTimeoutTicker().Tick();
   EXPECT_TRUE(read.get().starts_with("Operation timed out"));
}

TEST_F(SslStreamTest, AServerWithAuthoritiesTrustsNoClientsOfOthers) {
   MakeCertificate(_folder, "stranger", {.subject = "/CN=Stranger", .authority = true});
   const auto serves = [this](const char* trusted, const char* loaded) {
      std::vector<Ref<Crypto::Certificate>> authorities;
      if (trusted) {
         Crypto::CreateCertificate(Path(trusted), "", authorities.emplace_back());
      }
      // Taken from the context that is replaced a few lines below, and so used only before that.
      const Crypto::KeyStore* own = _serverContext->GetKeyStore();
      Ref<Crypto::KeyStore> store;
      Crypto::CreateKeyStore(own->GetPrivateKey(), own->GetCertificate(), authorities, store);
      // With `true` the server asks for the client's certificate in the first handshake already;
      // otherwise there would be no peer to look at.
      CreateSSLContext(store.Get(), true, _serverContext);
      if (loaded) {
         _serverContext->LoadVerifyLocations(Path(loaded), "");
      }
      ConnectSecurely();
      Ref<System::BindingInfo> peer;
      return GetPeer(_server.Get(), peer)->IsTrusted();
   };
   EXPECT_TRUE(serves(nullptr, nullptr));  // the system's
   EXPECT_TRUE(serves("root.crt", nullptr));
   // An authority that is named, in the key store or by a file, takes the place of the system's.
   // The client's root, trusted in the first case, no longer counts.
   EXPECT_FALSE(serves("stranger.crt", nullptr));
   EXPECT_FALSE(serves(nullptr, "stranger.crt"));
}

// Whoever is revoked stays out, and nobody else is shut out, whatever happens to the files.
TEST_F(SslStreamTest, RevocationListsCountAsTheyLieThereAtTheHandshake) {
   MakeCertificate(_folder, "leaver", {.subject = "/CN=Leaver", .issuer = "root"});
   MakeCertificate(_folder, "other", {.subject = "/CN=Other", .authority = true});
   // Bears the root's name but has a key of its own, so only the signature tells its lists from
   // the root's.
   MakeCertificate(_folder, "forger", {.subject = "/CN=Root", .authority = true});
   MakeRevocationList(_folder, "first", "root", {}, "20200101000000Z");
   MakeRevocationList(_folder, "second", "root", {"leaver"}, "20210101000000Z");
   MakeRevocationList(_folder, "third", "root", {}, "20220101000000Z");
   MakeRevocationList(_folder, "expired", "root", {"user"}, "20230101000000Z", "20230102000000Z");
   MakeRevocationList(_folder, "future", "root", {"user"}, "20980101000000Z");
   MakeRevocationList(_folder, "others", "other", {}, "20240101000000Z");
   MakeRevocationList(_folder, "forged", "forger", {}, "20240101000000Z");
   // What has changed since a full list.
   constexpr char kDelta[] = "deltaCRL=critical,DER:020101";
   MakeRevocationList(_folder, "unchanged", "root", {}, "20210601000000Z", "20990101000000Z",
                      kDelta);
   MakeRevocationList(_folder, "changed", "root", {"leaver"}, "20220601000000Z", "20220602000000Z",
                      kDelta);
   MakeRevocationList(_folder, "later", "root", {}, "20220615000000Z", "20990101000000Z",
                      "deltaCRL=critical,DER:020102");
   MakeRevocationList(_folder, "fourth", "root", {}, "20220701000000Z");
   const Ref<SSLContext> user = MakeTlsContext(Path("user"));
   const Ref<SSLContext> leaver = MakeTlsContext(Path("leaver"));
   // The order matters: the first list shuts the leaver out, and none of the following may let him
   // in again. Broken, empty, foreign, forged and older lists leave what is known as it was. The
   // expired list and the one dated ahead name the user instead, who must stay trusted because
   // neither is in force.
   const std::pair<const char*, std::string> steps[] = {
         {"revoked", Content("second")},
         {"with a newer list of changes", Content("second") + Content("unchanged")},
         {"half", Content("third").substr(0, 150)},
         {"empty", ""},
         {"another authority's", Content("others")},
         {"another authority's again", Content("others") + "\n"},
         {"a stranger's of this name", Content("forged")},
         {"older", Content("first")},
         {"expired", Content("expired")},
         {"dated ahead", Content("future")},
   };
   const std::string authorities = Path("authorities");
   // Of a context with a folder or a file, or named by a request.
   for (const char* place : {"hashed", "authorities", "request"}) {
      const bool inFolder = std::string_view(place) == "hashed";
      const bool byRequest = std::string_view(place) == "request";
      // In a folder the list is a file of its own; otherwise it follows the root's certificate in
      // the one file.
      const auto put = [&](const std::string& list) {
         inFolder ? Put("hashed/list.pem", list) : Put("authorities", Content("root.crt") + list);
      };
      std::filesystem::create_directory(Path("hashed"));
      put(Content("first"));
      TrustCertificate(Path("hashed"), Path("root.crt"));
      // For the place "request" the context does not ask for a certificate by itself, so that the
      // request made later does.
      CreateSSLContext(_serverContext->GetKeyStore(), !byRequest, _serverContext);
      _serverContext->LoadVerifyLocations(inFolder ? "" : authorities,
                                          inFolder ? Path("hashed") : "");
      _serverContext->EnableCRLCheck();
      // Connects anew for each answer, since a list is looked at during the handshake. By request
      // it is the second handshake that decides, and it takes the authorities and lists from the
      // file it names.
      const auto isTrusted = [&](const Ref<SSLContext>& client) {
         _clientContext = client;
         ConnectSecurely();
         if (byRequest) {
            auto [done, isDone] = Expect();
            _server->AsyncRenegotiate(authorities, {}, done);
            auto read = Read(_client.Get());
            auto answer = Read(_server.Get());
            EXPECT_EQ(isDone.get(), "");
         }
         Ref<System::BindingInfo> peer;
         return GetPeer(_server.Get(), peer)->IsTrusted();
      };
      EXPECT_TRUE(isTrusted(leaver));
      EXPECT_TRUE(isTrusted(user));
      for (const auto& [what, list] : steps) {
         SCOPED_TRACE(std::string(what) + ", " + place);
         if (byRequest && std::string_view(what) == "half") {
            continue;  // then the request fails
         }
         put(list);
         EXPECT_TRUE(isTrusted(user));
         EXPECT_FALSE(isTrusted(leaver));
      }
      // When the file is gone, what was known still holds. A request that names a missing file
      // fails instead, so it is left out.
      if (!byRequest) {
         std::filesystem::remove(inFolder ? Path("hashed/list.pem") : authorities);
         EXPECT_TRUE(isTrusted(user));
         EXPECT_FALSE(isTrusted(leaver));
      }
      // A newer full list from the root that no longer names the leaver is what lets him in again.
      put(Content("third"));
      EXPECT_TRUE(isTrusted(leaver));
      // The list of changes shuts him out although its own time ended on 2 June 2022.
      put(Content("third") + Content("changed"));
      EXPECT_TRUE(isTrusted(user));
      EXPECT_FALSE(isTrusted(leaver));
      // This later list of changes does not name him, but that does not let him in.
      put(Content("third") + Content("later"));
      EXPECT_FALSE(isTrusted(leaver));
      // The full list of July 2022 is newer than the changes of June and names nobody, so it
      // replaces them.
      put(Content("fourth") + Content("changed"));
      EXPECT_TRUE(isTrusted(leaver));
   }
}

// The context knows only the root; the authority between comes with the client's chain.
TEST_F(SslStreamTest, AStrangerDecidesAboutNoRevocationList) {
   MakeCertificate(_folder, "middle",
                   {.subject = "/CN=Middle", .issuer = "root", .authority = true});
   // The same name as "middle" and also issued by the root, but with another key, so each has its
   // own lists.
   MakeCertificate(_folder, "renewed",
                   {.subject = "/CN=Middle", .issuer = "root", .authority = true});
   MakeCertificate(_folder, "forger", {.subject = "/CN=Middle", .authority = true});
   MakeRevocationList(_folder, "roots", "root");
   MakeRevocationList(_folder, "reneweds", "renewed", {}, "20220101000000Z");
   MakeRevocationList(_folder, "middles", "middle", {}, "20210101000000Z");
   MakeRevocationList(_folder, "forged", "forger", {}, "20240101000000Z");
   const auto make = [this](const std::string& name, const std::string& issuer) {
      MakeCertificate(_folder, name, {.subject = "/CN=" + name, .issuer = issuer});
      // The issuer's certificate is put behind the client's own, so that the client sends both. It
      // must be in the file before the context is made from it.
      Put(name + ".crt", Content(name + ".crt") + Content(issuer + ".crt"));
      return MakeTlsContext(Path(name));
   };
   const std::pair<Ref<SSLContext>, bool> clients[] = {{make("stranger", "forger"), false},
                                                       {make("member", "middle"), true},
                                                       {make("new", "renewed"), true}};
   CreateSSLContext(_serverContext->GetKeyStore(), true, _serverContext);
   Put("authorities", Content("root.crt") + Content("roots") + Content("middles") +
                            Content("reneweds") + Content("forged"));
   _serverContext->LoadVerifyLocations(Path("authorities"), "");
   _serverContext->EnableCRLCheck();
   const CapturedLog log;
   // The second round checks that the certificates met in the first, the forger's among them, have
   // changed no verdict.
   for (int i = 0; i < 2; ++i) {
      for (const auto& [client, isMember] : clients) {
         _clientContext = client;
         ConnectSecurely();
         Ref<System::BindingInfo> peer;
         EXPECT_EQ(GetPeer(_server.Get(), peer)->IsTrusted(), isMember)
               << GetPeer(_server.Get(), peer)->GetProblemText();
      }
   }
   // Six handshakes deal with the same file, yet the forged list and the renewed authority's are
   // each reported once.
   int warnings = 0;
   for (const std::string& line : log.Lines()) {
      warnings +=
            line.starts_with("warning ") &&
            line.find(" does not count: it is signed by no authority known so far") != line.npos;
   }
   EXPECT_EQ(warnings, 2);  // of the renewed authority's, too, before it was met
}

// Anybody can send one, and to follow it would cost a second of a processor.
TEST_F(SslStreamTest, ChainsLongerThanAnybodyNeedsAreNotFollowed) {
   std::string issuer = "root";
   std::string chain;
   for (int i = 0; i < 12; ++i) {
      const std::string name = "authority" + std::to_string(i);
      MakeCertificate(_folder, name,
                      {.subject = "/CN=" + name, .issuer = issuer, .authority = true});
      // Each new authority goes to the front, so the chain runs from the member's issuer towards
      // the root, the order in which TLS sends it.
      chain = Content(name + ".crt") + chain;
      issuer = name;
      // Checked twice: with three authorities between root and member (i = 2), which is followed,
      // and with twelve (i = 11), which is not.
      if (i != 2 && i != 11) {
         continue;
      }
      MakeCertificate(_folder, "member", {.subject = "/CN=Member", .issuer = issuer});
      Put("member.crt", Content("member.crt") + chain);
      _clientContext = MakeTlsContext(Path("member"));
      CreateSSLContext(_serverContext->GetKeyStore(), true, _serverContext);
      _serverContext->LoadVerifyLocations(Path("root.crt"), "");
      ConnectSecurely();
      Ref<System::BindingInfo> peer;
      EXPECT_EQ(GetPeer(_server.Get(), peer)->IsTrusted(), i == 2);
   }
}

// A host may make the path of what a client says.
TEST_F(SslStreamTest, RequestsWithMissingFilesLeaveNoTrace) {
   ConnectSecurely();
   const auto request = [this](int count) {
      for (int i = 0; i < count; ++i) {
         auto [done, isDone] = Expect();
         _server->AsyncRenegotiate(Path("missing" + std::to_string(i)), {}, done);
         EXPECT_NE(isDone.get(), "");
      }
   };
   // The first hundred let lasting allocations settle before the memory is measured.
   request(100);
   const size_t before = mallinfo2().uordblks;
   request(3000);
   // Of the 3000 paths 2900 are new. If each left even 350 bytes behind, the limit of 1,000,000
   // would be passed.
   EXPECT_LT(mallinfo2().uordblks, before + 1'000'000);
}

// Out of descriptors, or before the administrator has given the right to read it.
TEST_F(SslStreamTest, AFileThatCouldNotBeOpenedIsTriedAgain) {
#if defined(__SANITIZE_ADDRESS__)
   GTEST_SKIP() << "The sanitizer needs descriptors to check an exception";
#endif
   ConnectSecurely();
   auto read = Read(_client.Get());
   auto answers = Read(_server.Get());
   const auto request = [this] {
      auto [done, isDone] = Expect();
      _server->AsyncRenegotiate(Path("root.crt"), {}, done);
      return isDone.get();
   };
   EXPECT_EQ(request(), "");
   // The certificate is the same, but the changed file has to be read again, so the next request
   // really needs a descriptor.
   Put("root.crt", Content("root.crt") + "\n");
   rlimit limit{};
   getrlimit(RLIMIT_NOFILE, &limit);
   // With a soft limit of 0 no new descriptor can be had, while those already open go on working.
   // The hard limit is kept, so the soft one can be raised again.
   const rlimit none{0, limit.rlim_max};
   setrlimit(RLIMIT_NOFILE, &none);
   const std::string refused = request();
   setrlimit(RLIMIT_NOFILE, &limit);
   EXPECT_NE(refused, "");
   // The failure must not be remembered for this state of the file, which has not changed since.
   EXPECT_EQ(request(), "");
}

TEST_F(SslStreamTest, TellsOnceHowARequestForACertificateFailed) {
   ConnectSecurely();
   // Waits until the request is out or has failed, and hands on the future for the end of the
   // handshake.
   const auto request = [this](const std::string& authority) {
      auto [ready, isReady] = Expect();
      auto [done, isDone] = Expect();
      _server->AsyncRenegotiate(authority, ready, done);
      return std::pair(isReady.get(), std::move(isDone));
   };
   auto [unreadable, refused] = request(Path("missing"));
   EXPECT_TRUE(unreadable.starts_with("SSL Exception: ")) << unreadable;
   // When the file cannot be read, both callbacks get the same text, and each gets it once.
   EXPECT_EQ(refused.get(), unreadable);

   // The client does not read, so this handshake stays open and the second request finds it in
   // progress.
   auto [sent, ended] = request("");
   EXPECT_EQ(sent, "");
   EXPECT_EQ(request("").second.get(), "Operation is already in progress");
   // The stream goes without an answer.
   _server.Reset();
   EXPECT_EQ(ended.get(), "Operation was canceled");
}

TEST_F(SslStreamTest, RunsOverTls) {
   ConnectSecurely();
   // The secured streams become the transport. Wrap overwrites the members, but these references
   // keep the lower layer alive.
   _plainClient = _client;
   _plainServer = _server;
   Wrap();
   Handshake();
   const std::string much(2'000'000, 'x');
   auto written = Write(_server.Get(), much);
   EXPECT_EQ(ReadAll(_client.Get(), much.size()).size(), much.size());
   EXPECT_EQ(written.get(), "");
   Ref<SSLStream> third;
   // Two layers are the limit; the third is refused when the stream is made, before any handshake.
   EXPECT_THROW(_clientContext->CreateSSLStream(_client.Get(), third), NotSupportedException);
}

TEST_F(SslStreamTest, AServerSocketAcceptsBesideASilentClientAndChangesItsCertificate) {
   // Made for the same host name, so a client accepts either certificate and only a comparison
   // shows which one the server used.
   MakeCertificate(_folder, "new", {.issuer = "root", .extensions = {"subjectAltName=DNS:a.test"}});
   Ref<System::ServerSocket> server;
   _serverContext->CreateSSLServerSocket(_listener.Get(), server);
   // Gives two results: that a connection has come in, and later the stream, once its handshake is
   // done.
   const auto accept = [&] {
      const auto accepted = std::make_shared<std::promise<void>>();
      const auto ready = std::make_shared<std::promise<Ref<Stream>>>();
      server->AsyncAccept([accepted](System::ServerSocket*, Exception*) { accepted->set_value(); },
                          [ready](Stream* stream, Exception*) { ready->set_value(stream); });
      return std::pair(accepted->get_future(), ready->get_future());
   };
   // Connects but says nothing of TLS yet, so the server is left waiting for the handshake until
   // the client starts it.
   const auto connect = [this] {
      Ref<System::TCPClientSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPClientSocket(socket);
      socket->Connect("127.0.0.1", _port);
      Ref<SSLStream> client;
      _clientContext->CreateSSLStream(socket.Get(), client);
      return client;
   };
   const auto showsNew = [this](const Ref<SSLStream>& client) {
      client->ClientHandshake("a.test", "");
      Ref<System::BindingInfo> peer;
      Ref<Crypto::Certificate> expected;
      Crypto::CreateCertificate(Path("new.crt"), "", expected);
      return GetPeer(client.Get(), peer)->GetPeerCertificate()->Equals(expected.Get());
   };

   auto [oldAccepted, oldReady] = accept();
   const Ref<SSLStream> early = connect();
   // From here on the first accept surely belongs to the early client, and the next one to the
   // client after it.
   oldAccepted.get();
   EXPECT_EQ(oldReady.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
   MakeTlsContext(Path("new"))->RebindServerSocket(server.Get());
   auto [newAccepted, newReady] = accept();
   // Served although the early client is still silent, so one slow handshake does not hold up the
   // others.
   EXPECT_TRUE(showsNew(connect()));
   EXPECT_TRUE(newReady.get());
   // A connection keeps the certificate that was in use when it was accepted, even if its
   // handshake starts after the change.
   EXPECT_FALSE(showsNew(early));
   EXPECT_TRUE(oldReady.get());
   // The plain listener underneath is no TLS server socket, so it has no certificate to change.
   EXPECT_THROW(_serverContext->RebindServerSocket(_listener.Get()), TypeMismatchException);
}

}  // namespace
}  // namespace Tarvex::Ssl
