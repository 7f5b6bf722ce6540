/*
 * Drives a SOAP service through loopback sockets and compares what comes back. A test registers
 * answers by SOAP action with On, calls Start and sends raw HTTP text; TestDispatcher finds the
 * answer for the action and runs it inside the server. The fixture has its own sessions, settings,
 * spool and queue, so that limits can be small and taken blocks can be counted. Start may be
 * called again and then makes a new service from the settings of that moment. The destructor uses
 * the service, so every test must have called Start.
 */
#include <filesystem>
#include <fstream>
#include <future>

#include "tarvex/config/config_factory.h"
#include "tarvex/soap/envelope.h"
#include "tarvex/soap/soap_svc_on_http_impl.h"
#include "tarvex/testing/http_server.h"
#include "tarvex/testing/wait_until.h"

using namespace HttpTesting;
using namespace Tarvex::Soap;

namespace {

// The least that SetAuthData needs to turn an anonymous session into that of a named user.
struct User : ObjectImpl, virtual SessionAuthData {
   explicit User(const std::string& userName) : name(userName) {}
   void SessionClosed() override {}
   std::string GetUserName() override { return name; }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}
   const std::string name;
};

using Answer = std::function<void(SoapRequest*, Reply*, Session*)>;

struct TestDispatcher : ObjectImpl, SoapDispatcher {
   void Dispatch(SoapRequest* request, Reply* reply, Session* session) override {
      std::string action;
      request->GetSoapAction(action);
      // An action without an answer makes at() throw, which ends the connection without a
      // response. The map has no lock, so add answers only while no request is being dispatched.
      answers.at(action)(request, reply, session);
   }
   std::map<std::string, Answer> answers;
};

Ref<Xml::ElementNode> Element(const std::string& name) {
   Ref<Xml::ElementNode> element;
   Xml::CreateElementNode("", name, element);
   return element;
}

std::string Envelope(const std::string& body) {
   return std::string(kEnvelopeStart) + body + std::string(kEnvelopeEnd);
}

// The request's action chooses the answer. Requests whose clients do not wait for it may outlive
// the body of the test, and so must all that their answers use.
class SoapOnHttpTest : public HttpServerTest {
protected:
   // The longest body the spool admits is half of this, 32 blocks, as
   // RefusesBodiesForWhichThereIsNoRoom checks.
   static constexpr uint64_t kBlocks = 64;  // of the file for bodies

   SoapOnHttpTest() {
      Ref<Service::Config> config;
      Service::CreateScratchConfig(config);
      config->GetRootView(_settings);
      CreateSessionPool(_pool);
      _sessions = new HttpSessionMap(_pool.Get());
   }
   // Checks after every test that a second Stop is harmless and that a stopped service refuses to
   // start. The count of references falls to 1, that of the fixture, once the handler and the
   // requests still being dispatched have let go of the dispatcher; only then are the sessions
   // taken out of the pool.
   ~SoapOnHttpTest() override {
      _soap->Stop();
      _soap->Stop();
      EXPECT_THROW(_soap->Start(), InvalidStateException);
      EXPECT_TRUE(WaitUntil([&] { return _dispatcher->GetRefCount() == 1; }));
      std::vector<Ref<Session>> sessions;
      _pool->GetAllSessions(sessions);
      for (const Ref<Session>& session : sessions) {
         _pool->UnregisterSession(session->GetId());
      }
   }

   // Takes a fresh port and makes a new service each time, since a stopped one cannot start again
   // and a handler reads its limits only when it is made. The dispatcher is set before the start,
   // so that no request meets a service without one.
   void Start(const std::string& wsdlRoot = "", Service::Config::View* http = nullptr) {
      Ref<System::TCPServerSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
      _port = FindFreePort();
      socket->Bind("127.0.0.1", _port);
      const auto service = MakeRef<HttpSvcImpl>(socket.Get(), nullptr, http,
                                                std::vector<ResponseHeaderDefinition>());
      _soap = MakeRef<SoapSvcOnHttpImpl>(Service::GetDefaultLoggerSafe(), service.Get(), wsdlRoot,
                                         SoapSvcSurroundings{_settings, _sessions, _spool, _queue});
      _soap->SetDispatcher(_dispatcher.Get());
      _soap->Start();
   }

