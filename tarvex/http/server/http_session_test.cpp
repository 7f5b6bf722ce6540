/*
 * Drives a map with its own pool through a running test server. The handlers resolve a request's
 * session, log somebody in or out, and answer with what ResolveSession said; Visit sends one
 * request and keeps the cookie as a browser would. The harder tests hold requests open, by keeping
 * the response or leaving out a byte of the body, and meanwhile log in from another request, a
 * posted task or the test's own thread, since that decides who gets the cookie. Counters raised by
 * the handlers show when a request has been resolved and the next step may come.
 */
#include "tarvex/http/server/http_session.h"

#include <array>
#include <thread>

#include "tarvex/http/message/uri.h"
#include "tarvex/http/server/http_session_map.h"
#include "tarvex/session/dummy_session.h"
#include "tarvex/testing/http_server.h"
#include "tarvex/testing/wait_until.h"

using namespace HttpTesting;

namespace {

constexpr char kCookie[] = "site";

// Logins make new objects, and the tests expect two with the same name to count as one user.
struct User : ObjectImpl, virtual SessionAuthData {
   explicit User(const std::string& given = "alice") : name(given) {}
   void SessionClosed() override {}
   std::string GetUserName() override { return name; }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}
   const std::string name;
};

// Each answer begins with what became of the session.
class HttpSessionTest : public HttpServerTest {
protected:
   HttpSessionTest() {
      CreateSessionPool(_pool);
      _map = MakeRef<HttpSessionMap>(_pool.Get());
      On("/login", [this](Request* request, Response* response) {
         Resolve(request, response,
                 [](Session* session) { session->SetAuthData(MakeRef<User>().Get()); });
      });
      On("/logout", [this](Request* request, Response* response) {
         Resolve(request, response, [](Session* session) { session->SetAuthData(nullptr); });
      });
      On("/", [this](Request* request, Response* response) {
         Resolve(request, response, [](Session*) {});
      });
      Start();
   }
   ~HttpSessionTest() override {
      std::vector<Ref<Session>> sessions;
      // The map holds the pool, the pool its sessions, and each session an object that holds the
      // map. Unregistering the sessions breaks that circle.
      _pool->GetAllSessions(sessions);
      for (const Ref<Session>& session : sessions) {
         _pool->UnregisterSession(session->GetId());
      }
   }

   void Resolve(Request* request, Response* response, const std::function<void(Session*)>& use) {
      Ref<Session> session;
      const ResolveSessionStatus status =
            ResolveSession(*_map, request, kCookie, response, session);
      EXPECT_EQ(session, response->GetSession());
      if (session) {
         use(session.Get());
      }
      constexpr const char* kNames[] = {"none", "existing", "new", "stale"};
      // The lowest status is -1, for which there is no session, so it takes the name at index 0.
      Write(response, kNames[status + 1]);
      response->Complete();
   }

   // Returns the status, and sets the cookie that the answer brings.
   std::string Visit(const std::string& target, std::string& cookie,
                     const std::string& fields = "") {
      const std::string sent = cookie.empty() ? "" : "Cookie: site=" + cookie + "\r\n";
      const std::string answer = Exchange("GET " + target + " HTTP/1.1\r\nConnection: close\r\n" +
                                          sent + fields + "\r\n");
      const std::string begin = "Set-Cookie: site=\"";
      // Without the header the string stays as it was, so a test can tell that no new cookie came.
      // The value is the 40 hex digits of 20 random bytes.
      if (const size_t at = answer.find(begin); at != answer.npos) {
         cookie = answer.substr(at + begin.size(), 40);
         EXPECT_TRUE(answer.substr(at + begin.size() + 40)
                           .starts_with("\"; Path=/; HttpOnly; Secure\r\n"))
               << answer;
         EXPECT_EQ(cookie.npos, cookie.find_first_not_of("0123456789abcdef"));
         EXPECT_EQ(at, answer.rfind("Set-Cookie"));
      }
      return answer.substr(answer.find("\r\n\r\n") + 4);
   }

   bool IsValid(const std::string& cookie) {
      Ref<HttpSession> found;
      return _map->FindHttpSession(
            cookie, [] { return ""; }, found);
   }

   // Without a request that holds it.
   Ref<Session> Create(const std::string& id) {
      Ref<Session> session;
      EXPECT_TRUE(_map->CreateAppSession(id, kCookie, "", nullptr, session));
      return session;
   }

