/*
 * Runs the pool with sessions built on SessionMixin, with timers and threads. The fixture makes a
 * pool for each test; Create builds a session and reports its first activity, which brings it into
 * the pool, and Holds asks for it by id. Time-outs are in microseconds and really elapse, so the
 * tests poll for the expected state. The last test has four threads compete for two ids and checks
 * that a lease keeps a session open.
 */
#include "tarvex/session/session_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/string_util.h"
#include "tarvex/counter/stats_builder.h"
#include "tarvex/session/session_mixin.h"
#include "tarvex/session/session_tickets.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;

namespace {

class PooledSession : public System::LockableObjectImpl, public SessionMixin {
public:
   PooledSession(const Ref<SessionPool>& pool, const std::string& id, int64_t idleTimeout = -1)
         : SessionMixin(pool.Get(), id, idleTimeout) {}
};

struct User : ObjectImpl, virtual SessionAuthData {
   explicit User(const std::string& name) : name(name) {}
   void SessionClosed() override {}
   std::string GetUserName() override { return name; }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

   const std::string name;
};

struct AtEnd : ObjectImpl, virtual SessionObject {
   explicit AtEnd(const std::function<void()>& function) : function(function) {}
   void SessionClosed() override { function(); }
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

   const std::function<void()> function;
};

struct SessionPoolTest : testing::Test {
   SessionPoolTest() {
      JoinPool();
      CreateSessionPool(pool);
   }
   // Sessions and their pool hold each other.
   ~SessionPoolTest() override {
      // GetAll returns its own references, so the sessions can leave the pool while the loop
      // closes them.
      for (const Ref<Session>& session : GetAll()) {
         session->CloseSession();
      }
   }

   Ref<PooledSession> Create(const std::string& id, int64_t idleTimeout = -1) {
      const auto session = MakeRef<PooledSession>(pool, id, idleTimeout);
      session->UpdateLastActive();
      return session;
   }
   std::vector<Ref<Session>> GetAll() {
      std::vector<Ref<Session>> sessions;
      pool->GetAllSessions(sessions);
      return sessions;
   }
   // LookupSession also refuses a closed session that is still in the map, so false alone doesn't
   // prove that the entry is gone.
   bool Holds(const std::string& id) {
      Ref<Session> session;
      return pool->LookupSession(id, session);
   }

   Ref<SessionPool> pool;
};

}  // namespace

TEST_F(SessionPoolTest, HoldsSessionsFromTheirFirstActivityToTheirEnd) {
   const auto unused = MakeRef<PooledSession>(pool, "unused");
   EXPECT_FALSE(Holds("unused"));

   const auto closed = Create("closed");
   EXPECT_TRUE(Holds("closed"));
   closed->CloseSession();
   closed->UpdateLastActive();
   EXPECT_FALSE(Holds("closed"));

   const auto unregistered = Create("unregistered");
   EXPECT_TRUE(pool->UnregisterSession("unregistered"));
   EXPECT_FALSE(pool->UnregisterSession("unregistered"));
   EXPECT_TRUE(unregistered->IsClosed());

   // When its last lease goes, a session without a user is closed at once, while one with a user
   // stays open.
   for (const bool authenticated : {false, true}) {
      const auto leased = MakeRef<PooledSession>(pool, "leased");
      leased->AddLease();
      EXPECT_TRUE(Holds("leased"));
      if (authenticated) {
         leased->SetAuthData(new User("anne"));
      }
      leased->RemoveLease();
      EXPECT_EQ(Holds("leased"), authenticated);
      EXPECT_EQ(leased->IsClosed(), !authenticated);
   }
}

TEST_F(SessionPoolTest, FindsTheSessionsOfAUserAndCountsThem) {
   Create("1")->SetAuthData(new User("anne"));
   Create("2")->SetAuthData(new User("Anne"));
   Create("3")->SetAuthData(new User("anne"));
   Create("4")->SetUserBinding("::1");
   std::vector<Ref<Session>> found;
   pool->LookupSessionsByUser("anne", found);
   ASSERT_EQ(found.size(), 2);
   EXPECT_EQ(found[0]->GetId(), "1");
   EXPECT_EQ(found[1]->GetId(), "3");

   std::string ticket;
   EXPECT_TRUE(pool->AcquireSessionTicket("4", ticket));
   PerfCounter::LwStatsBuilderImpl stats;
   pool->GetStats(stats);
   int64_t count = 0;
   EXPECT_TRUE(stats.GetTotalCount("/SessionPool/NumSessions", count));
   EXPECT_EQ(count, 4);
   // Session 4 has no user, hence the empty name. Its ticket count lies below its own levels
   // because the pool calls the session's GetStats before it pops them.
   EXPECT_TRUE(
         stats.GetTotalCount("/SessionPool/Session/Id='1b6453892473'/Username=''/"
                             "ClientIP='::1'/SessionTicket/OutstandingTickets",
                             count));
   EXPECT_EQ(count, 1);
}

