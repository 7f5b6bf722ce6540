/*
 * Checks how a session expires, tells its objects of logins and of its end, numbers its users,
 * answers for its connections and appears in the log. Recorder notes each notice in a list shared
 * with the test and then throws, so a complete list also shows that a failing object doesn't keep
 * the others from being told. Times are in microseconds, and -1 stands for no expiry. The expiry
 * test really sleeps, 210 ms against a limit of 200 ms.
 */
#include "tarvex/session/session.h"

#include <gtest/gtest.h>

#include <chrono>
#include <stdexcept>
#include <thread>

#include "tarvex/core/exception.h"
#include "tarvex/session/dummy_session.h"
#include "tarvex/session/session_log_id.h"
#include "tarvex/testing/captured_log.h"

using namespace Tarvex;

namespace {

using Events = std::vector<std::string>;

// Writes down what it is told, and asks the session for its id as an object may.
class Recorder : public ObjectImpl, public virtual SessionAuthData {
public:
   // The session is a bare pointer: a counted one would form a cycle with the session that holds
   // the recorder. The list must outlive the session.
   Recorder(Session* session, const std::string& name, Events& events)
         : _session(session), _name(name), _events(events) {}

   void SessionClosed() override {
      _events.push_back(_name + " closed with " + _session->GetUserAgent());
      throw std::runtime_error("broken object");
   }
   void AuthDataChanged(bool authenticated) override {
      _events.push_back(_name + (authenticated ? " in" : " out"));
      throw std::runtime_error("broken object");
   }
   std::string GetUserName() override { return _name; }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

private:
   Session* const _session;
   const std::string _name;
   Events& _events;
};

constexpr int64_t kHour = int64_t{3600} * 1'000'000;

}  // namespace