   Ref<SessionPool> _pool;
   Ref<HttpSessionMap> _map;
};

TEST_F(HttpSessionTest, EachLoginGivesANewCookieAndEndsTheOldOne) {
   std::string cookie;
   EXPECT_EQ("new", Visit("/", cookie));
   EXPECT_EQ("", cookie);
   EXPECT_EQ("new", Visit("/login", cookie));
   const std::string first = cookie;
   EXPECT_EQ("existing", Visit("/", cookie));
   EXPECT_EQ(first, cookie);
   EXPECT_EQ("existing", Visit("/login", cookie));
   EXPECT_NE(first, cookie);
   EXPECT_FALSE(IsValid(first));
   EXPECT_TRUE(IsValid(cookie));
   // The status is found before the logout, hence existing. The client still sends the ended
   // cookie next, which is stale.
   EXPECT_EQ("existing", Visit("/logout", cookie));
   EXPECT_EQ("stale", Visit("/", cookie));
   // The login of a client that chose its cookie itself.
   std::string chosen(40, 'a');
   // A stale cookie is not taken over: the login goes to another session, and the server makes the
   // id.
   EXPECT_EQ("stale", Visit("/login", chosen));
   EXPECT_NE(std::string(40, 'a'), chosen);
}

// Whoever has planted his cookie in a browser asks all the time, and waits for the login there.
TEST_F(HttpSessionTest, OnlyTheAnswerToALoginBringsItsCookie) {
   Ref<Response> waiting[2];
   std::atomic<int> asked{0};
   std::unique_ptr<Client> others[2];
   std::string cookie;
   const auto ask = [&](std::unique_ptr<Client>& client) {
      const int before = asked;
      client = std::make_unique<Client>(_port);
      client->Send("GET /wait HTTP/1.1\r\nConnection: close\r\nCookie: site=" + cookie +
                   "\r\n\r\n");
      EXPECT_TRUE(WaitUntil([&] { return asked > before; }));
   };
   const auto answer = [&](int index) {
      waiting[index]->SendStatus(ResponseCode::Ok);
      return others[index]->ReadAll();
   };
   Ref<Session> session;
   On("/wait", [&](Request* request, Response* response) {
      EXPECT_EQ(ExistingSession, ResolveSession(*_map, request, kCookie, response, session));
      waiting[asked] = response;
      // Raised last, because ask returns on it, and by then the response must be stored and known
      // to the session.
      ++asked;
   });
   // The password is checked elsewhere, and the others ask meanwhile.
   On("/later", [&](Request* request, Response* response) {
      Ref<Session> own;
      EXPECT_EQ(ExistingSession, ResolveSession(*_map, request, kCookie, response, own));
      ask(others[1]);
      // By now three responses of the session could take a cookie, so the login finds its own only
      // if the task still counts as work for this request.
      System::GetThreadPoolOrApps()->PostLongTask([own, kept = Ref<Response>(response)] {
         own->SetAuthData(MakeRef<User>().Get());
         kept->SendStatus(ResponseCode::Ok);
      });
   });
   Visit("/login", cookie);
   ask(others[0]);
   const std::string planted = cookie;
   Visit("/later", cookie);
   EXPECT_NE(planted, cookie);
   EXPECT_TRUE(IsValid(cookie));
   // A thread that works for no request cannot tell which of the two has logged in.
   session->SetAuthData(MakeRef<User>().Get());
   EXPECT_FALSE(IsValid(cookie));
   // With two responses waiting FindResponse returned null, and the old cookie ended without a
   // successor. Once the first is sent, the second is the only one left, and the next login gives
   // it the cookie.
   EXPECT_EQ(std::string::npos, answer(0).find("Set-Cookie"));
   session->SetAuthData(MakeRef<User>().Get());
   EXPECT_NE(std::string::npos, answer(1).find("Set-Cookie"));
}

