/*
 * Tests when the manager asks the directory about groups, and what it makes of answers that come
 * late, fail or are contradicted. Each test builds on a small tree with two roles, grants
 * permissions to groups, connects users and then hooks a callback into the directory. From that
 * callback a test can see whether the manager is unlocked, stall an answer, throw, or start
 * another logon or change in the middle of the first. Users come in through Connect, or through
 * LogOn with a token that fixes their groups.
 */
#include "tarvex/authorize/group_answers.h"

#include <gtest/gtest.h>

#include <latch>
#include <thread>

#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/testing/authorize_host.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/joined_pool.h"
#include "tarvex/testing/wait_until.h"

using namespace AuthorizeHost;

namespace {

// What a logon has made: who the user is, and the groups that were known by then.
struct Token : public ObjectImpl, public virtual System::AuthTokenHelper {
   Token(uint32_t user, std::set<std::string> names, bool isFromPeer)
         : identity{user, 100, {static_cast<uint32_t>(names.size())}, isFromPeer},
           names(std::move(names)) {}
   void* GetToken() override { return &identity; }

   // Must stay declared before the names: members are initialized in this order, and the count is
   // read from the parameter before that is moved into the field below.
   Platform::Identity identity;
   const std::set<std::string> names;
};

struct TokenDirectory : public Directory {
   // Does nothing by default, so that it can be called without a check; an empty std::function
   // would throw.
   std::function<void()> onGroup = [] {};  // it has been looked up

   void GetUserInfo(const std::string& name, bool isGroup, Ref<UserInfo>& info) override {
      Directory::GetUserInfo(name, isGroup, info);
      if (isGroup) {
         onGroup();
      }
   }
   bool IsGroupMember(UserInfo* group, const std::string& user,
                      System::AuthTokenHelper* token) override {
      // With a token its names alone decide, and the base directory is not asked. Such a token has
      // to be a Token, as the result of the cast is used at once.
      return token ? dynamic_cast<Token*>(token)->names.contains(group->GetName())
                   : Directory::IsGroupMember(group, user, token);
   }
};

class GroupAnswersTest : public testing::Test, protected Host {
protected:
   GroupAnswersTest() : Host(Ref<Directory>(new TokenDirectory)) {
      // a and b are siblings, so a test can change permissions on one and watch the other.
      model->tree = {{"root", {}}, {"a", {"root", ""}}, {"b", {"root", ""}}};
      model->privileges = {{"Doc.A", "Doc"}, {"Doc.B", "Doc"}};
      // Each role has one privilege of its own, so a check for Doc.A or Doc.B also tells which
      // role has counted.
      storage->stored.roles = {{1, {"writer", {"Doc.A"}}}, {2, {"other", {"Doc.B"}}}};
      Store(1, "root", "admin", -1);
      // alice has role 1 on the root from the start. That is why tests expect Doc.A for her there
      // without granting it.
      Store(2, "root", "alice", 1);
      Start();
   }

   // The number stands for the account: two logons with the same name and different numbers are
   // different accounts to the manager.
   Ref<Session> LogOn(const std::string& user, uint32_t number, std::set<std::string> groups,
                      bool isFromPeer = false) {
      Ref<Session> session;
      CreateSession(-1, session);
      const Ref<System::AuthTokenHelper> token(new Token(number, std::move(groups), isFromPeer));
      manager->AddConnection(session.Get(), user, token, false);
      return session;
   }
};

}  // namespace

