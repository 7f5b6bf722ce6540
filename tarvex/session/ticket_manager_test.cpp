/*
 * Tests the ticket manager with tickets whose end can run a function. The tests share the one
 * manager of the process, so each makes tickets with new ids and leaves none behind. A reference
 * count of 1 shows that the manager has let go of a ticket, and an empty owner shows that the
 * ticket was invalidated.
 */
#include "tarvex/session/ticket_manager.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <stdexcept>
#include <vector>

#include "tarvex/core/exception.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/system/clock.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

using namespace Tarvex;

namespace {

class TestTicket : public TicketMixin, public System::RWLockableObjectImpl {
public:
   using TicketMixin::TicketMixin;

   // The function runs when the ticket's lock is free again. It is taken out before the call, so a
   // second Invalidate doesn't run it again.
   void Invalidate() override {
      TicketMixin::Invalidate();
      if (const auto function = std::exchange(atEnd, nullptr)) {
         function();
      }
   }

   std::function<void()> atEnd;
};

struct TicketManagerTest : testing::Test {
   TicketManagerTest() {
      JoinPool();
      GetTicketManager(manager);
   }

   // The default lifetime is an hour in microseconds; a negative one gives a deadline in the past.
   static Ref<TestTicket> Create(int32_t uses, int64_t lifetime = 3'600'000'000) {
      return MakeRef<TestTicket>("anne", uses, System::GetMonotonicTime() + lifetime);
   }
   bool Find(const std::string& id) {
      Ref<Ticket> ticket;
      manager->FindTicket(id, ticket);
      return ticket != nullptr;
   }

   Ref<TicketManager> manager;
};

}  // namespace

TEST_F(TicketManagerTest, TicketsCanBeUsedAsOftenAsTheyAllow) {
   const auto ticket = Create(3);
   const std::string id = ticket->GetID();
   EXPECT_EQ(id.size(), 47) << id;
   manager->AddTicket(ticket.Get());
   EXPECT_THROW(manager->AddTicket(MakeRef<TestTicket>(*ticket).Get()), AlreadyExistsException);
   EXPECT_FALSE(manager->CheckTicket(nullptr));
   EXPECT_TRUE(manager->CheckTicket(ticket.Get()));
   EXPECT_FALSE(manager->CheckTicket("Anne", id));  // costs a use
   EXPECT_TRUE(Find(id));
   // The three uses went to two checks and one search. This search finds none left, and the
   // manager lets the ticket go.
   EXPECT_FALSE(Find(id));
   EXPECT_EQ(ticket->GetRefCount(), 1);
   EXPECT_EQ(ticket->GetOwner(), "");

   const auto expired = Create(3, -1);
   const std::string expiredId = expired->GetID();
   manager->AddTicket(expired.Get());
   // False whether this check or a sweep gets to the ticket first.
   EXPECT_FALSE(manager->CheckTicket("anne", expiredId));
   EXPECT_THROW(expired->UseTicket(), TicketExpiredException);
   EXPECT_THROW(Create(0)->UseTicket(), TicketExpiredException);
}

TEST_F(TicketManagerTest, RemovesTicketsThatHaveForgottenTheirId) {
   for (const bool isInvalid : {false, true}) {
      const auto ticket = Create(3);
      const std::string id = ticket->GetID();
      manager->AddTicket(ticket.Get());
      if (isInvalid) {
         // The ticket's own id is empty now, so only its address leads to the entry.
         ticket->Invalidate();
      }
      manager->RemoveTicket(ticket.Get());
      manager->RemoveTicket(ticket.Get());
      EXPECT_EQ(ticket->GetRefCount(), 1);
      EXPECT_FALSE(Find(id));
      EXPECT_THROW(ticket->UseTicket(), TicketExpiredException);
   }
}

TEST_F(TicketManagerTest, DropsExpiredTickets) {
   const auto late = Create(1);
   const auto broken = Create(1, 100'000);
   const auto early = Create(1, 50'000);
   const auto added = Create(1, 200'000);
   broken->atEnd = [] { throw std::runtime_error("broken ticket"); };
   early->atEnd = [&] { manager->AddTicket(added.Get()); };  // while a sweep runs
   // The deadlines are added from the latest to the earliest, an hour, 100 ms and 50 ms, so the
   // sweep has to be brought forward twice.
   for (const auto& ticket : {late, broken, early}) {
      manager->AddTicket(ticket.Get());
   }
   // The ticket added enters the manager only through the function of early. Its end shows that a
   // ticket may call the manager during a sweep and that later sweeps follow in spite of the
   // broken one.
   for (const auto& ticket : {broken, early, added}) {
      EXPECT_TRUE(WaitUntil([&] { return ticket->GetOwner() == ""; }));
   }
   EXPECT_TRUE(manager->CheckTicket(late.Get()));
   manager->RemoveTicket(late.Get());
}

TEST_F(TicketManagerTest, CountsTheUsesOfAllThreads) {
   constexpr int kUses = 2000;
   const auto ticket = Create(kUses);
   const std::string id = ticket->GetID();
   manager->AddTicket(ticket.Get());
   std::atomic<int> used{0};
   std::vector<std::thread> threads;
   for (int i = 0; i < 4; ++i) {
      threads.emplace_back([&] {
         // Each thread stops at its first refusal. The uses may be spread over the threads in any
         // way, but their sum must be exact.
         while (manager->CheckTicket("anne", id)) {
            ++used;
         }
      });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
   EXPECT_EQ(used, kUses);
   EXPECT_EQ(ticket->GetRefCount(), 1);
}