// He holds back the end of a request until somebody has logged in with the cookie that he planted.
TEST_F(HttpSessionTest, NoRequestOfTheLastUserGoesOnAsTheNextOne) {
   std::atomic<int> begun{0}, served{0};
   // The session of the cookie; the request has another one, too.
   const auto resolve = [this](Request* request, Response* response) {
      Ref<Session> session, other;
      EXPECT_EQ(ExistingSession, ResolveSession(*_map, request, kCookie, response, session));
      // The loss of one session has to count although the request has joined another one after it.
      EXPECT_EQ(NewSession, ResolveSession(*_map, request, "other", response, other));
      return session;
   };
   On("/act", [&](Request* request, Response* response) {
      resolve(request, response);
      ++begun;
      char body[2];
      // The client has announced two bytes and sent one, so the request waits here for the second.
      // If another user logs in before that, it must not get as far as counting.
      if (request->Read(body, sizeof body) == 2) {
         ++served;
         response->SendStatus(ResponseCode::Ok);
      }
   });
   // Outside the handler, because the buffer must last until the read is over, and the handler
   // returns before that.
   char late;
   On("/async", [&](Request* request, Response* response) {
      resolve(request, response);
      EXPECT_EQ(1, request->Read(&late, 1));
      request->AsyncRead(&late, 1,
                         [kept = Ref<Response>(response)](Request*, Exception* error, uint64_t) {
                            EXPECT_TRUE(error);
                         });
      ++begun;
   });
   // Answered later, and before that the login is repeated: with the name that is found there.
   std::atomic<bool> hasLoggedIn{false};
   On("/poll", [&](Request* request, Response* response) {
      const Ref<Session> session = resolve(request, response);
      ++begun;
      System::GetThreadPoolOrApps()->PostLongTask([&, session, kept = Ref<Response>(response)] {
         // By then alice is in the session, and the task repeats her name from mallory's request.
         // LoginChanged sees a login that is not the first of its user and a request that has lost
         // its session, and leaves alice's cookie alone.
         EXPECT_TRUE(WaitUntil([&] { return hasLoggedIn.load(); }));
         Ref<SessionAuthData> user;
         session->GetAuthData(user);
         session->SetAuthData(MakeRef<User>(user->GetUserName()).Get());
         kept->SendStatus(ResponseCode::Ok);
      });
   });
   On("/mallory", [this](Request* request, Response* response) {
      Resolve(request, response,
              [](Session* session) { session->SetAuthData(MakeRef<User>("mallory").Get()); });
   });
   std::string cookie;
   Visit("/mallory", cookie);
   const auto hold = [&](const std::string& path) {
      const int before = begun;
      auto client = std::make_unique<Client>(_port);
      client->Send("POST " + path +
                   " HTTP/1.1\r\nConnection: close\r\nContent-Length: 2\r\nCookie: site=" + cookie +
                   "\r\n\r\na");
      EXPECT_TRUE(WaitUntil([&] { return begun > before; }));
      return client;
   };
   // The silent one does not send its second byte. It is a request of the last user, and must not
   // keep a later login from finding the right response.
   const auto held = hold("/act"), poll = hold("/poll"), silent = hold("/act");
   const auto async = hold("/async");
   EXPECT_EQ("existing", Visit("/login", cookie));
   hasLoggedIn = true;
   held->Send("b");
   EXPECT_EQ("", held->ReadAll());
   async->Send("b");
   EXPECT_EQ("", async->ReadAll());
   EXPECT_EQ("", poll->ReadAll());
   EXPECT_EQ("existing", Visit("/", cookie));
   // Who logs in again keeps his.
   const auto own = hold("/act");
   EXPECT_EQ("existing", Visit("/login", cookie));
   // It is also the only one left for a login on a thread that works for no request.
   Ref<HttpSession> record;
   Ref<Session> session;
   ASSERT_TRUE(_map->FindHttpSession(cookie, nullptr, record) && record->LookupAppSession(session));
   // The test's thread works for no request. FindResponse passes over what may be left of
   // mallory's, so the only candidate is own, which gets the cookie and is the one request counted
   // in served.
   session->SetAuthData(MakeRef<User>().Get());
   own->Send("b");
   const std::string answer = own->ReadAll();
   EXPECT_TRUE(answer.starts_with("HTTP/1.1 200 OK\r\n"));
   EXPECT_NE(std::string::npos, answer.find("Set-Cookie: site="));
   EXPECT_EQ(1, served);
}