// The directory may take its time, or need a thread that waits for the manager.
TEST_F(GroupAnswersTest, AreAskedForWhileNobodyWaits) {
   Grant("a", "staff", 1);
   Grant("b", "staff", 2);
   Grant("b", "guests", 1);
   // Stays connected throughout, so that there is a user whose rights the later changes can
   // concern.
   const Ref<Session> bob = Connect("bob");
   int answers = 0;
   directory->onAnswer = [&] {
      ++answers;
      EXPECT_TRUE(manager->IsUnlocked());
   };
   struct Ignored : public ACEResult {
      void Add(int32_t, AuthEntity*, const std::string&, bool, int32_t, bool) override {}
   } ignored;
   PrivSet set;
   // The order matters: modify and revoke work on the permission that grant has made, and remove
   // takes away the privilege that add has brought.
   const std::pair<const char*, std::function<void()>> changes[] = {
         {"logon", [&] { Connect("alice")->CloseSession(); }},
         {"grant", [&] { Grant("a", "guests", 1); }},
         {"modify", [&] { manager->ModifyACE(model->Get("a").Get(), "guests", true, 2, true); }},
         {"revoke", [&] { Revoke("a", "guests"); }},
         {"remove all", [&] { manager->RemoveAssociatedACL("a"); }},
         {"modify role", [&] { manager->ModifyRole(1, "writer", set, false, false); }},
         {"move role", [&] { manager->MoveRolePermissions(1, 2); }},
         {"add",
          [&] {
             manager->AddPrivileges({{"New.A", "New"}}, false);
          }},
         {"store",
          [&] {
             manager->AddPrivilegesToStorage({{"New.B", "New"}});
          }},
         {"remove",
          [&] {
             manager->RemovePrivileges({{"New.A", "New"}});
          }},
         {"validate", [&] { manager->ValidateACEs(ignored); }},
         {"remove role", [&] { manager->RemoveRole(2, false, false); }}};
   for (const auto& [name, change] : changes) {
      answers = 0;
      change();
      // Without a single answer the expectation in the callback would not have run, and the change
      // would pass untested.
      EXPECT_GT(answers, 0) << name;
   }
}

TEST_F(GroupAnswersTest, AreAskedForWhileNobodyWaitsForOneOfManyChanges) {
   constexpr int kChanges = 12;
   Grant("a", "staff", 1);
   std::vector<Ref<Session>> sessions;
   for (int i = 0; i < 10; ++i) {
      const std::string user = "user" + std::to_string(i);
      // Comes before the user connects, so that the logon already finds the membership.
      directory->groups["staff"].insert(user);
      sessions.push_back(Connect(user));
   }
   // The entities are made before the threads start, so no thread reads the tree while it grows.
   for (int i = 0; i < kChanges; ++i) {
      model->tree["e" + std::to_string(i)] = {"root", ""};
   }
   directory->onAnswer = [&] {
      EXPECT_TRUE(manager->IsUnlocked());
      // Stretches each answer, so that the twelve changes overlap.
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   };
   std::vector<std::thread> threads;
   for (int i = 0; i < kChanges; ++i) {
      threads.emplace_back([&, i] { Grant("e" + std::to_string(i), "staff", 1); });
   }
   for (std::thread& thread : threads) {
      thread.join();
   }
}

// It may send a request with our client, and all workers may be asking.
TEST_F(GroupAnswersTest, MayNeedAWorker) {
   Grant("a", "staff", 1);
   const Ref<Session> bob = Connect("bob");
   System::WorkQueue* const queue = CreatePool(4)->GetIoQueue();
   std::atomic<int> unanswered{0};
   directory->onAnswer = [&] {
      // After one failure the later answers no longer wait, or each of them could cost another 20
      // seconds.
      if (unanswered == 0) {
         // Shared with the posted job, which may run only after this callback has given up and
         // returned.
         const auto ran = std::make_shared<std::atomic<bool>>(false);
         queue->Post([ran] { *ran = true; });
         const WaitScope wait;
         const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
         while (!*ran && unanswered == 0) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            // Adds 0 until the time is up and 1 after that, which also ends the loop here and in
            // other threads.
            unanswered += std::chrono::steady_clock::now() > end;
         }
      }
   };
   constexpr int kItems = 120;
   std::atomic<int> done{0};
   // Mixes three kinds of work, 40 items each: item 3 stores a privilege, item 4 logs on user4 and
   // item 5 checks bob.
   for (int i = 0; i < kItems; ++i) {
      queue->Post([&, i] {
         const std::string name = std::to_string(i);
         if (i % 3 == 0) {
            manager->AddPrivilegesToStorage({{"New." + name, "New"}});
         } else if (i % 3 == 1) {
            Connect("user" + name);
         } else {
            manager->HasPrivilege(bob.Get(), "Doc.A");
         }
         ++done;
      });
   }
   EXPECT_TRUE(WaitUntil([&] { return done == kItems; }));
   EXPECT_EQ(unanswered, 0);
}