TEST(Session, ExpiresWhenItIsIdle) {
   Ref<Session> session;
   EXPECT_EQ(CreateNamedSession("eternal", -1, session), "eternal");
   EXPECT_EQ(session->GetExpirationDate(), -1);
   EXPECT_FALSE(session->HasExpired());

   EXPECT_NE(CreateSession(kHour, session), "");
   EXPECT_EQ(session->GetExpirationDate(), session->LastActiveTime() + kHour);
   EXPECT_FALSE(session->CloseIfExpired());

   CreateSession(200'000, session);
   std::this_thread::sleep_for(std::chrono::milliseconds(210));
   // HasExpired only reports that the 200 ms are over; the session is still open, and
   // UpdateLastActive brings it back.
   EXPECT_TRUE(session->HasExpired());
   session->UpdateLastActive();
   EXPECT_FALSE(session->HasExpired());
   session->AddLease();
   session->AddLease();
   // One of two leases is left. While it is held there is no expiration date, and the session
   // stays open past its limit.
   session->RemoveLease();
   std::this_thread::sleep_for(std::chrono::milliseconds(210));
   EXPECT_FALSE(session->CloseIfExpired());
   EXPECT_EQ(session->GetExpirationDate(), -1);
   session->RemoveLease();
   session->RemoveLease();  // one too many
   // If the count had dropped to -1 above, this lease would bring it to 0 and HasLease would be
   // false.
   session->AddLease();
   EXPECT_TRUE(session->HasLease());
   session->RemoveLease();
   std::this_thread::sleep_for(std::chrono::milliseconds(210));
   EXPECT_TRUE(session->CloseIfExpired());
   EXPECT_TRUE(session->IsClosed());
}

TEST(Session, TellsItsObjectsOnceOfItsEnd) {
   // Ends the session once by CloseSession, called twice, and once by nothing but the release of
   // the last reference. Both must give the same three events.
   for (const bool closes : {true, false}) {
      Events events;
      Ref<Session> session;
      CreateSession(-1, session);
      session->SetUserAgent("browser");
      session->SetObject("b", new Recorder(session.Get(), "b", events));
      session->SetObject("a", new Recorder(session.Get(), "a", events));
      session->SetObject("removed", new Recorder(session.Get(), "removed", events));
      session->SetObject("removed", nullptr);
      session->SetObject("absent", nullptr);
      session->SetAuthData(new Recorder(session.Get(), "user", events));
      // Drops the notices of the login, so that only those of the end are compared.
      events.clear();
      if (closes) {
         session->CloseSession();
         session->CloseSession();
         Ref<SessionObject> object;
         session->LookupObject("a", object);
         EXPECT_EQ(object, nullptr);
         EXPECT_FALSE(session->IsAuthenticated());
         const auto late = MakeRef<Recorder>(session.Get(), "late", events);
         EXPECT_THROW(session->SetObject("late", late.Get()), InvalidStateException);
         // The number still rises, from 1 for the login above to 2, though a closed session takes
         // no user.
         EXPECT_EQ(session->SetAuthData(late.Get()), 2);
         EXPECT_FALSE(session->IsAuthenticated());
         EXPECT_EQ(session->GetFirstLogin(), 0);
      }
      session.Reset();
      // The order is that of the keys, not of insertion, with the user last.
      EXPECT_EQ(events, (Events{"a closed with browser", "b closed with browser",
                                "user closed with browser"}));
   }
}

TEST(Session, TellsItsObjectsOfLogins) {
   Events events;
   Ref<Session> session;
   CreateSession(-1, session);
   const auto object = MakeRef<Recorder>(session.Get(), "object", events);
   const auto user = MakeRef<Recorder>(session.Get(), "user", events);
   session->SetObject("key", object.Get());
   EXPECT_THROW(session->SetObject("key", user.Get()), AlreadyExistsException);
   // Each call is counted, even one that changes nothing, but the objects hear only of changes.
   EXPECT_EQ(session->SetAuthData(nullptr), 1);
   EXPECT_EQ(events, Events());
   EXPECT_EQ(session->SetAuthData(user.Get()), 2);
   Ref<SessionAuthData> data;
   EXPECT_EQ(session->GetAuthData(data), 2);
   EXPECT_EQ(data, user);
   EXPECT_EQ(session->SetAuthData(nullptr), 3);
   EXPECT_EQ(events, (Events{"object in", "object out"}));
}

TEST(Session, KnowsSinceWhenItHasItsUser) {
   Events events;
   const auto session = MakeRef<DummySession>();
   // The calls are numbered from 1. Logging out, or in again under the same name, keeps the first
   // login, while another name takes the number of its call: bert comes at 6 and keeps 6 at call
   // 7, anne returns at 8. The very first user has 0, not 1.
   const struct {
      const char* user;
      int32_t firstLogin;
   } logins[] = {{"anne", 0},  {"anne", 0}, {nullptr, 0}, {"anne", 0},
                 {nullptr, 0}, {"bert", 6}, {"bert", 6},  {"anne", 8}};
   for (const auto& login : logins) {
      const auto user = MakeRef<Recorder>(session.Get(), login.user ? login.user : "", events);
      const int32_t number = session->SetAuthData(login.user ? user.Get() : nullptr);
      EXPECT_EQ(session->GetFirstLogin(), login.firstLogin) << number;
   }
}

TEST(Session, FindsWhatItsConnectionsAreBoundTo) {
   struct Tcp : ObjectImpl, virtual System::TCPBindingInfo {
      std::string GetAddress() override { return "::1"; }
      int32_t GetPort() override { return 80; }
   };
   const auto session = MakeRef<DummySession>();
   const auto local = MakeRef<Tcp>();
   const auto peer = MakeRef<Tcp>();
   // The pair without a peer isn't the answer, and the last pair doesn't replace the first
   // complete one.
   session->AddBindingInfo(local.Get(), nullptr);
   session->AddBindingInfo(local.Get(), peer.Get());
   session->AddBindingInfo(peer.Get(), local.Get());
   Ref<System::BindingInfo> first;
   Ref<System::BindingInfo> second;
   session->GetBindingInfo(typeid(System::TCPBindingInfo), first, second);
   EXPECT_EQ(first, local);
   EXPECT_EQ(second, peer);
   // Both still hold the pair from above, so this shows that they are reset when no pair has the
   // type.
   session->GetBindingInfo(typeid(System::SSLBindingInfo), first, second);
   EXPECT_EQ(first, nullptr);
   EXPECT_EQ(second, nullptr);
}

TEST(Session, NeverShowsItsIdInTheLog) {
   EXPECT_EQ(SessionLogId("abc").ToString(), "a9993e364706");
   const CapturedLog log;
   Ref<Session> session;
   CreateNamedSession("abc", -1, session);
   session->CloseSession();
   // All lines are compared, so a further line that showed the id would fail the test too.
   EXPECT_EQ(log.Lines(),
             std::vector<std::string>{
                   "verbose Default: CloseSession called for session id=a9993e364706"});
}