   void On(const std::string& action, const Answer& answer) {
      _dispatcher->answers[action] = answer;
   }

   // Each of the fields must end with its own line break; the last line break here closes the
   // head. Connection: close makes the server end the connection, which is how a client that reads
   // everything knows that the answer is whole.
   static std::string Head(const std::string& action, const std::string& fields) {
      return "POST / HTTP/1.1\r\nConnection: close\r\nSOAPAction: " + action + "\r\n" + fields +
             "\r\n";
   }
   std::string Call(const std::string& action, const std::string& fields = "") {
      return Exchange(Head(action, fields));
   }

   Ref<Service::Config::View> _settings;
   Ref<SessionPool> _pool;
   Ref<HttpSessionMap> _sessions;
   Ref<BodySpool> _spool{new BodySpool("/var/tmp", kBlocks* BodySpool::kBlockSize)};
   Ref<ParseQueue> _queue{new ParseQueue(1, 1)};  // one large document at a time
   Ref<TestDispatcher> _dispatcher{new TestDispatcher};
   Ref<SoapSvc> _soap;
};

// The complete response, byte by byte, so a header that is added, dropped or moved breaks the
// tests that compare with it.
std::string Response(const std::string& status, const std::string& body) {
   return "HTTP/1.1 " + status +
          "\r\nCache-Control: no-cache\r\nContent-Type: text/xml; charset=utf-8\r\n"
          "Connection: close\r\nContent-Length: " +
          std::to_string(body.size()) + "\r\n\r\n" + body;
}

// Runs each case as one request: its answer uses the reply in one particular way, and the whole
// response is compared. An empty response stands for a connection that ended without an answer.
TEST_F(SoapOnHttpTest, EachWayToAnswerGivesOneEnvelopeAndItsStatus) {
   const std::string failed = "500 Internal Server Error";
   const auto write = [](Reply* reply, const std::string& text) {
      reply->Write(text.data(), static_cast<int32_t>(text.size()));
   };
   const struct {
      std::string action;
      Answer answer;
      std::string response;
   } cases[] = {
         {"\"quoted\"",
          [](SoapRequest* request, Reply* reply, Session*) {
             const Ref<Xml::ElementNode> parent = Element("p"), first = Element("a");
             std::string agent = "unset", client = "unset";
             // The head has no User-Agent, so agent stays "unset". The missing cookie gives an
             // empty client, and the two together make "unset".
             EXPECT_FALSE(request->GetUserAgent(agent));
             EXPECT_TRUE(request->GetOstrelClient(client));
             EXPECT_EQ("unset", agent + client);
             // Only the first child is given to WriteReply, yet its siblings b and c are expected
             // in the envelope too.
             parent->AppendChild(first.Get());
             parent->AppendChild(Element("b").Get());
             parent->AppendChild(Element("c").Get());
             reply->WriteReply(first.Get());
          },
          Response("200 OK", Envelope("<a/><b/><c/>"))},
         {"empty", [](SoapRequest*, Reply* reply, Session*) { reply->WriteReply(nullptr); },
          Response("200 OK", Envelope(""))},
         {"fault",
          [](SoapRequest*, Reply* reply, Session*) {
             // The refused code must leave the reply unused, or the fault that follows could not
             // be written whole.
             EXPECT_THROW(reply->WriteFault(FaultCode{4}, "", "", nullptr),
                          InvalidArgumentException);
             reply->WriteFault(ClientFaultCode, "No <b>", "me", nullptr);
          },
          Response(failed,
                   Envelope("<soapenv:Fault>\n  <faultcode>ClientFaultCode</faultcode>\n  "
                            "<faultstring>No &lt;b&gt;</faultstring>\n  <faultactor>me</faultactor>"
                            "\n</soapenv:Fault>"))},
         {"text",
          [&](SoapRequest*, Reply* reply, Session*) {
             // Text written by hand gets its envelope from the reply; FlushFault instead of
             // FlushResponse makes the status 500.
             write(reply, "<t/>");
             reply->FlushFault();
          },
          Response(failed, Envelope("<t/>"))},
         {"begun again",
          [&](SoapRequest*, Reply* reply, Session*) {
             write(reply, "<half>");
             // Drops the half element written so far and turns the response into a fault, so that
             // the reply after it carries status 500.
             reply->ResetFault();
             reply->WriteReply(Element("f").Get());
             // WriteReply has completed the response, and from then on it cannot be begun again.
             EXPECT_THROW(reply->ResetResponse(), IOException);
          },
          Response(failed, Envelope("<f/>"))},
         {"later",
          [](SoapRequest*, Reply* reply, Session*) {
             // The dispatcher returns before there is an answer. The reference to the reply is
             // what keeps the connection waiting for it.
             System::GetThreadPoolOrApps()->PostLongTask(
                   [kept = Ref<Reply>(reply)] { kept->FlushResponse(); });
          },
          Response("200 OK", Envelope(""))},
         {"thrown", [](SoapRequest*, Reply*, Session*) { throw 1; }, ""},
   };
   // All answers are registered before the service starts, because the map is read without a lock.
   for (const auto& item : cases) {
      On(item.action, item.answer);
   }
   Start();
   for (const auto& item : cases) {
      EXPECT_EQ(item.response, Call(item.action)) << item.action;
   }
   // Without a dispatcher the request is answered by the service itself, with 500 and not with a
   // closed connection.
   _soap->SetDispatcher(nullptr);
   EXPECT_TRUE(Call("empty").starts_with("HTTP/1.1 500 "));
}