// It may ask again and again whether its client is still logged in.
TEST_F(HttpSessionTest, ALongRequestKeepsNoSessionThatIsOver) {
   // Shows through a weak link whether the old session is still in memory, as the session has the
   // only reference once the block below is left.
   struct Mark : WeakLinkableImpl<ObjectImpl> {};
   On("/events", [this](Request* request, Response* response) {
      Ref<Session> session;
      EXPECT_EQ(NewSession, ResolveSession(*_map, request, kCookie, response, session));
      Ref<WeakLink> mark;
      {
         const auto locale = MakeRef<Mark>();
         locale->GetLink(mark);
         session->SetLocale(locale.Get());
      }
      EXPECT_TRUE(_pool->UnregisterSession(session->GetId()));
      // Replaces the old session in the variable and in the response. If the mark lived on,
      // something that the request has collected would still hold it.
      EXPECT_EQ(NewSession, ResolveSession(*_map, request, kCookie, response, session));
      EXPECT_TRUE(mark->IsExpired());
      response->Complete();
   });
   std::string cookie;
   Visit("/events", cookie);
}

// The first who comes posts it.
TEST_F(HttpSessionTest, OneTaskMayDoTheLoginsOfSeveralRequests) {
   constexpr int kClients = 6;
   struct Login {
      std::string name;
      Ref<Session> session;
      Ref<Response> response;
   };
   std::array<Login, kClients> logins;
   // One count hands out the slots, the other says how many are filled, so that the task does not
   // use a slot that is still being written.
   std::atomic<int> come{0}, listed{0};
   On("/login", [&](Request* request, Response* response) {
      const int index = come++;
      Login& own = logins[index];
      own = {request->GetURI().substr(7), nullptr, Ref<Response>(response)};
      EXPECT_EQ(NewSession, ResolveSession(*_map, request, kCookie, response, own.session));
      ++listed;
      if (index == 0) {
         System::GetThreadPoolOrApps()->PostLongTask([&] {
            EXPECT_TRUE(WaitUntil([&] { return listed == kClients; }));
            for (Login& login : logins) {
               // The task works for the first request only. In the other sessions no response has
               // its number, but each has just one that can take a cookie, and that one gets it.
               login.session->SetAuthData(MakeRef<User>(login.name).Get());
               std::exchange(login.response, nullptr)->SendStatus(ResponseCode::Ok);
            }
         });
      }
   });
   std::string cookies[kClients];
   {
      std::vector<std::jthread> clients;
      for (int i = 0; i < kClients; ++i) {
         clients.emplace_back([&, i] { Visit("/login?" + std::to_string(i), cookies[i]); });
      }
   }
   Ref<Session> session;
   for (int i = 0; i < kClients; ++i) {
      Ref<HttpSession> record;
      ASSERT_TRUE(_map->FindHttpSession(cookies[i], nullptr, record)) << i;
      ASSERT_TRUE(record->LookupAppSession(session));
      Ref<SessionAuthData> user;
      session->GetAuthData(user);
      EXPECT_EQ(std::to_string(i), user->GetUserName());
   }
   // The last of them has planted his cookie, and waits for that of the next user.
   Ref<Response> waiting;
   std::atomic<bool> isWaiting{false};
   On("/wait", [&](Request* request, Response* response) {
      Ref<Session> own;
      EXPECT_EQ(ExistingSession, ResolveSession(*_map, request, kCookie, response, own));
      waiting = response;
      isWaiting = true;
   });
   On("/next", [&](Request*, Response* response) {
      // The thread works for a request that is not in this session. The only open response here is
      // the waiting one, which this login turns into the last user's, and since the thread's
      // number is not 0 it is not accepted: nobody gets the cookie.
      session->SetAuthData(MakeRef<User>().Get());
      response->SendStatus(ResponseCode::Ok);
   });
   Client last(_port);
   last.Send("GET /wait HTTP/1.1\r\nCookie: site=" + cookies[kClients - 1] + "\r\n\r\n");
   EXPECT_TRUE(WaitUntil([&] { return isWaiting.load(); }));
   Visit("/next", cookies[0]);
   waiting->SendStatus(ResponseCode::Ok);
   EXPECT_EQ("", last.ReadAll());
}