// Its own client may have waited in vain, which nobody else has to do.
TEST_F(GroupAnswersTest, AreUnknownWhateverTheDirectoryThrows) {
   Grant("a", "guests", 2);
   Grant("b", "staff", -5);
   for (const bool findsGroup : {false, true}) {
      const CapturedLog log;
      int answers = 0;
      directory->onAnswer = [&] {
         EXPECT_TRUE(manager->IsUnlocked());
         // In the first round every answer throws. In the second the odd ones succeed and the even
         // ones throw, so a group is found but the question of membership fails.
         if (!findsGroup || ++answers % 2 == 0) {
            throw IOException("timed out");
         }
      };
      const Ref<Session> session = Connect("alice");
      EXPECT_TRUE(Has(session, "root", "Doc.A"));
      // Her role on the root includes Doc.A, but the permission of staff on b might shut her out.
      // As long as her membership is unknown, she is refused.
      EXPECT_FALSE(Has(session, "b", "Doc.A"));
      session->CloseSession();
      // The log hears of the user, not of each group.
      const std::vector<std::string> lines = log.Lines();
      // The flag serves as the number of lines: none in the first round, one in the second,
      // although two groups have permissions.
      EXPECT_EQ(std::count_if(lines.begin(), lines.end(),
                              [](const auto& line) { return line.ends_with("for alice"); }),
                findsGroup);
   }
}

TEST_F(GroupAnswersTest, DoNotUndoWhatNewerOnesHaveShut) {
   Grant("a", "staff", 1);
   Grant("b", "guests", -5);
   const Ref<Session> session = Connect("alice");
   // She is shut out after one of the answers to a change that concerns her, too. The change of her
   // own permission knows that; it must stay so when the other one is through.
   int answersBefore = 0;
   directory->onAnswer = [&] {
      // Counts only answers that come without the lock, as Grant below would otherwise wait for
      // it. The counter is negative by the time Grant asks for answers itself, so this does not
      // nest.
      if (manager->IsUnlocked() && answersBefore-- == 0) {
         directory->groups["guests"].insert("alice");
         Grant("a", "alice", 1);
         EXPECT_FALSE(Has(session, "b", "Doc.A"));
      }
   };
   // Each round interrupts the change one answer later than the round before.
   for (int i = 0; i < 8; ++i) {
      // A negative counter never reaches zero, so the preparations go undisturbed.
      answersBefore = -1;
      directory->groups["guests"] = {"bob"};
      manager->RemoveAssociatedACL("a");
      Grant("a", "staff", 1);
      EXPECT_TRUE(Has(session, "b", "Doc.A"));
      answersBefore = i;
      Revoke("a", "staff");
      // If the change asked too few questions, the callback did not strike and she keeps her
      // access. With i = 3 and two answers the counter stops at 1, so true is expected; with four
      // it ends below zero and she must stay shut out.
      EXPECT_EQ(Has(session, "b", "Doc.A"), answersBefore >= 0) << i;
   }
}

// Of two changes the one that began first ends last. A logon has asked between their beginnings.
TEST_F(GroupAnswersTest, AreOutdatedByTheLatestChange) {
   Grant("a", "staff", 2);
   Grant("b", "staff", 2);
   const Ref<Session> admin = Connect("admin");
   // One callback per thread: the two threads stall at their own latches, while the main thread
   // has none and passes through.
   static thread_local std::function<void()> onAnswer;
   directory->onAnswer = [] {
      if (onAnswer) {
         onAnswer();
      }
   };
   // The latches fix the order: the removal stops at its first answer, the logon at its second,
   // the main thread completes its change, and then the removal and the logon finish in turn.
   std::latch hasBegun(1), hasAsked(1), isOvertaken(1), isOver(1);
   std::thread change([&] {
      onAnswer = [&] {
         onAnswer = {};
         hasBegun.count_down();
         isOvertaken.wait();
      };
      manager->RemoveAssociatedACL("b");
   });
   hasBegun.wait();
   Ref<Session> bob;
   std::thread logon([&] {
      onAnswer = [&, answers = 0]() mutable {
         if (++answers == 2) {  // the first was that there is such a group
            hasAsked.count_down();
            isOver.wait();
         }
      };
      bob = Connect("bob");
      onAnswer = {};
   });
   hasAsked.wait();
   // Both other threads stand at a latch now, so the set can be changed without a race.
   directory->groups["staff"].erase("bob");
   manager->ModifyACE(model->Get("a").Get(), "staff", true, 2, true);
   isOvertaken.count_down();
   change.join();
   isOver.count_down();
   logon.join();
   // Only staff gives Doc.B on a, and bob has left it. Neither of the two that finished late may
   // bring the old answer back.
   EXPECT_FALSE(Has(bob, "a", "Doc.B"));
}