TEST_F(SessionPoolTest, ClosesIdleSessions) {
   const auto eternal = Create("eternal");
   const auto late = Create("late", 3'600'000'000);
   const auto idle = Create("idle", 100'000);  // due before the others
   const auto leased = Create("leased", 100'000);
   leased->AddLease();
   const auto busy = Create("busy", 1'000'000);
   ASSERT_TRUE(WaitUntil([&] {
      busy->UpdateLastActive();
      return idle->IsClosed();
   }));
   // 1.2 seconds exceed the busy session's time-out of one second, so it is still open afterwards
   // only if its use has moved the expiration.
   const int64_t end = System::GetMonotonicTime() + 1'200'000;
   ASSERT_TRUE(WaitUntil([&] {
      busy->UpdateLastActive();
      return System::GetMonotonicTime() > end;
   }));
   EXPECT_FALSE(Holds("idle"));
   for (const char* id : {"eternal", "late", "leased", "busy"}) {
      EXPECT_TRUE(Holds(id)) << id;
   }
   // They are looked at again.
   leased->SetAuthData(new User("anne"));
   // Without the user this would close the session at once. With him it is left to the time-out,
   // which the lease had only suspended.
   leased->RemoveLease();
   EXPECT_TRUE(WaitUntil([&] { return leased->IsClosed() && busy->IsClosed(); }));
   EXPECT_EQ(GetAll().size(), 2);
}

// Reap collects all due sessions before it closes the first. That closing runs the callback, which
// leases the second before its turn comes, so the second must be spared although it was due in the
// same sweep. AddLease also reports to the pool, which needs the pool's lock; hence sessions are
// closed without it.
TEST_F(SessionPoolTest, SparesSessionsThatAreUsedWhileOthersAreClosed) {
   // Both are due at once.
   struct Twin : PooledSession {
      Twin(const Ref<SessionPool>& pool, const std::string& id, int64_t date)
            : PooledSession(pool, id, 0), date(date) {}
      int64_t GetExpirationDate() override { return HasLease() ? -1 : date; }

      const int64_t date;
   };
   const int64_t date = System::GetMonotonicTime() + 100'000;
   const auto first = MakeRef<Twin>(pool, "first", date);
   const auto second = MakeRef<Twin>(pool, "second", date);
   std::atomic<bool> isClosed{false};
   first->SetObject("at end", new AtEnd([&] {
                       second->AddLease();
                       isClosed = true;
                    }));
   first->UpdateLastActive();
   second->UpdateLastActive();
   ASSERT_TRUE(WaitUntil([&] { return isClosed.load(); }));
   // Gives the sweep time to come to the second session; the checks could otherwise pass before it
   // was tried.
   std::this_thread::sleep_for(std::chrono::milliseconds(50));
   EXPECT_TRUE(Holds("second"));
   EXPECT_FALSE(second->IsClosed());
}

TEST_F(SessionPoolTest, TicketsReachAnOpenSessionOnce) {
   const auto session = Create("session");
   std::string ticket = "none";
   Ref<Session> found;
   EXPECT_FALSE(pool->AcquireSessionTicket("other", ticket));
   EXPECT_FALSE(pool->UseSessionTicket(ticket, found));
   ASSERT_TRUE(pool->AcquireSessionTicket("session", ticket));
   std::string second;
   ASSERT_TRUE(pool->AcquireSessionTicket("session", second));
   EXPECT_NE(ticket, second);
   EXPECT_TRUE(pool->UseSessionTicket(ticket, found));
   EXPECT_EQ(found, session);
   // A failed use leaves `found` unchanged, and the old reference would also spoil the count at
   // the end.
   found.Reset();
   EXPECT_FALSE(pool->UseSessionTicket(ticket, found));
   session->CloseSession();
   EXPECT_FALSE(pool->UseSessionTicket(second, found));
   EXPECT_EQ(found, nullptr);
   // Nothing keeps the closed session.
   EXPECT_EQ(session->GetRefCount(), 1);
}

TEST_F(SessionPoolTest, TicketsEndWhenAnotherUserLogsIn) {
   const auto session = Create("session");
   session->SetAuthData(new User("anne"));
   std::string first, second;
   ASSERT_TRUE(pool->AcquireSessionTicket("session", first));
   ASSERT_TRUE(pool->AcquireSessionTicket("session", second));
   // A new object with the same name is still the same user, so the first ticket stays good. The
   // second, also taken under anne, ends with the login of bert.
   session->SetAuthData(new User("anne"));
   Ref<Session> found;
   EXPECT_TRUE(pool->UseSessionTicket(first, found));
   session->SetAuthData(nullptr);
   session->SetAuthData(new User("bert"));
   EXPECT_FALSE(pool->UseSessionTicket(second, found));
}

TEST_F(SessionPoolTest, TicketsExpire) {
   // Used without the pool, whose tickets last at least one second; here they can expire after a
   // millisecond.
   const auto tickets = MakeRef<SessionTickets>(Service::CreateLogger("tickets"));
   const auto session = MakeRef<PooledSession>(pool, "session");
   std::string late;
   std::string early;
   ASSERT_TRUE(tickets->AddTicket(session.Get(), 3'600'000'000, late));
   ASSERT_TRUE(tickets->AddTicket(session.Get(), 1'000, early));
   std::this_thread::sleep_for(std::chrono::milliseconds(2));
   EXPECT_EQ(tickets->UseTicket(early), nullptr);
   // Nobody tries to use this one, so it must let go of the session by itself when it expires.
   ASSERT_TRUE(tickets->AddTicket(session.Get(), 1'000, early));
   // The late one holds the session still.
   EXPECT_TRUE(WaitUntil([&] { return session->GetRefCount() == 2; }));
   EXPECT_EQ(tickets->UseTicket(late), session);
   session->CloseSession();
}

// Threads take sessions into use while others leave them and they expire.
TEST_F(SessionPoolTest, NeverEndsALeasedSession) {
   constexpr int kRounds = 20'000;
   std::atomic<int> uses{0};
   std::atomic<int> ticketsUsed{0};
   const auto work = [&](int thread) {
      JoinPool();
      for (int i = 0; i < kRounds; ++i) {
         // The id changes every 100 rounds: 0 to 99 use "0", 100 to 199 use "1", and 200 returns
         // to "0".
         const std::string id = std::to_string(i / 100 % 2);
         Ref<Session> session;
         if (!pool->LookupSession(id, session)) {
            session = Create(id, i % 3 * 10);
         }
         session->AddLease();
         // The session may have closed between the lookup and the lease. If it is open after
         // AddLease, however, it must stay so until RemoveLease, whatever the reaper and the other
         // threads do.
         if (!session->IsClosed()) {
            ++uses;
            if (i % 10 == 0) {
               std::string ticket;
               if (pool->AcquireSessionTicket(id, ticket)) {
                  Ref<Session> found;
                  // This may fail, as another thread can change the user in the meantime, so
                  // successes are just counted. A second use must fail in either case.
                  ticketsUsed += pool->UseSessionTicket(ticket, found);
                  EXPECT_FALSE(pool->UseSessionTicket(ticket, found));
               }
               session->SetAuthData(thread == 0 ? new User("anne") : nullptr);
               std::vector<Ref<Session>> sessions;
               pool->LookupSessionsByUser("anne", sessions);
            }
            EXPECT_FALSE(session->IsClosed());
         }
         session->RemoveLease();
      }
   };
   std::vector<std::thread> threads;
   for (int i = 0; i < 4; ++i) {
      threads.emplace_back(work, i);
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   // Without open sessions and working tickets, the checks in the loop would have proved nothing.
   EXPECT_GT(uses, 0);
   EXPECT_GT(ticketsUsed, 0);
   // What is idle goes at last.
   EXPECT_TRUE(WaitUntil([&] { return GetAll().empty(); }));
}