// Each thread tells the session's parts of its own login, and the first one is late.
TEST_F(HttpSessionTest, TwoLoginsAtOnceLeaveNobodyWithTheOthersSession) {
   // Holds up the first login that it is told of, before the cookie changes, so that a second one
   // can overtake it.
   struct Gate : ObjectImpl, virtual SessionObject {
      explicit Gate(const std::function<void()>& second) : second(second) {}
      void SessionClosed() override {}
      void AuthDataChanged(bool) override {
         if (++calls == 1) {
            EXPECT_TRUE(WaitUntil([&] { return isOpen.load(); }));
         } else {
            second();
         }
      }
      void GetStats(PerfCounter::LwStatsBuilder&) override {}
      const std::function<void()> second;
      std::atomic<int> calls{0};
      std::atomic<bool> isOpen{false};
   };
   On("/as", [this](Request* request, Response* response) {
      const std::string name = request->GetURI().substr(4);
      Resolve(request, response,
              [&](Session* session) { session->SetAuthData(MakeRef<User>(name).Get()); });
   });
   for (const std::string first : {"mallory", "alice"}) {
      const bool isSame = first == "alice";
      std::string cookie;
      Visit("/as?" + first, cookie);
      Ref<HttpSession> record;
      Ref<Session> session;
      ASSERT_TRUE(_map->FindHttpSession(cookie, nullptr, record) &&
                  record->LookupAppSession(session));
      const auto gate = MakeRef<Gate>([&] {
         Ref<Session> found;
         // Runs while the second login is being told. If mallory was there before, the record's
         // number is below the first login of alice, and it is refused already; after alice
         // herself it still works.
         EXPECT_EQ(isSame, record->LookupAppSession(found));
      });
      session->SetObject("a", gate.Get());  // told before the cookie changes
      Client other(_port);
      other.Send("GET /as?" + first + " HTTP/1.1\r\nConnection: close\r\nCookie: site=" + cookie +
                 "\r\n\r\n");
      EXPECT_TRUE(WaitUntil([&] { return gate->calls == 1; }));
      EXPECT_EQ("existing", Visit("/as?alice", cookie));
      // If the logins are 1, 2 and 3, the held one is 2 and goes on after 3 has been handled. It
      // must change nothing, or it would end the cookie that Visit has just received.
      gate->isOpen = true;
      const std::string answer = other.ReadAll();
      EXPECT_EQ(isSame, answer.starts_with("HTTP/1.1 200 OK\r\n")) << answer;
      EXPECT_EQ(std::string::npos, answer.find("Set-Cookie"));
      EXPECT_EQ("existing", Visit("/", cookie));
   }
}

// Whose head may be on its way already.
TEST_F(HttpSessionTest, ALoginMayMeetTheAnswerToAnotherRequest) {
   std::string cookie;
   Visit("/login", cookie);
   Ref<HttpSession> record;
   Ref<Session> session;
   ASSERT_TRUE(_map->FindHttpSession(cookie, nullptr, record) && record->LookupAppSession(session));
   On("/same", [&](Request*, Response* response) {
      Ref<SessionObject> object;
      session->LookupObject(kHttpSessionKey, object);
      // Joins the response to the session by hand, so that the other thread may find it just as it
      // is being sent.
      dynamic_cast<HttpSessionObj&>(*object).AddResponse(response, 0);
      response->SendStatus(ResponseCode::Ok);
   });
   std::atomic<bool> isDone{false};
   std::thread logins([&] {
      while (!isDone) {
         session->SetAuthData(MakeRef<User>().Get());
      }
   });
   for (int i = 0; i < 100; ++i) {
      // Chance decides whether a login comes before or after the head, hence the many rounds; the
      // answer has to begin normally either way.
      EXPECT_TRUE(Exchange("GET /same HTTP/1.1\r\n\r\n").starts_with("HTTP/1.1 200 OK\r\n"));
   }
   isDone = true;
   logins.join();
}