// Each time that a group is looked up, another user has logged on when that is through.
TEST_F(GroupAnswersTest, ComeToAnEndWhileOthersLogOnWithoutEnd) {
   Grant("b", "staff", 1);
   std::vector<Ref<Session>> sessions{Connect("bob")};
   bool isLoggingOn = false;
   dynamic_cast<TokenDirectory&>(*directory).onGroup = [&] {
      const bool isUnlocked = manager->IsUnlocked();
      EXPECT_TRUE(isUnlocked);
      // Connect looks up groups too and would come back here; the flag stops that. It is also
      // skipped under the lock, for which it would wait.
      if (isUnlocked && !std::exchange(isLoggingOn, true)) {
         sessions.push_back(Connect("user" + std::to_string(sessions.size())));
         isLoggingOn = false;
      }
   };
   Grant("a", "guests", 2);
   // Shows that somebody did log on during the change. That this line is reached at all shows that
   // the change came to an end.
   EXPECT_GT(sessions.size(), 1u);
   EXPECT_TRUE(Has(sessions[0], "a", "Doc.B"));
}

// While a name service is down, a logon knows only a part of the user's groups.
TEST_F(GroupAnswersTest, AreDoubtedWhileTheTokenMayLackTheGroup) {
   Grant("b", "guests", -5);
   Grant("a", "alice", 1);
   Grant("a", "guests", -5);
   for (const bool isMember : {true, false}) {
      directory->unreachable = "guests";
      const Ref<Session> one = LogOn("alice", 1001, {});
      EXPECT_TRUE(Has(one, "root", "Doc.A"));
      // The token lacks guests, but the directory could not be reached, so that proves nothing and
      // b stays shut.
      EXPECT_FALSE(Has(one, "b", "Doc.A"));
      directory->unreachable = "";
      Grant("root", "staff", 2);
      // A change elsewhere, made when the directory can be reached again, must not turn the doubt
      // into a no.
      EXPECT_FALSE(Has(one, "b", "Doc.A"));
      // Nobody had to ask for the group there: her own permission hid it.
      Revoke("a", "alice");
      EXPECT_FALSE(Has(one, "a", "Doc.A"));
      const Ref<Session> two = LogOn(
            "alice", 1001, isMember ? std::set<std::string>{"guests"} : std::set<std::string>{});
      // The second logon settles the question for both sessions: with guests in its token they are
      // refused, without it the role on the root counts.
      for (const Ref<Session>& session : {one, two}) {
         EXPECT_EQ(Has(session, "a", "Doc.A"), !isMember);
         EXPECT_EQ(Has(session, "b", "Doc.A"), !isMember);
      }
      Revoke("root", "staff");
      Grant("a", "alice", 1);
      one->CloseSession();
      two->CloseSession();
   }
}

// A logon of the user's own finds what that of a peer has just heard of the same groups.
TEST_F(GroupAnswersTest, AreDoubtedAlsoWithABetterToken) {
   Grant("a", "staff", 2);
   Grant("b", "guests", -5);
   directory->unreachable = "guests";
   Ref<Session> first;
   directory->onAnswer = [&] {
      if (!first) {
         // Set before the logon, which asks for answers itself and would otherwise start yet
         // another one from here without end.
         CreateSession(-1, first);
         first = LogOn("alice", 1001, {}, true);
      }
   };
   const Ref<Session> second = LogOn("alice", 1001, {});
   directory->unreachable = "";
   Grant("root", "staff", 2);
   EXPECT_FALSE(Has(second, "b", "Doc.A"));
}

TEST_F(GroupAnswersTest, BelongToTheAccountAndNotToItsName) {
   Grant("root", "staff", 2);
   // Takes away her own permission, so that her rights can only come from staff.
   Revoke("root", "alice");
   const Ref<Session> old = LogOn("alice", 1001, {"staff"});
   EXPECT_TRUE(Has(old, "a", "Doc.B"));
   const Ref<Session> renewed = LogOn("alice", 1002, {});
   EXPECT_FALSE(Has(renewed, "a", "Doc.B"));
   EXPECT_EQ(manager->GetUser(renewed.Get()), "alice");
   // The newer account has taken over the name. The old session is still open but has lost its
   // rights and even its user name.
   EXPECT_FALSE(Has(old, "a", "Doc.B"));
   EXPECT_FALSE(manager->HasPrivilege(old.Get(), "Doc.B"));
   EXPECT_FALSE(manager->HasRootAccess(old.Get()));
   EXPECT_EQ(manager->GetUser(old.Get()), "");
   old->CloseSession();
   Grant("a", "alice", 1);
   // Closing the old session must not take the new account's data along: a later grant still
   // reaches it.
   EXPECT_TRUE(Has(renewed, "a", "Doc.A"));
}
