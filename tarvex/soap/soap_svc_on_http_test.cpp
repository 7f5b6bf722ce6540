#include <filesystem>
#include <fstream>
#include <future>

#include "tarvex/config/config_factory.h"
#include "tarvex/soap/collect_body.h"
#include "tarvex/soap/envelope.h"
#include "tarvex/soap/soap_svc_on_http_impl.h"
#include "tarvex/testing/http_server.h"
#include "tarvex/testing/wait_until.h"

using namespace HttpTesting;
using namespace Tarvex::Soap;

namespace {

struct User : ObjectImpl, virtual SessionAuthData {
   void SessionClosed() override {}
   std::string GetUserName() override { return "alice"; }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}
};

using Answer = std::function<void(SoapRequest*, Reply*, Session*)>;

struct TestDispatcher : ObjectImpl, SoapDispatcher {
   void Dispatch(SoapRequest* request, Reply* reply, Session* session) override {
      std::string action;
      request->GetSoapAction(action);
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
   static constexpr int kTurns = 3;

   SoapOnHttpTest() {
      Ref<Service::Config> config;
      Service::CreateScratchConfig(config);
      config->GetRootView(_settings);
      CreateSessionPool(_pool);
      _sessions = new HttpSessionMap(_pool.Get());
   }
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

   void Start(const std::string& wsdlRoot = "", Service::Config::View* http = nullptr) {
      Ref<System::TCPServerSocket> socket;
      System::GetSystemFactorySafe()->CreateTCPServerSocket(socket);
      _port = FindFreePort();
      socket->Bind("127.0.0.1", _port);
      const auto service = MakeRef<HttpSvcImpl>(socket.Get(), nullptr, http,
                                                std::vector<ResponseHeaderDefinition>());
      _soap = MakeRef<SoapSvcOnHttpImpl>(
            Service::GetDefaultLoggerSafe(), service.Get(), wsdlRoot,
            SoapSvcSurroundings{_settings, _sessions, _turns, _collected});
      _soap->SetDispatcher(_dispatcher.Get());
      _soap->Start();
   }

   void On(const std::string& action, const Answer& answer) {
      _dispatcher->answers[action] = answer;
   }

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
   Ref<BodyTurns> _turns{new BodyTurns(kTurns)};
   Ref<CollectedMemory> _collected{new CollectedMemory(1'000'000, std::chrono::minutes(1))};
   Ref<TestDispatcher> _dispatcher{new TestDispatcher};
   Ref<SoapSvc> _soap;
};

std::string Response(const std::string& status, const std::string& body) {
   return "HTTP/1.1 " + status +
          "\r\nCache-Control: no-cache\r\nContent-Type: text/xml; charset=utf-8\r\n"
          "Connection: close\r\nContent-Length: " +
          std::to_string(body.size()) + "\r\n\r\n" + body;
}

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
             EXPECT_FALSE(request->GetUserAgent(agent));
             EXPECT_TRUE(request->GetOstrelClient(client));
             EXPECT_EQ("unset", agent + client);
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
             write(reply, "<t/>");
             reply->FlushFault();
          },
          Response(failed, Envelope("<t/>"))},
         {"begun again",
          [&](SoapRequest*, Reply* reply, Session*) {
             write(reply, "<half>");
             reply->ResetFault();
             reply->WriteReply(Element("f").Get());
             EXPECT_THROW(reply->ResetResponse(), IOException);
          },
          Response(failed, Envelope("<f/>"))},
         {"later",
          [](SoapRequest*, Reply* reply, Session*) {
             System::GetThreadPoolOrApps()->PostLongTask(
                   [kept = Ref<Reply>(reply)] { kept->FlushResponse(); });
          },
          Response("200 OK", Envelope(""))},
         {"thrown", [](SoapRequest*, Reply*, Session*) { throw 1; }, ""},
   };
   for (const auto& item : cases) {
      On(item.action, item.answer);
   }
   Start();
   for (const auto& item : cases) {
      EXPECT_EQ(item.response, Call(item.action)) << item.action;
   }
   _soap->SetDispatcher(nullptr);
   EXPECT_TRUE(Call("empty").starts_with("HTTP/1.1 500 "));
}