TEST_F(HttpSessionTest, ARequestShowsTheTokenOfItsSession) {
   // URL decoding would change it, as %2B stands for a plus sign. So it shows that the header is
   // compared as it stands, while the query is decoded.
   const std::string token = "a+b%2B/c==";
   std::string cookie, other;
   Visit("/login", cookie, "Ostrel-CSRF-Token: " + token + "\r\n");
   Visit("/login", other, "X: y\r\n");
   const std::string encoded = URLEncode(token);
   const struct {
      std::string target, fields, status;
   } cases[] = {
         {"/", "ostrel-csrf-token: " + token + "\r\n", "existing"},
         {"/?a=1&Ostrel-CSRF-Token=" + encoded + "&b", "", "existing"},
         {"/?Ostrel-CSRF-Token=" + encoded + "#x", "", "existing"},
         {"/?ostrel-csrf-token=" + encoded, "", "stale"},
         {"/?Ostrel-CSRF-Token=" + encoded, "Ostrel-CSRF-Token:\r\n", "stale"},
         {"/", "Ostrel-CSRF-Token: A+b%2B/c==\r\n", "stale"},
         {"/", "", "stale"},
   };
   // Header names match in any case, the query's name only as written, and a header that is there,
   // even without a value, goes before the query. No row logs in, so the cookie stays the same for
   // the next one.
   for (const auto& item : cases) {
      EXPECT_EQ(item.status, Visit(item.target, cookie, item.fields))
            << item.target << " " << item.fields;
   }
   // This session was made without a token, so what the request shows is not compared.
   EXPECT_EQ("existing", Visit("/", other, "Ostrel-CSRF-Token: any\r\n"));
   Ref<HttpSession> none;
   EXPECT_FALSE(_map->FindHttpSession(cookie, nullptr, none));
}

TEST_F(HttpSessionTest, AtTheLimitTheOldestUnusedSessionGoes) {
   _map->SetParameters({0, 2, ""});
   const Ref<Session> first = Create("1"), second = Create("2");
   // The lease stands for a request at work. It makes second the oldest that may go, though first
   // is older.
   first->AddLease();
   const Ref<Session> third = Create("3");
   EXPECT_FALSE(first->IsClosed());
   EXPECT_TRUE(second->IsClosed());
   third->SetAuthData(MakeRef<User>().Get());
   Ref<Session> none;
   // By now first has a lease and third a user, so nothing may be closed and the limit of 2 holds.
   EXPECT_FALSE(_map->CreateAppSession("4", kCookie, "", nullptr, none));
   EXPECT_FALSE(none);
   std::string cookie;
   EXPECT_EQ("none", Visit("/login", cookie));
   EXPECT_EQ("", cookie);
   // One place more, whoever ends the session, and only one although a copy ends too.
   {
      Ref<SessionObject> shared;
      third->LookupObject(kHttpSessionKey, shared);
      third->CloseSession();
      // The object is told again, as by a copy; its position is already empty, so one place is
      // freed and not two.
      shared->SessionClosed();
   }
   EXPECT_EQ("new", Visit("/login", cookie));
   EXPECT_EQ("existing", Visit("/", cookie));
   EXPECT_FALSE(_map->CreateAppSession("5", kCookie, "", nullptr, none));
   // Zero leaves the timeout as it is, and a negative count means no limit.
   _map->SetParameters({0, -1, ""});
   Create("5");
   EXPECT_EQ(30, _map->GetParameters().sessionTimeout);
   EXPECT_EQ("Ostrel-CSRF-Token", _map->GetParameters().csrfTokenHeaderName);
}

TEST_F(HttpSessionTest, ASessionThatEndsTakesItsCookieAlong) {
   std::string cookie;
   Visit("/login", cookie);
   Ref<HttpSession> record;
   ASSERT_TRUE(_map->FindHttpSession(cookie, nullptr, record));
   EXPECT_EQ(30 * 60'000'000ll, [&] {
      Ref<Session> session;
      EXPECT_TRUE(record->LookupAppSession(session));
      return session->GetConfiguredIdleTimeout();
   }());
   _pool->UnregisterSession(record->GetAppSessionId());
   EXPECT_FALSE(IsValid(cookie));
   Ref<Session> session;
   // The test still holds the record, but that has only the id of the session, which the pool does
   // not know any more.
   EXPECT_FALSE(record->LookupAppSession(session));
   // A login when no response is left that could tell the client.
   session = Create("1");
   session->SetAuthData(MakeRef<User>().Get());
   // LoginChanged found no response and returned before it stored an id. A session without an
   // HttpSessionObj and a null one give the same answer.
   EXPECT_EQ("", GetHttpSessionIdFromAppSession(session.Get()));
   EXPECT_EQ("", GetHttpSessionIdFromAppSession(MakeRef<DummySession>().Get()));
   EXPECT_EQ("", GetHttpSessionIdFromAppSession(nullptr));
}

}  // namespace