TEST_F(SoapOnHttpTest, ALargeReplyArrivesWhole) {
   // Static, because requests of the deaf clients may still use the text after the body of the
   // test has ended.
   static const std::string text(3'000'000, 'x');
   On("large", [](SoapRequest*, Reply* reply, Session*) {
      const Ref<Xml::ElementNode> element = Element("x");
      Ref<Xml::TextNode> content;
      Xml::CreateTextNode(content);
      content->SetText(text);
      element->AppendChild(content.Get());
      reply->WriteReply(element.Get());
      // The reply is complete after WriteReply, so a second flush or a reset must fail. The throw
      // below comes too late to cut the response off.
      EXPECT_THROW(reply->FlushResponse(), IOException);
      EXPECT_THROW(reply->ResetFault(), IOException);
      throw 1;
   });
   Start();
   // While others, more than there are threads, do not take theirs.
   std::vector<std::unique_ptr<Client>> deaf;
   for (int i = 0; i < 20; ++i) {
      deaf.push_back(std::make_unique<Client>(_port));
      deaf.back()->Send(Head("large", ""));
   }
   // HTTP/1.0 gets no chunked response, so the body can be compared as one piece.
   const std::string response =
         Exchange("POST / HTTP/1.0\r\nSOAPAction: large\r\nContent-Length: 0\r\n\r\n");
   EXPECT_TRUE(response.ends_with("\r\n\r\n" + Envelope("<x>" + text + "</x>")));
   EXPECT_TRUE(response.starts_with("HTTP/1.1 200 OK\r\n"));
}