TEST_F(SoapOnHttpTest, ALargeReplyArrivesWhole) {
   static const std::string text(3'000'000, 'x');
   On("large", [](SoapRequest*, Reply* reply, Session*) {
      const Ref<Xml::ElementNode> element = Element("x");
      Ref<Xml::TextNode> content;
      Xml::CreateTextNode(content);
      content->SetText(text);
      element->AppendChild(content.Get());
      reply->WriteReply(element.Get());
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
   const std::string response =
         Exchange("POST / HTTP/1.0\r\nSOAPAction: large\r\nContent-Length: 0\r\n\r\n");
   EXPECT_TRUE(response.ends_with("\r\n\r\n" + Envelope("<x>" + text + "</x>")));
   EXPECT_TRUE(response.starts_with("HTTP/1.1 200 OK\r\n"));
}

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
      for (int32_t count; (count = request->Read(buffer, sizeof buffer)) >= 0;) {
         body.append(buffer, static_cast<size_t>(count));
      }
      answer(reply, body);
   });
   struct AsyncReader : ObjectImpl {
      void Read() {
         request->AsyncRead(
               buffer, sizeof buffer,
               [self = Ref<AsyncReader>(this)](SoapRequest*, Exception* exception, int32_t count) {
                  EXPECT_EQ(nullptr, exception);
                  self->body.append(self->buffer, static_cast<size_t>(count));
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
      reader->done = [&, kept = Ref<Reply>(reply)](const std::string& body) {
         answer(kept.Get(), body);
      };
      reader->Read();
   });
   Start();
   for (const size_t size :
        {size_t{0}, size_t{5}, kMostCollected, kMostCollected + 1, 3 * kMostCollected + 7}) {
      std::string body;
      for (size_t i = 0; i < size; ++i) {
         body += static_cast<char>('a' + i * i % 23);
      }
      char length[20];
      snprintf(length, sizeof length, "%zx", size);
      const std::string expected =
            Envelope(std::to_string(size) + " " + std::to_string(std::hash<std::string>()(body)));
      const std::string chunks = size > 0 ? std::string(length) + "\r\n" + body + "\r\n" : "";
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
   client.Send(Head("read", "Expect: 100-continue\r\nContent-Length: 5\r\n"));
   EXPECT_EQ("HTTP/1.1 100 Continue\r\n\r\n", client.ReadUntil("\r\n\r\n"));
   client.Send("12345");
   EXPECT_NE(std::string::npos, client.ReadAll().find("\n5 "));
   // What the reader of a body throws ends its connection only, also for what was there already.
   On("throws", [](SoapRequest* request, Reply*, Session*) {
      static char buffer[10];
      request->AsyncRead(buffer, sizeof buffer, [](SoapRequest*, Exception*, int32_t) { throw 1; });
   });
   EXPECT_EQ("", Exchange(Head("throws", "Content-Length: 5\r\n") + "12345"));
   // Broken framing and a body that ends early reach no dispatcher.
   EXPECT_EQ("", Exchange(Head("none", "Transfer-Encoding: chunked\r\n") + "x\r\n"));
   Client gone(_port);
   gone.Send(Head("none", "Content-Length: 100\r\n") + "half");
   shutdown(gone.GetSocket(), SHUT_WR);
   EXPECT_EQ("", gone.ReadAll());
}

TEST_F(SoapOnHttpTest, SlowClientsLeaveThreadsToOthers) {
   static std::atomic<int> running{0}, most{0};
   On("small", [](SoapRequest* request, Reply* reply, Session*) {
      char buffer[1'000];
      EXPECT_EQ(1'000, request->Read(buffer, sizeof buffer));
      reply->WriteReply(nullptr);
   });
   On("large", [](SoapRequest* request, Reply* reply, Session*) {
      const int now = ++running;
      int seen = most;
      while (now > seen && !most.compare_exchange_weak(seen, now)) {
      }
      char buffer[10'000];
      {
         const ScopeGuard end([] { --running; });
         for (int32_t left = 300'000; left > 0;) {
            left -= request->Read(buffer, std::min<int32_t>(left, sizeof buffer));
         }
      }
      EXPECT_EQ(-1, request->Read(buffer, sizeof buffer));  // ends its turn
      reply->WriteReply(nullptr);
   });
   On("fast", [](SoapRequest*, Reply* reply, Session*) { reply->WriteReply(nullptr); });
   Start();
   // More of each kind than there are threads.
   struct Slow {
      std::unique_ptr<Client> client;
      std::string rest;
   };
   std::vector<Slow> slow;
   const std::string body(300'000, 's');
   for (int i = 0; i < 25; ++i) {
      slow.push_back({std::make_unique<Client>(_port), body.substr(0, 900)});
      slow.back().client->Send(Head("small", "Content-Length: 1000\r\n") + body.substr(0, 100));
      slow.push_back({std::make_unique<Client>(_port), body.substr(0, 20'000)});
      slow.back().client->Send(Head("large", "Content-Length: 300000\r\n") +
                               body.substr(0, 280'000));
   }
   EXPECT_TRUE(WaitUntil([&] { return most == kTurns; }));
   for (int i = 0; i < 20; ++i) {
      EXPECT_TRUE(Call("fast").starts_with("HTTP/1.1 200 OK")) << i;
   }
   // Those who give up take nobody's turn.
   for (size_t i = 0; i < slow.size(); i += 3) {
      slow[i].client.reset();
   }
   for (const Slow& one : slow) {
      if (one.client) {
         one.client->Send(one.rest);
      }
   }
   for (const Slow& one : slow) {
      EXPECT_TRUE(!one.client || one.client->ReadAll().starts_with("HTTP/1.1 200 OK"));
   }
   EXPECT_EQ(kTurns, most);
}

TEST_F(SoapOnHttpTest, ADispatcherMayCallItsOwnServer) {
   const std::string body = Envelope("<a>" + std::string(500'000, 'a') + "</a>");
   const std::string sized = "Content-Length: " + std::to_string(body.size()) + "\r\n";
   const auto parse = [](SoapRequest* request) {
      Ref<Xml::ElementNode> parsed;
      Ref<Xml::Node> header;
      std::string name;
      ParseSoapBody(nullptr, request, parsed, header, name);
      EXPECT_EQ("a", parsed->GetName());
   };
   On("inner", [&](SoapRequest* request, Reply* reply, Session*) {
      parse(request);
      reply->WriteReply(nullptr);
   });
   std::atomic<int> outer{0};
   On("outer", [&](SoapRequest* request, Reply* reply, Session*) {
      parse(request);
      ++outer;
      EXPECT_TRUE(WaitUntil([&] { return outer >= kTurns; }));
      EXPECT_TRUE(Exchange(Head("inner", sized) + body).starts_with("HTTP/1.1 200 OK"));
      reply->WriteReply(nullptr);
   });
   // While there is too much of others.
   _collected->Add(2'000'000);
   Start();
   std::vector<std::future<std::string>> answers;
   for (int i = 0; i < kTurns; ++i) {
      answers.push_back(
            std::async(std::launch::async, [&] { return Exchange(Head("outer", sized) + body); }));
   }
   for (auto& answer : answers) {
      EXPECT_TRUE(answer.get().starts_with("HTTP/1.1 200 OK"));
   }
}

TEST_F(SoapOnHttpTest, WhoSendsTooSlowlyMakesRoomForThoseWhoWait) {
   On("large", [](SoapRequest* request, Reply* reply, Session*) {
      std::string buffer(1'000'000, '\0');
      while (request->Read(buffer.data(), 1'000'000) >= 0) {
      }
      reply->WriteReply(nullptr);
   });
   Ref<Service::Config> config;
   Ref<Service::Config::View> view;
   Service::CreateScratchConfig(config);
   config->GetRootView(view);
   view->Set("readTimeoutMs", 200);
   Start("", view.Get());
   const std::string head = Head("large", "Content-Length: 500000\r\n"), body(500'000, 'b');
   std::vector<std::unique_ptr<Client>> slow;
   for (int i = 0; i < 2 * kTurns; ++i) {
      slow.push_back(std::make_unique<Client>(_port));
      slow.back()->Send(head + body.substr(0, 300'000));
   }
   auto answer = std::async(std::launch::async, [&] { return Exchange(head + body); });
   while (answer.wait_for(std::chrono::milliseconds(10)) != std::future_status::ready) {
      for (const auto& client : slow) {
         (void)!send(client->GetSocket(), "b", 1, MSG_NOSIGNAL);
      }
   }
   EXPECT_TRUE(answer.get().starts_with("HTTP/1.1 200 OK"));
}

TEST_F(SoapOnHttpTest, WhoHoldsBackTheEndOfHisBodyMakesRoomForOthers) {
   On("", [](SoapRequest*, Reply* reply, Session*) { reply->WriteReply(nullptr); });
   _collected = new CollectedMemory(100'000, std::chrono::microseconds(0));
   Start();
   const std::string head = Head("", "Content-Length: 120000\r\n"), body(120'000, 'b');
   Client slow(_port);
   slow.Send(head + body.substr(1));
   EXPECT_TRUE(WaitUntil([&] { return _collected->IsFull(); }));
   EXPECT_TRUE(Exchange(head + body).starts_with("HTTP/1.1 200 OK"));
   EXPECT_EQ(std::string::npos, slow.ReadAll().find("HTTP"));
}

TEST_F(SoapOnHttpTest, AClientKeepsItsSessionOnceItHasLoggedIn) {
   _settings->Set("tarvex/soap/maxSessionCount", "1");
   Ref<Session> session;
   On("who", [&](SoapRequest*, Reply* reply, Session* given) {
      session = given;
      reply->WriteReply(nullptr);
   });
   On("login", [&](SoapRequest*, Reply* reply, Session* given) {
      session = given;
      given->SetAuthData(MakeRef<User>().Get());
      reply->WriteReply(nullptr);
   });
   Start();
   EXPECT_EQ(std::string::npos, Call("who").find("Set-Cookie"));
   // Its request holds the session until shortly after the client has the answer.
   EXPECT_TRUE(WaitUntil([&] { return !session->HasLease(); }));
   const std::string login = Call("login");
   const Ref<Session> own = session;
   const std::string begin = "\r\nSet-Cookie: ostrel_soap_session=\"";
   const size_t at = login.find(begin);
   ASSERT_NE(std::string::npos, at) << login;
   const std::string cookie =
         "Cookie: ostrel_soap_session=" + login.substr(at + begin.size(), 40) + "\r\n";
   EXPECT_TRUE(Call("who", cookie).starts_with("HTTP/1.1 200 OK"));
   EXPECT_EQ(own, session);
   // There may be no other one.
   session.Reset();
   EXPECT_TRUE(Call("who").starts_with("HTTP/1.1 503 Service Unavailable"));
   EXPECT_FALSE(session);
}

TEST_F(SoapOnHttpTest, ServesItsStateAndTheFilesOfItsRoot) {
   char folder[] = "/tmp/soap_test.XXXXXX";
   const std::string root = std::string(mkdtemp(folder)) + "/root";
   std::filesystem::create_directories(root + "/api");
   std::filesystem::create_directories(root + "-other");
   const auto put = [](const std::string& path, const std::string& text) {
      std::ofstream(path) << text;
   };
   put(root + "/api/service.wsdl", "<service/>");
   put(root + "/api/a..b.xsd", "<types/>");
   put(root + "/api/service", "never");
   put(root + "/api/empty.xsd", "");
   put(root + "/large.xsd", std::string(200'000, 'l'));
   put(root + "-other/secret", "secret");
   Start(root);
   const auto get = [this](const std::string& target) {
      return Exchange("GET " + target + " HTTP/1.1\r\nConnection: close\r\n\r\n");
   };
   EXPECT_EQ(Response("200 OK", "<service/>"), get("/api/service?wsdl"));
   EXPECT_EQ(Response("200 OK", "<types/>"), get("/api/a..b.xsd"));
   EXPECT_EQ(Response("200 OK", ""), get("/api/empty.xsd"));
   EXPECT_EQ(Response("200 OK", std::string(200'000, 'l')), get("/large.xsd"));
   const std::string state = get("/service");
   EXPECT_NE(
         std::string::npos,
         state.find("\r\n\r\n<?xml version=\"1.0\" encoding=\"UTF-8\"?><service><instanceId>52 "))
         << state;
   for (const char* target : {"/x/service", "/api/service", "/service?x=1", "/x/service?wsdl"}) {
      EXPECT_EQ(state, get(target)) << target;
   }
   for (const char* target : {"/services", "/api", "/", "/api/service.WSDL", "/api/../api/a..b.xsd",
                              "/api/..", "/%2e%2e/root-other/secret", "/..%5croot-other/secret",
                              "/.../a", "/../root-other/secret", "/api/a..b.xsd?x"}) {
      EXPECT_TRUE(get(target).starts_with("HTTP/1.1 404 Not Found")) << target;
   }
   EXPECT_TRUE(Exchange("HEAD /large.xsd HTTP/1.1\r\nConnection: close\r\n\r\n")
                     .starts_with("HTTP/1.1 400 "));
   _soap->Stop();
   Start();
   EXPECT_TRUE(get("/api/a..b.xsd").starts_with("HTTP/1.1 501 Not Implemented"));
   std::filesystem::remove_all(folder);
   Ref<SoapSvc> none;
   try {
      CreateSoapSvcOnHttp(Service::GetDefaultLoggerSafe(), nullptr, root, none);
      ADD_FAILURE();
   } catch (const NotFoundException& exception) {
      EXPECT_EQ("Tarvex::Soap::CreateSoapSvcOnHttp: wsdlRoot = " + root, exception.what());
   }
}

}  // namespace