// Sends bodies of several lengths, with a declared length and chunked, to a reader that blocks and
// to one that uses callbacks. The answer holds the length and hash of what was read, which keeps
// the response short and still shows a byte that is lost or out of place.
TEST_F(SoapOnHttpTest, ABodyArrivesWholeHoweverItIsSentAndRead) {
   const auto answer = [](Reply* reply, const std::string& body) {
      const std::string text =
            std::to_string(body.size()) + " " + std::to_string(std::hash<std::string>()(body));
      reply->Write(text.data(), static_cast<int32_t>(text.size()));
      reply->FlushResponse();
   };
   On("read", [&](SoapRequest* request, Reply* reply, Session*) {
      std::string body;
      char buffer[10'000];
      // Only a negative count ends the body here; a count of 0 would go on reading.
      for (int32_t count; (count = request->Read(buffer, sizeof buffer)) >= 0;) {
         body.append(buffer, static_cast<size_t>(count));
      }
      answer(reply, body);
   });
   // Reads on from callback to callback. Each pending read holds a reference to the reader, which
   // therefore lives until the last callback. With a buffer of 10'000 bytes, 500'007 bytes need at
   // least 51 reads before the one that reports the end.
   struct AsyncReader : ObjectImpl {
      void Read() {
         request->AsyncRead(
               buffer, sizeof buffer,
               [self = Ref<AsyncReader>(this)](SoapRequest*, Exception* exception, int32_t count) {
                  EXPECT_EQ(nullptr, exception);
                  self->body.append(self->buffer, static_cast<size_t>(count));
                  // Here 0 means the end, unlike in the loop above, since AsyncRead turns the
                  // negative count into 0.
                  count > 0 ? self->Read() : self->done(self->body);
               });
      }
      Ref<SoapRequest> request;
      std::function<void(const std::string&)> done;
      std::string body;
      char buffer[10'000];
   };
   On("async", [&](SoapRequest* request, Reply* reply, Session*) {
      const auto reader = MakeRef<AsyncReader>();
      reader->request = request;
      // Holds the reply, because the dispatcher returns while the body is still being read.
      reader->done = [&, kept = Ref<Reply>(reply)](const std::string& body) {
         answer(kept.Get(), body);
      };
      reader->Read();
   });
   Start();
   // An empty body, a tiny one, the lengths at and just above 16'384 and 81'920, and one that is
   // far longer.
   for (const size_t size : {0, 5, 16'384, 16'385, 16'384 + 65'536, 16'385 + 65'536, 500'007}) {
      std::string body;
      for (size_t i = 0; i < size; ++i) {
         // The pattern repeats after 23 characters, which divides no power of two, so pieces of
         // such a size that are swapped or repeated change the hash. For i = 5, 25 % 23 = 2 gives
         // c.
         body += static_cast<char>('a' + i * i % 23);
      }
      const std::string expected =
            Envelope(std::to_string(size) + " " + std::to_string(std::hash<std::string>()(body)));
      std::string chunks;
      // A body of 16'385 bytes goes out in chunks of one byte, the others in a single chunk. An
      // empty body has no chunk but the closing one.
      for (size_t at = 0, length = size == 16'385 ? 1 : size; at < size; at += length) {
         char head[20];
         // Chunk lengths are hexadecimal: 500'007 is sent as 7a127.
         snprintf(head, sizeof head, "%zx\r\n", length);
         chunks += head + body.substr(at, length) + "\r\n";
      }
      for (const char* action : {"read", "async"}) {
         EXPECT_TRUE(
               Exchange(Head(action, "Content-Length: " + std::to_string(size) + "\r\n") + body)
                     .ends_with(expected))
               << action << size;
         EXPECT_TRUE(Exchange(Head(action, "Transfer-Encoding: chunked\r\n") + chunks + "0\r\n\r\n")
                           .ends_with(expected))
               << action << size;
      }
   }
   // A client that asks first.
   Client client(_port);
   // The body is held back until the interim response has come; the client would wait here for
   // good if the server waited for the body first.
   client.Send(Head("read", "Expect: 100-continue\r\nContent-Length: 5\r\n"));
   EXPECT_EQ("HTTP/1.1 100 Continue\r\n\r\n", client.ReadUntil("\r\n\r\n"));
   client.Send("12345");
   EXPECT_NE(std::string::npos, client.ReadAll().find("\n5 "));
   // What the reader of a body throws ends its connection only, also for what was there already.
   On("throws", [](SoapRequest* request, Reply*, Session*) {
      // Static, since the callback may come after the answer has returned.
      static char buffer[10];
      request->AsyncRead(buffer, sizeof buffer, [](SoapRequest*, Exception*, int32_t) { throw 1; });
   });
   EXPECT_EQ("", Exchange(Head("throws", "Content-Length: 5\r\n") + "12345"));
   // Broken framing and a body that ends early reach no dispatcher.
   EXPECT_EQ("", Exchange(Head("none", "Transfer-Encoding: chunked\r\n") + "x\r\n"));
   Client gone(_port);
   gone.Send(Head("none", "Content-Length: 100\r\n") + "half");
   // Ends only the sending side: the server sees the body stop after 4 of 100 bytes, while the
   // client can still read what it answers.
   shutdown(gone.GetSocket(), SHUT_WR);
   EXPECT_EQ("", gone.ReadAll());
}

// Leaves 50 requests unfinished, has 20 others served meanwhile, then lets some of the slow
// clients vanish and the rest finish.
TEST_F(SoapOnHttpTest, SlowClientsLeaveThreadsToOthers) {
   On("", [](SoapRequest*, Reply* reply, Session*) { reply->WriteReply(nullptr); });
   Start();
   // More of each kind than there are threads.
   struct Slow {
      std::unique_ptr<Client> client;
      std::string rest;
   };
   std::vector<Slow> slow;
   const std::string body(100'000, 's');
   for (int i = 0; i < 50; ++i) {
      // Sends nine tenths and keeps one back: 900 of 1'000 bytes for even clients, 90'000 of
      // 100'000 for odd ones. All bytes are equal, so the first tenth can serve as the rest.
      const size_t size = i % 2 == 0 ? 1'000 : body.size();
      slow.push_back({std::make_unique<Client>(_port), body.substr(0, size / 10)});
      slow.back().client->Send(Head("", "Content-Length: " + std::to_string(size) + "\r\n") +
                               body.substr(0, size - size / 10));
   }
   for (int i = 0; i < 20; ++i) {
      EXPECT_TRUE(Call("").starts_with("HTTP/1.1 200 OK")) << i;
   }
   // Every third client goes, 17 of the 50. These include small and large bodies, as i takes even
   // and odd values.
   for (size_t i = 0; i < slow.size(); i += 3) {
      slow[i].client.reset();
   }
   for (const Slow& one : slow) {
      if (one.client) {
         one.client->Send(one.rest);
         EXPECT_TRUE(one.client->ReadAll().starts_with("HTTP/1.1 200 OK"));
      }
   }
}

// The queue lets one large document be parsed at a time, so a turn that is not given back would
// stop all later ones. Each action ends its turn in another way, and the requests after it show
// that the turn was free again.
TEST_F(SoapOnHttpTest, TheNextLargeDocumentHasItsTurnWhateverBecomesOfTheLast) {
   std::string elements;
   // 50'000 elements of 4 bytes make a body of more than 200'000 bytes, meant to be large enough
   // to need a turn.
   for (int i = 0; i < 50'000; ++i) {
      elements += "<a/>";
   }
   const std::string body = Envelope(elements);
   const auto head = [](const std::string& action, const std::string& text) {
      return Head(action, "Content-Length: " + std::to_string(text.size()) + "\r\n");
   };
   const auto parse = [](SoapRequest* request) {
      Ref<Xml::ElementNode> envelope;
      ParseSoapEnvelope(nullptr, request, envelope);
   };
   On("parses", [&](SoapRequest* request, Reply* reply, Session*) {
      parse(request);
      reply->WriteReply(nullptr);
   });
   On("asks its own server", [&](SoapRequest* request, Reply* reply, Session*) {
      parse(request);
      // The inner request needs the same single turn. It is served only because the outer one
      // gives up its turn when its parsing is done; if the turn lasted until the dispatcher
      // returned, both would wait for each other.
      EXPECT_TRUE(Exchange(head("parses", body) + body).starts_with("HTTP/1.1 200 OK"));
      reply->WriteReply(nullptr);
   });
   On("reads, and asks", [&](SoapRequest* request, Reply* reply, Session*) {
      std::string text(body.size(), ' ');
      // One read takes the whole body, and with its last byte Read ends the turn, although no
      // parser has been involved.
      EXPECT_EQ(static_cast<int32_t>(text.size()),
                request->Read(text.data(), static_cast<int32_t>(text.size())));
      EXPECT_EQ(body, text);
      EXPECT_TRUE(Exchange(head("parses", body) + body).starts_with("HTTP/1.1 200 OK"));
      reply->WriteReply(nullptr);
   });
   std::vector<Ref<SoapRequest>> kept;
   On("keeps it unread", [&](SoapRequest* request, Reply* reply, Session*) {
      // The body is never read, so the turn ends when the dispatcher returns. Until then the next
      // request waits, and thus no two of them touch the vector at once.
      kept.emplace_back(request);
      reply->WriteReply(nullptr);
   });
   On("throws", [](SoapRequest*, Reply*, Session*) { throw 1; });
   Start();
   for (const char* action :
        {"parses", "asks its own server", "reads, and asks", "keeps it unread", "throws"}) {
      // Some of them wait in the queue.
      std::vector<std::future<std::string>> answers;
      // Three requests at once for a single turn, so that it has to be handed on.
      for (int i = 0; i < 3; ++i) {
         answers.push_back(
               std::async(std::launch::async, [&] { return Exchange(head(action, body) + body); }));
      }
      for (auto& answer : answers) {
         EXPECT_EQ(action != std::string("throws"), answer.get().starts_with("HTTP/1.1 200 OK"))
               << action;
      }
   }
   // Without its last character the envelope does not parse. The exception ends the connection,
   // and the next request shows that the turn did not stay with the failed one.
   const std::string broken = body.substr(0, body.size() - 1);
   EXPECT_EQ("", Exchange(head("parses", broken) + broken));
   EXPECT_TRUE(Exchange(head("parses", body) + body).starts_with("HTTP/1.1 200 OK"));
   // A request without a session is not dispatched.
   _soap->SetDispatcher(nullptr);
   // The service answers before it makes a SoapRequestImpl, so EndTurn is not called for this
   // turn. The request after it must get its turn all the same.
   EXPECT_TRUE(Exchange(head("parses", body) + body).starts_with("HTTP/1.1 500 "));
   _soap->SetDispatcher(_dispatcher.Get());
   EXPECT_TRUE(Exchange(head("parses", body) + body).starts_with("HTTP/1.1 200 OK"));
   kept.clear();
}

// The spool has 64 blocks. The first client takes 20 and the second 30, so the 25 of the third
// would make 75. The first, silent for longest, loses its connection, and 30 + 25 = 55 fit.
TEST_F(SoapOnHttpTest, WhoHasBeenSilentForLongestMakesRoomForOthers) {
   On("", [](SoapRequest*, Reply* reply, Session*) { reply->WriteReply(nullptr); });
   Start();
   const auto send = [&](Client& client, uint64_t blocks, size_t missing) {
      // The first 16'384 bytes of a body take no block, so the body takes exactly as many blocks
      // as asked for. Leaving out one byte keeps the request unfinished without changing that
      // number.
      const std::string body(16'384 + blocks * BodySpool::kBlockSize, 'b');
      client.Send(Head("", "Content-Length: " + std::to_string(body.size()) + "\r\n") +
                  body.substr(missing));
   };
   const auto isTaken = [&](uint64_t blocks) {
      return WaitUntil([&] { return _spool->CountTaken() == blocks; });
   };
   Client first(_port), second(_port), whole(_port);
   send(first, 20, 1);
   // Waiting here fixes the order: the first client has fallen silent before the second begins.
   EXPECT_TRUE(isTaken(20));
   send(second, 30, 1);
   EXPECT_TRUE(isTaken(50));
   send(whole, 25, 0);
   EXPECT_TRUE(whole.ReadAll().starts_with("HTTP/1.1 200 OK"));
   EXPECT_EQ("", first.ReadAll());
   // The second client was spared, so its last byte still completes the request.
   second.Send("b");
   EXPECT_TRUE(second.ReadAll().starts_with("HTTP/1.1 200 OK"));
   // Finished and dropped requests alike must give their blocks back.
   EXPECT_TRUE(isTaken(0));
}

// Tries each limit at its last allowed length and one byte above it, and then fills the spool with
// bodies that are kept.
TEST_F(SoapOnHttpTest, RefusesBodiesForWhichThereIsNoRoom) {
   std::vector<Ref<SoapRequest>> kept;
   On("keep", [&](SoapRequest* request, Reply* reply, Session*) {
      kept.emplace_back(request);
      reply->WriteReply(nullptr);
   });
   // Blocks go back when the last reference to a request goes. The server may hold one a little
   // longer than the client waits for the answer, so the count is awaited.
   const auto release = [&] {
      kept.clear();
      EXPECT_TRUE(WaitUntil([&] { return _spool->CountTaken() == 0; }));
   };
   const auto post = [&](size_t size, bool isChunked, const std::string& fields = "") {
      const std::string body(size, 'b');
      char length[20];
      snprintf(length, sizeof length, "%zx\r\n", size);
      // Only the first 12 characters are returned, which is the version and the status code, as in
      // HTTP/1.1 200.
      return Exchange(isChunked ? Head("keep", fields + "Transfer-Encoding: chunked\r\n") + length +
                                        body + "\r\n0\r\n\r\n"
                                : Head("keep", fields + "Content-Length: " + std::to_string(size) +
                                                     "\r\n") +
                                        body)
            .substr(0, 12);
   };
   const std::string taken = "HTTP/1.1 200", tooLong = "HTTP/1.1 413", full = "HTTP/1.1 503";
   // 32 of the 64 blocks. With -1 or the largest number as maxChars the spool alone sets the
   // limit, while 20000 characters and 10 nodes give 40'080 bytes.
   const size_t half = kBlocks / 2 * BodySpool::kBlockSize;
   const struct {
      const char* maxChars;
      size_t most;
   } cases[] = {{"20000", 40'080}, {"-1", half}, {"9223372036854775807", half}};
   _settings->Set("tarvex/xml/doc/maxNodes", "10");
   for (const auto& item : cases) {
      _settings->Set("tarvex/xml/doc/maxChars", item.maxChars);
      // A new service for each case, because the longest body is worked out when the handler is
      // made.
      Start();
      for (const bool isChunked : {false, true}) {
         EXPECT_EQ(taken, post(item.most, isChunked)) << item.maxChars;
         release();
         EXPECT_EQ(tooLong, post(item.most + 1, isChunked)) << item.maxChars;
      }
      // Had the server asked for the body first, the response would begin with HTTP/1.1 100.
      EXPECT_EQ(tooLong, post(item.most + 1, false, "Expect: 100-continue\r\n"));
      _soap->Stop();
      release();
   }
   Start();
   // Nobody reads these, and no client could make room.
   EXPECT_EQ(taken, post(half, false));
   // The second body still fits; together the two leave no room for a third of that length.
   EXPECT_EQ(taken, post(half, false));
   EXPECT_EQ(full, post(half, false));
   // A body of 16'384 bytes needs no block, so it is taken although the file is full.
   EXPECT_EQ(taken, post(16'384, false));
   release();
   // Once the kept requests are gone, a body of full length fits again.
   EXPECT_EQ(taken, post(half, false));
   release();
}

// With room for a single session, follows it from an anonymous request through a login to a change
// of user.
TEST_F(SoapOnHttpTest, AClientKeepsItsSessionOnceItHasLoggedIn) {
   _settings->Set("tarvex/soap/maxSessionCount", "1");
   Ref<Session> session;
   On("who", [&](SoapRequest*, Reply* reply, Session* given) {
      session = given;
      reply->WriteReply(nullptr);
   });
   On("login", [&](SoapRequest*, Reply* reply, Session* given) {
      session = given;
      given->SetAuthData(MakeRef<User>("alice").Get());
      reply->WriteReply(nullptr);
   });
   On("other login", [](SoapRequest*, Reply* reply, Session* given) {
      given->SetAuthData(MakeRef<User>("bob").Get());
      reply->WriteReply(nullptr);
   });
   Start();
   // An anonymous session is not announced to the client; the cookie comes only with the login
   // below.
   EXPECT_EQ(std::string::npos, Call("who").find("Set-Cookie"));
   // Its request holds the session until shortly after the client has the answer.
   EXPECT_TRUE(WaitUntil([&] { return !session->HasLease(); }));
   const std::string login = Call("login");
   const Ref<Session> own = session;
   const std::string begin = "\r\nSet-Cookie: ostrel_soap_session=\"";
   const size_t at = login.find(begin);
   ASSERT_NE(std::string::npos, at) << login;
   // The opening quote belongs to the text searched for, so the 40 characters after it are the
   // bare value, and they are sent back without quotes.
   const std::string cookie =
         "Cookie: ostrel_soap_session=" + login.substr(at + begin.size(), 40) + "\r\n";
   EXPECT_TRUE(Call("who", cookie).starts_with("HTTP/1.1 200 OK"));
   // The cookie leads to the very same session, not to a new one for the same user.
   EXPECT_EQ(own, session);
   // There may be no other one.
   session.Reset();
   // Without the cookie a second session would be needed. The empty variable below proves that the
   // request did not reach the dispatcher.
   EXPECT_TRUE(Call("who").starts_with("HTTP/1.1 503 Service Unavailable"));
   EXPECT_FALSE(session);
   // What alice has asked for is not done for whoever logs in next.
   On("overtaken", [&](SoapRequest* request, Reply*, Session*) {
      // Bob logs in to the session of the cookie while the request of alice is still being
      // dispatched. Her body has been collected already, but Read must refuse to hand it out. No
      // reply is written, so her connection ends without a response.
      EXPECT_TRUE(Call("other login", cookie).starts_with("HTTP/1.1 200 OK"));
      char buffer[10];
      EXPECT_THROW(request->Read(buffer, sizeof buffer), InvalidRequestException);
   });
   EXPECT_EQ("", Exchange(Head("overtaken", cookie + "Content-Length: 5\r\n") + "12345"));
}

TEST_F(SoapOnHttpTest, ServesItsStateAndTheFilesOfItsRoot) {
   char folder[] = "/tmp/soap_test.XXXXXX";
   // mkdtemp writes the final name into the array, which is why it cannot be const and can be used
   // for the removal below.
   const std::string root = std::string(mkdtemp(folder)) + "/root";
   std::filesystem::create_directories(root + "/api");
   // A sibling whose name begins with that of the root: comparing the paths as mere text would
   // take it for a part of the root.
   std::filesystem::create_directories(root + "-other");
   const auto put = [](const std::string& path, const std::string& text) {
      std::ofstream(path) << text;
   };
   put(root + "/api/service.wsdl", "<service/>");
   put(root + "/api/a..b.xsd", "<types/>");
   // Shares its name with the state of the service, which goes first, so this text must not appear
   // in a response.
   put(root + "/api/service", "never");
   put(root + "/api/empty.xsd", "");
   put(root + "/large.xsd", std::string(200'000, 'l'));
   put(root + "-other/secret", "secret");
   Start(root);
   const auto get = [this](const std::string& target) {
      return Exchange("GET " + target + " HTTP/1.1\r\nConnection: close\r\n\r\n");
   };
   // The query is turned into a file name, api/service.wsdl, and that file goes before the state.
   EXPECT_EQ(Response("200 OK", "<service/>"), get("/api/service?wsdl"));
   EXPECT_EQ(Response("200 OK", "<types/>"), get("/api/a..b.xsd"));
   EXPECT_EQ(Response("200 OK", ""), get("/api/empty.xsd"));
   EXPECT_EQ(Response("200 OK", std::string(200'000, 'l')), get("/large.xsd"));
   const std::string state = get("/service");
   EXPECT_NE(
         std::string::npos,
         state.find("\r\n\r\n<?xml version=\"1.0\" encoding=\"UTF-8\"?><service><instanceId>52 "))
         << state;
   // The second target names an existing file and still gets the state. The last one has no file
   // x/service.wsdl, so it gets the state as well. The responses can be compared whole because the
   // id stays the same while the service lives.
   for (const char* target : {"/x/service", "/api/service", "/service?x=1", "/x/service?wsdl"}) {
      EXPECT_EQ(state, get(target)) << target;
   }
   // None of these names a file in the root: a longer name, folders, another case of the query's
   // letters, steps to the parent in several spellings, and a query other than ?wsdl, which stays
   // in the name. The step to the parent is refused even where it would lead back to a file that
   // exists.
   for (const char* target : {"/services", "/api", "/", "/api/service.WSDL", "/api/../api/a..b.xsd",
                              "/api/..", "/%2e%2e/root-other/secret", "/..%5croot-other/secret",
                              "/.../a", "/../root-other/secret", "/api/a..b.xsd?x"}) {
      EXPECT_TRUE(get(target).starts_with("HTTP/1.1 404 Not Found")) << target;
   }
   EXPECT_TRUE(Exchange("HEAD /large.xsd HTTP/1.1\r\nConnection: close\r\n\r\n")
                     .starts_with("HTTP/1.1 400 "));
   _soap->Stop();
   // The new service has no root, so the same target now gives 501 instead of the file.
   Start();
   EXPECT_TRUE(get("/api/a..b.xsd").starts_with("HTTP/1.1 501 Not Implemented"));
   std::filesystem::remove_all(folder);
   Ref<SoapSvc> none;
   try {
      // The folder has just been removed. The null HTTP service does no harm, as the root is
      // checked before it is used.
      CreateSoapSvcOnHttp(Service::GetDefaultLoggerSafe(), nullptr, root, none);
      ADD_FAILURE();
   } catch (const NotFoundException& exception) {
      EXPECT_EQ("Tarvex::Soap::CreateSoapSvcOnHttp: wsdlRoot = " + root, exception.what());
   }
}

}  // namespace
