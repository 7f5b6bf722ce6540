/*
 * Drives the authorization manager through a fake host made of a small entity tree, a storage, a
 * user directory and hooks that run in the middle of single operations. A test fills storage and
 * tree, calls Start to get a manager into the shared manager reference, then grants roles,
 * connects sessions and asks what they may do. The stored data outlives a manager, so a second
 * Start works on what the first one left. Changes are judged by the rights of model->session, and
 * while that is null they are not restricted. In these tests role -1 gives full rights, -2 lets a
 * user read and -5 shuts him out.
 */
#include "tarvex/authorize/authorize_manager.h"

#include <gtest/gtest.h>

#include <thread>

#include "tarvex/authorize/entity_cache.h"
#include "tarvex/authorize/user_data.h"
#include "tarvex/testing/authorize_host.h"
#include "tarvex/testing/captured_log.h"

using namespace AuthorizeHost;

namespace {

using Texts = std::vector<std::string>;

// root has a and b; c lies in a and in b, d in c.
class AuthorizeManagerTest : public testing::Test, protected Host {
protected:
   // The two names after an entity are its parents, and the second may be empty. Doc.Deep alone
   // carries the extra flag that makes a check look at the parent too. Role 1 holds just Doc.A,
   // and permission 1 makes admin the administrator, so that a plain Start has nothing to add or
   // remove.
   AuthorizeManagerTest() {
      model->tree = {{"root", {}},
                     {"a", {"root", ""}},
                     {"b", {"root", ""}},
                     {"c", {"a", "b"}},
                     {"d", {"c", ""}}};
      model->privileges = {{"Doc.A", "Doc"}, {"Doc.B", "Doc"}, {"Doc.Deep", "Doc", true}};
      storage->stored.roles[1] = {"writer", {"Doc.A"}};
      Store(1, "root", "admin", -1);
   }

   // Needs a started manager, because the indexes are its own, and a name it does not know throws.
   // A set built before privileges are removed and added may mean others afterwards.
   PrivSet SetOf(const Texts& ids) {
      PrivSet set;
      for (const std::string& id : ids) {
         set.set(manager->PrivIdToIndex(id));
      }
      return set;
   }
   // Reads the storage and not the manager, so it shows what a restart would find. Role -1 for
   // admin on the root, passed on to what lies below, gives "admin@root=-1+ "; without passing on,
   // the plus is missing. Each entry ends in a space, and a secondary permission looks like a
   // primary one.
   std::string StoredPermissions() const {
      std::string text;
      for (const auto& [id, permission] : storage->stored.permissions) {
         text += permission->principal + "@" + permission->entityId + "=" +
                 std::to_string(permission->roleId) + (permission->propagate ? "+ " : " ");
      }
      return text;
   }
   // GetRole fills all its output arguments; the name and the system flag are dropped here.
   std::list<std::string> PrivilegesOf(int32_t role) {
      std::string name;
      bool system;
      std::list<std::string> ids;
      manager->GetRole(role, name, system, ids);
      return ids;
   }
};

// Keeps the entries in the order in which the manager hands them over, so a comparison also checks
// that order. Unlike StoredPermissions it does not show whether a permission is passed on.
struct Listed : public ACEResult {
   void Add(int32_t, AuthEntity* entity, const std::string& principal, bool, int32_t role,
            bool) override {
      found.push_back(principal + "@" + entity->GetId() + "=" + std::to_string(role));
   }
   Texts found;
};

}  // namespace

// --- Start ---

TEST_F(AuthorizeManagerTest, StartsWithAFullAdministrator) {
   // The first column writes to the storage before the start, the second is what the storage must
   // hold after it. Where nobody has a full role on the root that reaches below it, the default
   // principal admin gets one.
   const struct {
      std::function<void()> store;
      const char* after;
   } cases[] = {
         {[] {}, "admin@root=-1+ "},
         // Permissions, but none on the root.
         {[&] { Store(5, "a", "alice", -1); }, "alice@a=-1+ admin@root=-1+ "},
         // One that does not reach below the root is changed.
         {[&] { Store(5, "root", "admin", -1, false); }, "admin@root=-1+ "},
         // A secondary permission is neither a duplicate nor a reason for another administrator.
         {[&] {
             // Both entries stay and no admin joins them: the primary one already makes alice an
             // administrator, and the secondary one beside it is no repetition.
             Store(5, "root", "alice", -1);
             Store(6, "root", "alice", -1, true, true);
          },
          "alice@root=-1+ alice@root=-1+ "},
         // Below the root, the primary one stays even if it is stored later.
         {[&] {
             Store(1, "root", "bob", -1);
             Store(5, "a", "alice", 1, true, true);
             Store(6, "a", "alice", -2);
          },
          "bob@root=-1+ alice@a=1+ alice@a=-2+ "},
   };
   for (const auto& test : cases) {
      // Takes away the permission from the constructor and those of the previous case, so that
      // each case starts from its own entries alone.
      storage->stored.permissions.clear();
      test.store();
      EXPECT_TRUE(Start());
      EXPECT_EQ(StoredPermissions(), test.after);
      EXPECT_EQ(removed, Texts());
   }
}

// Permission 2 names an unknown entity, 3 an unknown role, and 5 repeats the pair of 4. Start must
// drop these three, keep 4 and still succeed. The log names all three, while the removed list has
// entries only for the two on the known entity a.
TEST_F(AuthorizeManagerTest, RemovesStoredPermissionsThatNoLongerFit) {
   Store(2, "gone", "alice", -1);
   Store(3, "a", "alice", 77);
   Store(4, "a", "alice", 1);
   Store(5, "a", "alice", -2);
   // A privilege that is not known costs neither the role nor the permissions that use it; it is
   // logged and passed over.
   storage->stored.roles[1].privileges.push_back("Doc.Gone");
   // Has to exist before Start, which writes the lines looked for below.
   const CapturedLog log;
   EXPECT_TRUE(Start());
   EXPECT_EQ(removed, (Texts{"alice on a: 3", "alice on a: 4"}));
   EXPECT_EQ(StoredPermissions(), "admin@root=-1+ alice@a=1+ ");
   const Texts lines = log.Lines();
   for (const char* text : {"Removing invalid permission 2: unknown entity",
                            "Removing invalid permission 3: role with id 77 not found",
                            "Removing invalid permission 5: permission already exists",
                            "Role referred to invalid privilege Doc.Gone, ignoring"}) {
      // The lines are compared by their ends, so what the log puts before the message does not
      // matter. A count of one also catches a message that is written twice.
      EXPECT_EQ(std::count_if(lines.begin(), lines.end(),
                              [&](const auto& line) { return line.ends_with(text); }),
                1)
            << text;
   }
}

// Without stored permissions the start depends on the default principal, and this one is unknown
// to the directory. A manager that nobody could administer must not start.
TEST_F(AuthorizeManagerTest, DoesNotStartWithoutRules) {
   storage->stored.permissions.clear();
   directory->defaultPrincipal = {"nobody", false};
   EXPECT_FALSE(Start());
   EXPECT_NE(manager, nullptr);
   directory->defaultPrincipal = {"admin", false};
   // The new administrator has to reach the storage, so a refused commit fails the start as well.
   storage->refuses = [](const std::string& operation) { return operation == "commit"; };
   EXPECT_FALSE(Start());
   // A refusal of this operation does not fail the start, though no permission is stored then.
   storage->refuses = [](const std::string& operation) { return operation == "book"; };
   EXPECT_TRUE(Start());
   EXPECT_EQ(StoredPermissions(), "");
   AuthorizeManager::Shutdown();
   Ref<AuthorizeManager> instance;
   AuthorizeManager::GetInstance(instance);
   EXPECT_EQ(instance, nullptr);
}

// The tree was not complete, or the storage gave up in the middle.
TEST_F(AuthorizeManagerTest, ChangesNothingByAStartThatFails) {
   Store(2, "root", "alice", 1);
   Store(3, "a", "alice", -5);
   Store(4, "b", "alice", 77);
   ASSERT_TRUE(Start());
   EXPECT_EQ(removed, Texts{"alice on b: 3"});
   // Puts the invalid permission back, so that every later start has something to remove and a
   // removal that came too early would show in the stored text.
   Store(4, "b", "alice", 77);
   const std::string stored = StoredPermissions();
   const Ref<AuthorizeManager> before = manager;
   const Ref<Session> session = Connect("alice");
   // alice has role 1 from the root and is shut out on a, so the old manager must go on denying
   // Doc.A on a and granting it on b.
   const auto expectNothingChanged = [&] {
      EXPECT_FALSE(Start());
      EXPECT_EQ(removed, Texts());
      EXPECT_EQ(StoredPermissions(), stored);
      EXPECT_EQ(manager, before);
      EXPECT_FALSE(Has(session, "a", "Doc.A"));
      EXPECT_TRUE(Has(session, "b", "Doc.A"));
   };
   const auto tree = model->tree;
   // With an empty tree every permission names an unknown entity. If the start removed them before
   // it found out that it cannot go on, all stored rights would be lost.
   model->tree.clear();
   directory->defaultPrincipal = {"nobody", false};
   EXPECT_FALSE(Start());
   EXPECT_EQ(removed, Texts());
   EXPECT_EQ(StoredPermissions(), stored);
   model->tree = tree;
   directory->defaultPrincipal = {"admin", false};
   // The exception must not leave Start; it becomes a plain false.
   storage->onLoad = [](auto&) { throw IOException("the file is damaged"); };
   expectNothingChanged();
   // The administrator would have to come in the place of a permission that goes.
   storage->onLoad = [](auto&) {};
   // Now the permission of admin is invalid too, so a start has to remove 1 and 4 and add a new
   // administrator. With the commit refused none of this may remain; without the refusal the new
   // entry comes last, after the two of alice.
   storage->stored.permissions.at(1)->roleId = 77;
   const std::string withoutAdmin = StoredPermissions();
   storage->refuses = [](const std::string& operation) { return operation == "commit"; };
   EXPECT_FALSE(Start());
   EXPECT_EQ(StoredPermissions(), withoutAdmin);
   storage->refuses = [](const std::string&) { return false; };
   EXPECT_TRUE(Start());
   EXPECT_NE(manager, before);
   EXPECT_EQ(StoredPermissions(), "alice@root=1+ alice@a=-5+ admin@root=-1+ ");
}

// The first Shutdown leaves its completion callback uncalled, and a second manager starts before
// it is called. The late call belongs to the first manager and must not take the second one away
// as the current instance.
TEST_F(AuthorizeManagerTest, OutlivesAStorageThatIsSlowToFinish) {
   std::function<void()> finish;
   storage->onShutdown = [&](const std::function<void()>& done) { finish = done; };
   Start();
   AuthorizeManager::Shutdown();
   Start();
   finish();
   Ref<AuthorizeManager> instance;
   AuthorizeManager::GetInstance(instance);
   EXPECT_EQ(instance, manager);
   // The earlier hook writes to a local variable of this test by reference, so it is replaced
   // before the variable ends and a later shutdown could call it.
   storage->onShutdown = [](const std::function<void()>& done) { done(); };
}

// --- Sessions ---

TEST_F(AuthorizeManagerTest, AnswersForEveryKindOfSession) {
   Start();
   Grant("d", "alice", 1, false);
   const Ref<Session> root = Connect("boss", true);
   const Ref<Session> alice = Connect("alice");
   Ref<Session> stranger;
   CreateSession(-1, stranger);
   const struct {
      Session* session;
      bool anonymous, writesAnywhere, writes, seesRoot;
      std::list<int32_t> roles;
      const char* name;
   } cases[] = {{nullptr, true, true, true, true, {}, ""},
                {root.Get(), true, true, true, true, {-1}, "boss"},
                {alice.Get(), true, true, false, true, {-3}, "alice"},
                {stranger.Get(), true, false, false, false, {-4}, ""}};
   for (const auto& test : cases) {
      const Ref<AuthEntity> entity = model->Get("c");
      EXPECT_EQ(manager->HasEntityPrivilege(test.session, entity.Get(), "System.Anonymous"),
                test.anonymous);
      EXPECT_EQ(manager->HasPrivilege(test.session, "Doc.A"), test.writesAnywhere);
      EXPECT_EQ(manager->HasEntityPrivilege(test.session, entity.Get(), "Doc.A"), test.writes);
      EXPECT_EQ(manager->HasRootAccess(test.session), test.seesRoot);
      // The 99 shows that GetEntityRoles replaces what is in the list, also when the answer is
      // empty, as for the null session.
      std::list<int32_t> roles{99};
      manager->GetEntityRoles(test.session, entity.Get(), roles);
      EXPECT_EQ(roles, test.roles);
      EXPECT_EQ(manager->GetUser(test.session), test.name);
   }
   // A bare nullptr must find its overload, though a session, a user record and a name can stand
   // in the same place.
   EXPECT_TRUE(manager->HasEntityPrivilege(nullptr, model->Get("c").Get(), "Doc.A"));
   manager->RemoveConnection(nullptr);
   // Privilege names are compared by case, and an unknown one is an error instead of a denial.
   EXPECT_THROW(manager->HasPrivilege(alice.Get(), "system.anonymous"),
                AuthPrivilegeNotFoundException);
   // The entries for d hold and the one for a does not. The check stops at the first failure, so
   // passed is 1; counting on past it would give 2.
   int32_t passed = -1;
   EXPECT_FALSE(manager->HasEntityPrivilegeList(
         alice.Get(),
         {{model->Get("d"), "Doc.A"}, {model->Get("a"), "Doc.A"}, {model->Get("d"), "Doc.A"}},
         passed));
   EXPECT_EQ(passed, 1);
}

// Runs once with an ordinary and once with a root session, both under the name alice. Ending one
// session must not touch the other, and when the last one ends the name and a user record that is
// still held must stop granting as well.
TEST_F(AuthorizeManagerTest, GrantsNothingToClosedSessions) {
   Start();
   Grant("a", "alice", 1);
   for (const bool root : {false, true}) {
      const Ref<Session> session = Connect("alice", root);
      const Ref<Session> other = Connect("alice");
      Ref<UserData> kept;
      manager->GetUserData(other.Get(), kept);
      EXPECT_TRUE(Has(session, "a", "Doc.A"));
      manager->RemoveConnection(session.Get());
      EXPECT_FALSE(Has(session, "a", "Doc.A"));
      EXPECT_FALSE(manager->HasPrivilege(session.Get(), "Doc.A"));
      EXPECT_FALSE(manager->HasRootAccess(session.Get()));
      EXPECT_EQ(manager->GetUser(session.Get()), "");
      EXPECT_TRUE(Has(other, "a", "Doc.A"));
      // A question by name is answered from the user's open sessions. It still holds here because
      // the other session is open, and fails after that one is closed below.
      EXPECT_TRUE(manager->HasEntityPrivilege("alice", model->Get("a").Get(), "Doc.A"));
      other->CloseSession();
      EXPECT_FALSE(manager->HasEntityPrivilege("alice", model->Get("a").Get(), "Doc.A"));
      EXPECT_FALSE(manager->HasEntityPrivilege(kept.Get(), model->Get("a").Get(), "Doc.A"));
      // A session that is closed cannot be logged on again. The refused call must not bring the
      // user back by name either, which the next line checks.
      EXPECT_FALSE(manager->AddConnection(other.Get(), "alice", nullptr, root));
      EXPECT_FALSE(manager->HasEntityPrivilege("alice", model->Get("a").Get(), "Doc.A"));
   }
}

// Grants survive a second Start in the storage, logons do not. Old sessions, root ones included,
// and an old user record get nothing from the new manager until the session is added to it again.
TEST_F(AuthorizeManagerTest, GrantsNothingToSessionsOfAnEarlierStart) {
   Start();
   Grant("a", "alice", 1);
   const Ref<Session> alice = Connect("alice");
   Ref<UserData> kept;
   manager->GetUserData(alice.Get(), kept);
   const Ref<Session> root = Connect("boss", true);
   Start();
   for (const Ref<Session>& session : {alice, root}) {
      EXPECT_FALSE(Has(session, "a", "Doc.A"));
      EXPECT_FALSE(manager->HasPrivilege(session.Get(), "Doc.A"));
      EXPECT_FALSE(manager->HasRootAccess(session.Get()));
   }
   EXPECT_FALSE(manager->HasEntityPrivilege(kept.Get(), model->Get("a").Get(), "Doc.A"));
   manager->AddConnection(alice.Get(), "alice", nullptr, false);
   EXPECT_TRUE(Has(alice, "a", "Doc.A"));
}

// Logon, grant and revocation spell the name in three ways that differ in case. If the revocation
// compared them exactly, the right would stay.
TEST_F(AuthorizeManagerTest, RevokesFromEverySpellingOfAName) {
   directory->users.insert("CORP\\alice");
   Start();
   const Ref<Session> session = Connect("CORP\\ALICE");
   Grant("a", "corp\\alice", 1);
   EXPECT_TRUE(Has(session, "a", "Doc.A"));
   Revoke("a", "corp\\ALICE");
   EXPECT_FALSE(Has(session, "a", "Doc.A"));
}

// While the directory is down, the logon succeeds but the right through staff is missing. Sessions
// of one user share their data, so a later logon that gets the groups also helps the earlier
// session.
TEST_F(AuthorizeManagerTest, AsksAgainForGroupsAtTheNextLogon) {
   Start();
   Grant("a", "staff", 1);
   Grant("b", "guests", -5);
   directory->isDown = true;
   const Ref<Session> early = Connect("alice");
   EXPECT_FALSE(Has(early, "a", "Doc.A"));
   directory->isDown = false;
   // The returned session is dropped at once; what counts is that the logon asks for the groups
   // again.
   Connect("alice");
   EXPECT_TRUE(Has(early, "a", "Doc.A"));
}

// Both users can read from the root, so a change in the answers comes from the groups alone. Every
// Connect here is a new logon and sees the members as they are at that moment.
TEST_F(AuthorizeManagerTest, KnowsAGroupByItsNameAlone) {
   Start();
   Grant("root", "alice", -2);
   Grant("root", "bob", -2);
   Grant("a", "staff", 1);
   Grant("b", "guests", -5);
   EXPECT_TRUE(Has(Connect("alice"), "a", "Doc.A"));

   // alice is now in visitors, which the directory links to staff. The grant names staff, so she
   // must not get it through that link.
   directory->groups = {{"visitors", {"alice"}}};
   directory->heirs = {{"staff", "visitors"}};
   EXPECT_FALSE(Has(Connect("alice"), "a", "Doc.A"));
   EXPECT_TRUE(Has(Connect("bob"), "b", "System.Read"));
   directory->groups["guests"] = {"bob"};
   EXPECT_FALSE(Has(Connect("bob"), "b", "System.Read"));
}

// The directory gives no groups without a token. The first logon has none; the second brings one,
// and the session from the first logon must profit too.
TEST_F(AuthorizeManagerTest, AsksAgainWithTheFirstToken) {
   struct Token : public ObjectImpl, public virtual System::AuthTokenHelper {
      // The value is null, so the helper being there is what makes the difference.
      void* GetToken() override { return nullptr; }
   };
   Start();
   Grant("a", "staff", 1);
   directory->needsTokens = true;
   const Ref<Session> early = Connect("alice");
   EXPECT_FALSE(Has(early, "a", "Doc.A"));
   Ref<Session> session;
   CreateSession(-1, session);
   manager->AddConnection(session.Get(), "alice", Ref<System::AuthTokenHelper>(new Token), false);
   EXPECT_TRUE(Has(early, "a", "Doc.A"));
}

// While it is unknown whether alice is in guests, a permission of guests that could take something
// from her is treated as if it did. On a and b that denies Doc.A. c still gets it from the root
// through a, because the entry on a does not reach below. When the entry on b is revoked, the
// doubt ends without a new logon.
TEST_F(AuthorizeManagerTest, LiftsWhatAnUnreachableGroupMayHaveForbidden) {
   Start();
   Grant("root", "alice", 1);
   Grant("a", "guests", -5, false);
   Grant("b", "guests", -5);
   Grant("d", "guests", -1);
   directory->isDown = true;
   const Ref<Session> session = Connect("alice");
   EXPECT_FALSE(Has(session, "a", "Doc.A"));
   EXPECT_FALSE(Has(session, "b", "Doc.A"));
   EXPECT_TRUE(Has(session, "c", "Doc.A"));
   EXPECT_TRUE(Has(session, "d", "Doc.A"));  // nothing there could forbid it
   Revoke("b", "guests");
   EXPECT_TRUE(Has(session, "b", "Doc.A"));
}

// Who has rights on a needs no way through c to what lies below.
TEST_F(AuthorizeManagerTest, OpensNothingThatIsShutWhileAGroupCannotBeAsked) {
   model->tree["c"] = {"a", ""};
   directory->groups["guests"].insert("alice");
   Start();
   Grant("c", "alice", -5, false);
   Grant("c", "staff", 1);
   Grant("a", "guests", 1);
   for (const char* const unreachable : {"", "guests"}) {
      directory->unreachable = unreachable;
      const Ref<Session> session = Connect("alice");
      EXPECT_FALSE(Has(session, "c", "System.View")) << unreachable;
      EXPECT_TRUE(Has(session, "a", "System.View"));
      EXPECT_TRUE(Has(session, "d", "Doc.A"));
   }
}

// When the paths cannot be found after a move, the caller gets the exception and alice loses the
// sight of the root, not the right on d. Her next logon works out the way again, for the earlier
// session too.
TEST_F(AuthorizeManagerTest, LooksForTheWayAgainAtTheNextLogon) {
   Start();
   Grant("d", "alice", 1);
   const Ref<Session> early = Connect("alice");
   model->onPaths = [] { throw std::runtime_error("no paths"); };
   EXPECT_THROW(manager->NotifyEntityMove({"d"}), std::runtime_error);
   EXPECT_FALSE(manager->HasRootAccess(early.Get()));
   model->onPaths = [] {};
   Connect("alice");
   EXPECT_TRUE(manager->HasRootAccess(early.Get()));
}

TEST_F(AuthorizeManagerTest, AnswersWhoSeesTheRootWhileRightsChange) {
   Start();
   Grant("a", "alice", 1);
   const Ref<Session> session = Connect("alice");
   int answers = 0;
   // A second thread asks while the manager waits for paths, and the hook waits for that thread.
   // If HasRootAccess needed a lock that the running change holds, both would wait without end.
   model->onPaths = [&] {
      std::thread([&] {
         EXPECT_TRUE(manager->HasRootAccess(session.Get()));
         ++answers;
      }).join();
   };
   Grant("b", "alice", 1);
   // Sets the counter back to zero, so that the check after the move counts the move alone. It
   // also proves that the hook ran at all.
   EXPECT_GT(std::exchange(answers, 0), 0);
   manager->NotifyEntityMove({"c"});
   EXPECT_GT(answers, 0);
   // The revocation itself must succeed though the paths fail: the right is withdrawn first of
   // all, and the sight of the root is given up instead of kept on a guess.
   model->onPaths = [] { throw std::runtime_error("no paths"); };
   Revoke("b", "alice");
   EXPECT_FALSE(manager->HasRootAccess(session.Get()));
}

// The entity moves between the question for its place and the answer.
TEST_F(AuthorizeManagerTest, KeepsNoAnswerFromAnOldPlace) {
   Start();
   Grant("a", "alice", 1);
   const Ref<Session> session = Connect("alice");
   bool moved = false;
   model->onPaths = [&] {
      // The flag is set before the move is reported, so paths asked for by the report itself do
      // not start another move.
      if (!std::exchange(moved, true)) {
         model->tree["c"] = {"b", ""};
         std::thread([&] { manager->NotifyEntityMove({"c"}); }).join();
      }
   };
   EXPECT_FALSE(Has(session, "d", "Doc.A"));
   EXPECT_FALSE(Has(session, "d", "Doc.A"));

   model->tree["c"] = {"a", ""};
   manager->NotifyEntityMove({"c"});
   // Must come after the report above: while the flag is still true the hook does nothing, so the
   // next move falls into GetEntityRoles.
   moved = false;
   std::list<int32_t> roles;
   manager->GetEntityRoles(session.Get(), model->Get("d").Get(), roles);
   EXPECT_EQ(roles, std::list<int32_t>());
   EXPECT_FALSE(Has(session, "d", "Doc.A"));
}

// Here every question asked without a lock is followed by a move. A manager that simply asked
// again after each move would not return, so at some point it has to answer in spite of them.
TEST_F(AuthorizeManagerTest, AnswersWhileEntitiesMoveWithoutEnd) {
   Start();
   Grant("a", "alice", 1);
   const Ref<Session> session = Connect("alice");
   model->onPaths = [&] {
      // Reports a move only while the manager is unlocked, so the hook does not call back into a
      // change or a lookup that holds the lock.
      if (manager->IsUnlocked()) {
         manager->NotifyEntityMove({"c"});
      }
   };
   EXPECT_TRUE(Has(session, "d", "Doc.A"));
   std::list<int32_t> roles;
   manager->GetEntityRoles(session.Get(), model->Get("c").Get(), roles);
   EXPECT_EQ(roles, std::list<int32_t>{1});
}

// The tree is changed without telling the manager, and the kept answer for c stays until it is
// dropped. There are three ways to do that: clearing everything, trimming one id, and removing the
// permissions of an entity.
TEST_F(AuthorizeManagerTest, ForgetsAnswersWhenTold) {
   Start();
   Grant("a", "alice", 1);
   const Ref<Session> session = Connect("alice");
   EXPECT_TRUE(Has(session, "c", "Doc.A"));
   model->tree["c"] = {"b", ""};
   EXPECT_TRUE(Has(session, "c", "Doc.A"));
   manager->ClearUserCaches();
   EXPECT_FALSE(Has(session, "c", "Doc.A"));
   model->tree["c"] = {"a", ""};
   // The denial from the line before is kept like any other answer, so without trimming alice
   // would still be refused.
   manager->TrimUserCaches({"c"});
   EXPECT_TRUE(Has(session, "c", "Doc.A"));
   // The entity is gone, and another one gets its id.
   manager->RemoveAssociatedACL("c");
   model->tree["c"] = {"b", ""};
   EXPECT_FALSE(Has(session, "c", "Doc.A"));
}

// Doc.Deep counts on an entity only if the user also has it on the parent. bob has it everywhere
// from the root; alice has full rights on d but nothing on c, so she is refused unless the last
// argument leaves the parent out.
TEST_F(AuthorizeManagerTest, LooksAtTheParentForSomePrivileges) {
   model->tree["lost"] = {};  // has no way up, and is not the root
   Start();
   Grant("d", "alice", -1);
   Grant("root", "bob", -1);
   const Ref<Session> alice = Connect("alice");
   const Ref<Session> bob = Connect("bob");
   EXPECT_TRUE(Has(bob, "d", "Doc.Deep"));
   EXPECT_FALSE(Has(alice, "d", "Doc.Deep"));
   EXPECT_TRUE(manager->HasEntityPrivilege(alice.Get(), model->Get("d").Get(), "Doc.Deep", true));
   // An entity without parents is not taken for the root, so full rights on the root do not reach
   // it.
   EXPECT_FALSE(Has(bob, "lost", "Doc.Deep"));
   EXPECT_FALSE(Has(bob, "lost", "Doc.A"));
}

// The cache answers -1 for an entity it does not hold and 0 for one it holds without the
// privilege. With a bound of 2, two of the four ids remain, and each is there right after it was
// put in. A bound of 0 means no bound.
TEST_F(AuthorizeManagerTest, BoundsTheCacheOfAUser) {
   EntityCache cache(2);
   const auto access = MakeRef<EntityAccess>();
   for (const char* id : {"1", "2", "3", "4"}) {
      cache.CacheAccess(id, access);
      EXPECT_EQ(cache.TestCachedPrivilege(id, 0), 0);
   }
   int kept = 0;
   for (const char* id : {"1", "2", "3", "4"}) {
      kept += cache.TestCachedPrivilege(id, 0) == 0;
   }
   EXPECT_EQ(kept, 2);
   EntityCache unbounded(0);
   for (const char* id : {"1", "2", "3"}) {
      unbounded.CacheAccess(id, access);
   }
   EXPECT_EQ(unbounded.TestCachedPrivilege("1", 0), 0);
   // For an unknown id the index is not looked at, so 5000 gives -1. For the kept id 4 it is, and
   // 1024 lies outside the set.
   EXPECT_EQ(cache.TestCachedPrivilege("5", 5000), -1);
   EXPECT_THROW(cache.TestCachedPrivilege("4", 1024), std::out_of_range);
}

// --- Privileges and roles ---

TEST_F(AuthorizeManagerTest, GivesIndexesToPrivileges) {
   model->crypto = {"Doc.B", "Doc.Key", "Doc.Seal"};
   Start();
   int32_t early = 0;
   PrivSet unknown;
   // No privilege stands behind this bit yet. It must be dropped when the role is made, or the
   // role would gain Doc.Key, which gets index 6 below.
   unknown.set(6);  // the next index
   manager->CreateRole("early", unknown, early);
   EXPECT_EQ(manager->PrivIdToIndex("Doc.Deep"), 5);
   EXPECT_EQ(PrivilegesOf(-6), (std::list<std::string>{"Doc.A", "Doc.Deep", "System.Anonymous",
                                                       "System.Read", "System.View"}));
   const Ref<Session> admin = Connect("admin");
   EXPECT_TRUE(Has(admin, "a", "Doc.B"));
   // One name that exists already refuses the whole call, so New.A is not added either.
   EXPECT_THROW(manager->AddPrivileges({{"New.A", "New"}, {"Doc.A", "Doc"}}, false),
                AuthAlreadyExistsException);
   EXPECT_THROW(manager->PrivIdToIndex("New.A"), AuthPrivilegeNotFoundException);
   EXPECT_THROW(manager->RemovePrivileges({{"System.View", "System"}}),
                AuthSystemPrivilegeException);
   EXPECT_THROW(manager->RemovePrivileges({{"Doc.A", "Doc"}}), AuthPrivilegeRoleExistsException);

   // The index of a removed privilege means another one; the old name means nothing.
   manager->RemovePrivileges({{"Doc.B", "Doc"}, {"Unknown.A", "Unknown"}});
   manager->AddPrivileges({{"New.A", "New"}, {"Doc.Key", "Doc"}}, true);
   // New.A takes index 4, which Doc.B has left, and Doc.Key takes 6. What was kept under index 4
   // now has to answer for New.A.
   EXPECT_EQ(manager->PrivIdToIndex("New.A"), 4);
   EXPECT_EQ(manager->PrivIdToIndex("Doc.Key"), 6);
   EXPECT_TRUE(Has(admin, "a", "New.A"));
   EXPECT_THROW(Has(admin, "a", "Doc.B"), AuthPrivilegeNotFoundException);
   // These three are the System privileges that come with a role; Doc.Key is not among them in
   // spite of the early bit.
   EXPECT_EQ(PrivilegesOf(early).size(), 3u);
   manager->RemovePrivileges({{"New.A", "New"}});
   manager->AddPrivileges({{"Doc.Seal", "Doc"}}, true);
   // Role -6 had New.A but may not have the crypto privilege Doc.Seal. If a bit of New.A stayed
   // behind in the role, a newcomer on the same index would slip in.
   EXPECT_EQ(PrivilegesOf(-6), (std::list<std::string>{"Doc.A", "Doc.Deep", "System.Anonymous",
                                                       "System.Read", "System.View"}));

   std::list<PrivilegeDef> many;
   // Seven privileges exist here: three of System, and Doc.A, Doc.Deep, Doc.Key and Doc.Seal. With
   // 1016 more there are 1023, which is the limit; One.More would be the 1024th.
   for (int i = 0; i < 1023 - 7; ++i) {
      many.push_back({"Many." + std::to_string(i), "Many"});
   }
   many.push_back({"One.More", "One"});
   EXPECT_THROW(manager->AddPrivilegesToStorage(many), AuthPrivilegeMaxNumberReachedException);
   many.pop_back();
   // True means that something new was stored; the same list a second time gives false.
   EXPECT_TRUE(manager->AddPrivilegesToStorage(many));
   EXPECT_FALSE(manager->AddPrivilegesToStorage(many));
   EXPECT_THROW(manager->AddPrivileges({{"One.More", "One"}}, true),
                AuthPrivilegeMaxNumberReachedException);
}

// A change under way, when it is undone, would take them out of the storage again.
TEST_F(AuthorizeManagerTest, StoresPrivilegesBetweenOtherChanges) {
   Start();
   bool isLocked = false;
   // The flag starts as false, so the test also fails if the hook does not run.
   storage->onPrivileges = [&] { isLocked = manager->IsReadLocked(); };
   EXPECT_TRUE(manager->AddPrivilegesToStorage({{"New.A", "New"}}));
   EXPECT_TRUE(isLocked);
}

// Both roles that take in new privileges by themselves are removed first, and adding a privilege
// must manage without them. The new role ends up with four: New.A and the three of System.
TEST_F(AuthorizeManagerTest, AddsPrivilegesAlsoWithoutTheRolesThatHaveThemAll) {
   Start();
   manager->RemoveRole(-1, false, true);
   manager->RemoveRole(-6, false, true);
   manager->AddPrivileges({{"New.A", "New"}}, false);
   EXPECT_EQ(manager->PrivIdToIndex("New.A"), 6);
   int32_t role = 0;
   manager->CreateRole("new", SetOf({"New.A"}), role);
   EXPECT_EQ(PrivilegesOf(role).size(), 4u);
}

TEST_F(AuthorizeManagerTest, TellsTheHostOfRoles) {
   Start();
   Grant("a", "alice", 1);
   const Ref<Session> session = Connect("alice");
   // The list starts after the grant and the logon, so it holds just the events of the role
   // changes.
   Texts events;
   model->onEvent = [&](const std::string& event) { events.push_back(event); };
   int32_t id = 0;
   PrivSet set = SetOf({"Doc.B"});
   set.set(900);  // of no privilege, so it must not mean one that comes later
   EXPECT_THROW(manager->CreateRole("ADMIN", set, id), AuthAlreadyExistsException);
   EXPECT_THROW(manager->CreateRole("", set, id), AuthInvalidRoleNameException);
   manager->CreateRole("reader", set, id);
   EXPECT_EQ(storage->stored.roles.at(id).privileges, std::list<std::string>{"Doc.B"});
   manager->ModifyRole(1, "author", set, false, true);
   // The open session follows the changed role at once, without a new logon.
   EXPECT_TRUE(Has(session, "a", "Doc.B"));
   EXPECT_FALSE(Has(session, "a", "Doc.A"));
   // The first flag asks for a refusal while permissions use the role. Without it, the next call
   // removes the role together with the permission of alice.
   EXPECT_THROW(manager->RemoveRole(1, true, false), AuthRolePermissionsExistException);
   manager->RemoveRole(1, false, false);
   EXPECT_FALSE(Has(session, "a", "Doc.B"));
   EXPECT_EQ(StoredPermissions(), "admin@root=-1+ ");
   // A changed role is reported with its full set, then what came and what went. The user is told
   // before the role is reported, and the refused calls leave no event.
   EXPECT_EQ(events, (Texts{"created reader [Doc.B]", "roles of alice",
                            "modified writer to author [Doc.B System.Anonymous System.Read "
                            "System.View] [Doc.B] [Doc.A]",
                            "permissions of alice", "removed author"}));

   int32_t first = 0;
   int32_t second = 0;
   // The second call finds the role by its set of privileges, so it creates nothing and gives the
   // same id.
   EXPECT_TRUE(manager->FindOrCreateEphemeralRole("tmp", SetOf({"Doc.Deep"}), first));
   EXPECT_FALSE(manager->FindOrCreateEphemeralRole("tmp", SetOf({"Doc.Deep"}), second));
   EXPECT_EQ(first, second);
}

// Role 1 has a privilege that nobody has registered yet. It must survive in the storage through a
// change of the role, since the caller could not have named it in the set.
TEST_F(AuthorizeManagerTest, KeepsThePrivilegesOfAPluginThatIsNotLoaded) {
   storage->stored.roles = {{1, {"writer", {"Doc.A", "Plugin.Use"}}}, {2, {"same", {"Doc.B"}}}};
   Start();
   Grant("a", "alice", 1);
   const Ref<Session> session = Connect("alice");
   PrivSet set = SetOf({"Doc.B"});
   manager->ModifyRole(1, "author", set, false, false);
   EXPECT_EQ(storage->stored.roles[1].privileges, (std::list<std::string>{"Doc.B", "Plugin.Use"}));
   // Nobody gets them by giving the role meanwhile, nor by one that is to have the others alone.
   int32_t exact = 0;
   // Role 1 now has Doc.B as well, but also the waiting Plugin.Use. An exact match for Doc.B alone
   // is therefore role 2.
   EXPECT_FALSE(manager->FindOrCreateEphemeralRole("exact", set, exact));
   EXPECT_EQ(exact, 2);
   Grant("b", "bob", 2);
   const Ref<Session> bob = Connect("bob");
   model->session = bob.Get();
   // bob holds Doc.B on b, yet role 1 would also hand out Plugin.Use as soon as it is registered.
   // alice has role 1 herself and may pass it on below.
   EXPECT_THROW(Grant("b", "alice", 1), NoPermissionException);
   model->session = session.Get();
   Grant("a", "staff", 1);
   model->session = nullptr;
   manager->AddPrivileges({{"Plugin.Use", "Plugin"}, {"Plugin.Other", "Plugin"}}, false);
   EXPECT_TRUE(Has(session, "a", "Plugin.Use"));
   EXPECT_FALSE(Has(session, "a", "Plugin.Other"));
   EXPECT_THROW(manager->RemovePrivileges({{"Plugin.Use", "Plugin"}}),
                AuthPrivilegeRoleExistsException);
   // Plugin.Use is known now, so the same call as before means that the role is to lose it.
   manager->ModifyRole(1, "author", set, false, false);
   EXPECT_EQ(storage->stored.roles[1].privileges, std::list<std::string>{"Doc.B"});
}

TEST_F(AuthorizeManagerTest, LetsCallbacksChangeRoles) {
   Start();
   Grant("a", "alice", 1);
   const Ref<Session> session = Connect("alice");
   bool called = false;
   // The role is changed on the same thread, from inside a grant that holds the write lock. The
   // grant must go on with the changed role; if it finished with what it had read before, Doc.A
   // would come back on a or b.
   model->onPaths = [&] {
      if (manager->IsWriteLocked() && !std::exchange(called, true)) {
         PrivSet set = SetOf({"Doc.B"});
         manager->ModifyRole(1, "writer", set, false, false);
         EXPECT_TRUE(Has(session, "a", "Doc.B"));
      }
   };
   Grant("b", "alice", 1);
   EXPECT_TRUE(called);
   for (const char* entity : {"a", "b"}) {
      EXPECT_TRUE(Has(session, entity, "Doc.B"));
      EXPECT_FALSE(Has(session, entity, "Doc.A"));
   }
}

// A host's system role is made anew at will, and permissions that name it follow.
TEST_F(AuthorizeManagerTest, GivesPermissionsTheRoleThatComesBack) {
   Start();
   manager->CreateRoleWithId("plugin", SetOf({"Doc.A"}), 50, true);
   Grant("a", "alice", 50);
   const Ref<Session> session = Connect("alice");
   EXPECT_THROW(manager->RemoveRole(50, false, false), AuthSystemRoleException);
   manager->RemoveRole(50, false, true);
   // Nobody gets that way what ModifyRole refuses.
   model->session = session.Get();
   // With the role away alice holds nothing. Making it again would hand her Doc.A and Doc.B
   // through the permission that is waiting, so it counts as giving rights.
   EXPECT_THROW(manager->CreateRoleWithId("plugin", SetOf({"Doc.A", "Doc.B"}), 50, true),
                NoPermissionException);
   model->session = nullptr;
   manager->CreateRoleWithId("plugin", SetOf({"Doc.B"}), 50, true);
   EXPECT_TRUE(Has(session, "a", "Doc.B"));
   EXPECT_FALSE(Has(session, "a", "Doc.A"));
}

// A permission keeps a system role that is gone.
TEST_F(AuthorizeManagerTest, NeverTurnsARemovedPrivilegeIntoAnother) {
   Start();
   manager->CreateRoleWithId("plugin", SetOf({"Doc.B"}), 50, true);
   Grant("a", "alice", 50);
   const Ref<Session> session = Connect("alice");
   manager->RemoveRole(50, false, true);
   const int32_t index = manager->PrivIdToIndex("Doc.B");
   manager->RemovePrivileges({{"Doc.B", "Doc"}});
   manager->AddPrivileges({{"New.A", "New"}}, false);
   EXPECT_EQ(manager->PrivIdToIndex("New.A"), index);
   EXPECT_FALSE(Has(session, "a", "New.A"));
}

// The hook removes the role on which the only right of alice rests, while the manager is looking
// for her way to the root. The search must not finish by granting the sight of the root from the
// old rights.
TEST_F(AuthorizeManagerTest, LetsCallbacksRemoveWhatLedToTheRoot) {
   Start();
   Grant("d", "alice", 1);
   const Ref<Session> session = Connect("alice");
   bool called = false;
   model->onPaths = [&] {
      if (!std::exchange(called, true)) {
         manager->RemoveRole(1, false, false);
      }
   };
   manager->NotifyEntityMove({"d"});
   EXPECT_TRUE(called);
   EXPECT_FALSE(manager->HasRootAccess(session.Get()));
}

// --- Permissions ---

TEST_F(AuthorizeManagerTest, RefusesPermissionsInTheOrderOfItsChecks) {
   Start();
   // Class names come from typeid and the rest from what(), joined so that one column can name
   // either. The name from typeid depends on the platform, so the table is matched as a part of
   // the text.
   const auto create = [&](const char* entity, const char* user, int32_t role) {
      try {
         Grant(entity, user, role);
         return std::string("granted");
      } catch (const AuthException& exception) {
         return std::string(typeid(exception).name()) + exception.what();
      }
   };
   const struct {
      const char *entity, *user;
      int32_t role;
      const char* answer;
   } cases[] = {{"gone", "nobody", 77, "AuthEntityNotFoundException"},
                {"a", "nobody", 77, "AuthUserNotFoundException"},
                {"root", "admin", 77, "AuthRoleNotFoundException"},
                {"root", "admin", -3, "AuthSystemRoleException"},
                {"root", "admin", -4, "AuthSystemRoleException"},
                {"root", "admin", 1, "ACE already exists for user 'admin'"},
                {"a", "admin", 1, "AuthMinimumAdminPermissionException"},
                {"a", "alice", -5, "granted"},
                {"root", "bob", -1, "granted"},
                {"a", "admin", 1, "granted"},
                {"b", "bob", 1, "AuthMinimumAdminPermissionException"}};
   for (const auto& test : cases) {
      EXPECT_NE(create(test.entity, test.user, test.role).find(test.answer), std::string::npos)
            << test.entity << " " << test.user << " " << test.role;
   }
   // bob is the last full administrator now, so he cannot be removed, lowered or moved to another
   // role.
   EXPECT_THROW(Revoke("root", "bob"), AuthMinimumAdminPermissionException);
   EXPECT_THROW(manager->ModifyACE(model->Get("root").Get(), "bob", false, 1, true),
                AuthMinimumAdminPermissionException);
   EXPECT_THROW(manager->MoveRolePermissions(-1, 1), AuthMinimumAdminPermissionException);
   EXPECT_THROW(manager->MoveRolePermissions(1, -3), AuthSystemRoleException);
   directory->isDown = true;
   // A directory that cannot be asked gives another error than a name it does not know.
   EXPECT_THROW(Grant("b", "alice", 1), AuthUserUnresolvedException);
   std::string internal;
   // An internal user is made and given rights while the directory is down, so it does not depend
   // on it.
   ASSERT_TRUE(manager->CreateInternalUser("task-", internal));
   manager->CreateACE(model->Get("b").Get(), internal, false, 1, true, false);
   EXPECT_TRUE(Has(Connect(internal), "b", "Doc.A"));
   manager->InvalidateInternalUser(internal);
   EXPECT_FALSE(AuthorizeManager::ValidateInternalUser(internal));
}

// alice has full rights on a, but not on what lies below. She may give bob a role there in the
// same narrow way, and may neither reach into b nor make her own entry or that of bob pass
// downwards.
TEST_F(AuthorizeManagerTest, LetsNobodyGiveMoreThanItHolds) {
   Start();
   Grant("a", "alice", -1, false);
   const Ref<Session> session = Connect("alice");
   model->session = session.Get();
   EXPECT_THROW(Grant("b", "bob", 1, false), NoPermissionException);
   Grant("a", "bob", 1, false);
   // Rights on a folder alone are no rights below it.
   EXPECT_THROW(manager->ModifyACE(model->Get("a").Get(), "alice", false, -1, true),
                NoPermissionException);
   EXPECT_THROW(manager->ModifyACE(model->Get("a").Get(), "bob", false, 1, true),
                NoPermissionException);
   PrivSet more = SetOf({"Doc.A", "Doc.B"});
   // A role applies wherever it is used, so full rights on one folder do not allow changing it or
   // moving its permissions. This holds even for -5, which takes rights away.
   EXPECT_THROW(manager->ModifyRole(1, "writer", more, false, false), NoPermissionException);
   EXPECT_THROW(manager->MoveRolePermissions(1, -1), NoPermissionException);
   EXPECT_THROW(manager->MoveRolePermissions(1, -5), NoPermissionException);
   // The refused changes left nothing behind.
   EXPECT_FALSE(Has(session, "c", "Doc.A"));
   const Ref<Session> admin = Connect("admin");
   model->session = admin.Get();
   manager->ModifyACE(model->Get("a").Get(), "alice", false, -1, true);
   EXPECT_TRUE(Has(session, "c", "Doc.A"));
}

// What comes through the second parent b reaches c itself but not d below it. A permission on c
// that is passed on would give alice Doc.A on d, which she does not have, so only one for c alone
// is allowed.
TEST_F(AuthorizeManagerTest, LetsNobodySpreadWhatASecondParentGives) {
   Start();
   Grant("b", "alice", 1);
   const Ref<Session> session = Connect("alice");
   model->session = session.Get();
   EXPECT_TRUE(Has(session, "c", "Doc.A"));
   EXPECT_FALSE(Has(session, "d", "Doc.A"));
   EXPECT_THROW(Grant("c", "alice", 1), NoPermissionException);
   Grant("c", "alice", 1, false);
}

// Taking a right away needs that right too. bob has Doc.A everywhere, so he can neither remove nor
// lower a full role and cannot touch a role with Doc.B.
TEST_F(AuthorizeManagerTest, LetsNobodyTakeWhatItDoesNotHold) {
   storage->stored.roles[2] = {"other", {"Doc.B"}};
   storage->stored.roles[4] = {"old", {"Doc.A", "Gone.A"}};
   storage->stored.roles[5] = {"old other", {"Doc.B", "Gone.A"}};
   Start();
   Grant("root", "alice", 1, false);
   Grant("root", "bob", 1);
   Grant("a", "alice", -1);
   Grant("b", "alice", 4);
   Grant("c", "alice", 4);
   Grant("d", "alice", 5);
   const Ref<Session> alice = Connect("alice");
   const Ref<Session> bob = Connect("bob");
   model->session = bob.Get();
   EXPECT_THROW(Revoke("a", "alice"), NoPermissionException);
   EXPECT_THROW(manager->ModifyACE(model->Get("a").Get(), "alice", false, 1, true),
                NoPermissionException);
   EXPECT_THROW(Revoke("d", "alice"), NoPermissionException);
   // What nobody knows any more keeps no role in its place.
   Revoke("b", "alice");
   manager->ModifyACE(model->Get("c").Get(), "alice", false, 1, true);
   EXPECT_THROW(manager->ModifyACE(model->Get("c").Get(), "alice", false, 4, true),
                NoPermissionException);
   EXPECT_THROW(manager->RemoveRole(2, false, false), NoPermissionException);
   PrivSet exchanged = SetOf({"Doc.A"});
   // bob has the new Doc.A, but the change would also take Doc.B from the role, and that he does
   // not have.
   EXPECT_THROW(manager->ModifyRole(2, "other", exchanged, false, false), NoPermissionException);
   // What alice holds on the root alone is not hers to give to all who have the role below it.
   model->session = alice.Get();
   PrivSet more = SetOf({"Doc.A"});
   // alice may create the role because it is empty; filling it is what needs the rights.
   manager->CreateRoleWithId("empty", {}, 3, false);
   EXPECT_THROW(manager->ModifyRole(3, "empty", more, false, false), NoPermissionException);
   const Ref<Session> root = Connect("boss", true);
   model->session = root.Get();
   manager->ModifyRole(3, "empty", more, false, false);
   Revoke("a", "alice");
}

// An internal user is not reported as missing when permissions are checked against the directory,
// and he keeps his right. The next start drops his permission from the storage.
TEST_F(AuthorizeManagerTest, KeepsInternalUsersUntilARestart) {
   Start();
   std::string internal;
   ASSERT_TRUE(manager->CreateInternalUser("task-", internal));
   manager->CreateACE(model->Get("b").Get(), internal, false, 1, true, false);
   Listed gone;
   manager->ValidateACEs(gone);
   EXPECT_EQ(gone.found, Texts());
   EXPECT_TRUE(Has(Connect(internal), "b", "Doc.A"));
   Start();
   EXPECT_EQ(StoredPermissions(), "admin@root=-1+ ");
   manager->InvalidateInternalUser(internal);
}

// One user can have a primary and a secondary permission on the same entity. The secondary one
// works on the root while it is alone, and GetACE does not find it. As soon as a primary one is
// there, that one decides.
TEST_F(AuthorizeManagerTest, TellsBothPermissionsOnTheRootApart) {
   Start();
   const Ref<AuthEntity> root = model->Get("root");
   manager->CreateACE(root.Get(), "alice", false, 1, true, true, true);
   int32_t role = 0;
   bool propagate = false;
   // Starts as true, so that the false after the second GetACE is known to come from the call.
   bool secondary = true;
   std::string name;
   EXPECT_THROW(manager->GetACE(root.Get(), "alice", false, role, propagate, name, secondary),
                AuthPermissionNotFoundException);
   const Ref<Session> session = Connect("alice");
   EXPECT_TRUE(Has(session, "d", "Doc.A"));
   Grant("root", "alice", -2);
   EXPECT_FALSE(Has(session, "d", "Doc.A"));
   manager->GetACE(root.Get(), "alice", false, role, propagate, name, secondary);
   EXPECT_EQ(name, "ReadOnly");
   EXPECT_FALSE(secondary);
   // Below the root, the primary one counts as well.
   Grant("a", "alice", -2);
   manager->CreateACE(model->Get("a").Get(), "alice", false, 1, true, true, true);
   EXPECT_FALSE(Has(session, "a", "Doc.A"));
   // The role is only in the secondary place.
   manager->RemoveRole(1, false, false);
   EXPECT_EQ(StoredPermissions(), "admin@root=-1+ alice@root=-2+ alice@a=-2+ ");
   EXPECT_TRUE(Has(session, "d", "System.Read"));
}

// As after a merge of two tables by hand.
TEST_F(AuthorizeManagerTest, TellsPermissionsWithOneNumberApart) {
   const CapturedLog log;
   storage->onLoad = [](std::list<Ref<ACEData>>& permissions) {
      permissions.push_back(MakeRef<ACEData>(7, "a", "alice", false, -5, true, false));
      permissions.push_back(MakeRef<ACEData>(7, "a", "bob", false, 1, true, false));
      permissions.push_back(MakeRef<ACEData>(7, "gone", "bob", false, 1, true, false));
   };
   bool hasDeleted = false;
   storage->refuses = [&](const std::string& operation) {
      hasDeleted = hasDeleted || operation == "delete";
      return false;
   };
   Start();
   const Texts lines = log.Lines();
   EXPECT_TRUE(std::any_of(lines.begin(), lines.end(), [](const std::string& line) {
      return line.find("share the number 7, and are removed together: alice on a, bob on a") !=
             line.npos;
   }));
   EXPECT_FALSE(hasDeleted);
   Grant("root", "alice", 1);
   const Ref<Session> session = Connect("alice");
   // Each check comes before the revocation. After bob is revoked, the denial of alice must still
   // hold although it has the same number; once hers is revoked too, role 1 from the root shows.
   for (const char* const user : {"bob", "alice"}) {
      EXPECT_FALSE(Has(session, "a", "Doc.A"));
      Revoke("a", user);
   }
   EXPECT_TRUE(Has(session, "a", "Doc.A"));
}

// Lists what takes effect on c, from c itself and upwards through both parents. The entry of bob
// on c hides his own on the root, and that of alice on a is missing because it is not passed on.
TEST_F(AuthorizeManagerTest, ListsThePermissionsThatReachAnEntity) {
   Start();
   Grant("root", "alice", -2);
   Grant("a", "alice", 1, false);
   Grant("b", "staff", 1);
   Grant("c", "bob", -5);
   Grant("root", "bob", -2);
   Listed inherited;
   manager->GetACEs(model->Get("c").Get(), true, inherited);
   // What alice has on a hides the root on that way, though it does not reach c.
   EXPECT_EQ(inherited.found, (Texts{"bob@c=-5", "admin@root=-1", "staff@b=1", "alice@root=-2"}));
   Listed byRole;
   manager->GetACEsByRole(1, byRole);
   EXPECT_EQ(byRole.found, (Texts{"alice@a=1", "staff@b=1"}));
}

// It may be a client that does not read.
TEST_F(AuthorizeManagerTest, LetsOthersWorkWhileSomebodyTakesAList) {
   // Every entry handed over starts a logon on another thread and waits for it. A list that was
   // given out under the lock would block that logon, and with it the whole test.
   struct Slow : public ACEResult, public RoleResult, public PrivilegeResult {
      void Add(int32_t, AuthEntity* entity, const std::string&, bool, int32_t, bool) override {
         EXPECT_FALSE(entity->GetId().empty());
         taking();
      }
      void AddRole(int32_t, const std::string&, bool, const std::list<std::string>&) override {
         taking();
      }
      void AddPrivilege(const std::string&, bool, const std::string&, const std::string&) override {
         taking();
      }
      std::function<void()> taking;
   } slow;
   Start();
   Grant("a", "bob", 1);
   directory->users.erase("bob");
   int taken = 0;
   slow.taking = [&] {
      ++taken;
      std::thread([&] { Connect("alice"); }).join();
   };
   // ValidateACEs comes last because it removes the permission of bob, whom the directory no
   // longer knows. That permission is the one entry with role 1 that the second list needs.
   const std::function<void()> lists[] = {
         [&] { manager->GetACEs(slow); },
         [&] { manager->GetACEsByRole(1, slow); },
         [&] { manager->GetACEs(model->Get("c").Get(), true, slow); },
         [&] { manager->GetRoles(slow); },
         [&] { manager->GetPrivileges(slow); },
         [&] { manager->ValidateACEs(slow); }};
   for (const auto& list : lists) {
      taken = 0;
      list();
      EXPECT_GT(taken, 0);
   }
}

TEST_F(AuthorizeManagerTest, RemovesPermissionsOfAccountsThatAreGone) {
   Start();
   Grant("a", "alice", 1);
   Grant("a", "staff", 1);
   Grant("b", "alice", 1);
   const Ref<Session> session = Connect("alice");
   // This drops admin as well as alice; staff is a group and stays known.
   directory->users = {"bob"};
   Listed gone;
   // A directory that is down must not be read as one without users, or a short outage would
   // delete the permissions.
   directory->isDown = true;
   manager->ValidateACEs(gone);
   EXPECT_EQ(gone.found, Texts());
   directory->isDown = false;
   // The removal has to be stored first. If that fails, nothing is reported as removed and the
   // rights go on working.
   storage->refuses = [](const std::string& operation) { return operation == "commit"; };
   EXPECT_THROW(manager->ValidateACEs(gone), AuthStorageException);
   EXPECT_EQ(gone.found, Texts());
   EXPECT_TRUE(Has(session, "b", "Doc.A"));
   storage->refuses = [](const std::string&) { return false; };
   manager->ValidateACEs(gone);
   EXPECT_EQ(gone.found, (Texts{"alice@a=1", "alice@b=1"}));
   EXPECT_FALSE(Has(session, "b", "Doc.A"));
   // The last administrator stays, though unknown.
   EXPECT_EQ(StoredPermissions(), "admin@root=-1+ staff@a=1+ ");
}

// alice cannot be looked up, and she shares the list on a with bob. That list is left whole, so
// even the unknown bob stays on it, while his entry on b, another list, is removed.
TEST_F(AuthorizeManagerTest, KeepsTheRestOfAListWhenTheDirectoryFails) {
   Start();
   Grant("a", "bob", 1);
   Grant("a", "alice", 1);
   Grant("b", "bob", 1);
   directory->users = {"admin"};
   directory->unreachable = "alice";
   Listed gone;
   manager->ValidateACEs(gone);
   EXPECT_EQ(gone.found, (Texts{"bob@b=1"}));
   EXPECT_EQ(StoredPermissions(), "admin@root=-1+ bob@a=1+ alice@a=1+ ");
}

// --- Threads ---

TEST_F(AuthorizeManagerTest, GivesRightsToWhoLogsOnWhileItStarts) {
   Store(2, "a", "alice", 1);
   std::atomic<bool> stop{false};
   std::atomic<int> shutOut{0};
   std::vector<std::thread> threads;
   for (int i = 0; i < 3; ++i) {
      threads.emplace_back([&] {
         Ref<AuthorizeManager> started;
         while (!stop) {
            // Holds on to the previous manager, so its address cannot be used again for the next
            // one and the comparison below can be relied on.
            const Ref<AuthorizeManager> before = started;
            AuthorizeManager::GetInstance(started);
            if (started && started != before) {
               Ref<Session> session;
               CreateSession(-1, session);
               started->AddConnection(session.Get(), "alice", nullptr, false);
               shutOut += !started->HasPrivilege(session.Get(), "Doc.A");
            }
         }
      });
   }
   for (int i = 0; i < 5000; ++i) {
      Start();
   }
   stop = true;
   for (std::thread& thread : threads) {
      thread.join();
   }
   EXPECT_EQ(shutOut, 0);
}

// Three threads log on, ask and close while the main thread changes the rights on c. Their checks
// on a and b do not depend on c, so those answers must stay the same throughout.
TEST_F(AuthorizeManagerTest, AnswersWhileRightsChange) {
   Start();
   Grant("a", "alice", -2);
   Grant("b", "staff", -2);
   std::atomic<bool> stop{false};
   std::vector<std::thread> threads;
   for (int i = 0; i < 3; ++i) {
      threads.emplace_back([&] {
         while (!stop) {
            const Ref<Session> session = Connect("alice");
            for (int check = 0; check < 20; ++check) {
               EXPECT_TRUE(Has(session, "a", "System.Read"));
               EXPECT_FALSE(Has(session, "b", "Doc.B"));
               // The answer changes with the grants of the main thread, so it is not checked; the
               // call just fills and reads the kept answers at the same time.
               Has(session, "d", "Doc.A");
            }
            session->CloseSession();
         }
      });
   }
   const Ref<Session> session = Connect("alice");
   for (int i = 0; i < 100; ++i) {
      // A change has to be visible as soon as the call returns, whatever the logons on the other
      // threads are doing. alice can read d through a in any case, so the denial for staff on c is
      // what must take that away.
      Grant("c", "alice", 1);
      EXPECT_TRUE(Has(session, "d", "Doc.A"));
      manager->NotifyEntityMove({"c"});
      Revoke("c", "alice");
      EXPECT_FALSE(Has(session, "d", "Doc.A"));
      // Logons that have just asked who is in the group have to ask again.
      Grant("c", "staff", -5);
      EXPECT_FALSE(Has(session, "d", "System.Read"));
      // Puts c back as it was, since the next round expects no entry of staff there.
      Revoke("c", "staff");
   }
   stop = true;
   for (std::thread& thread : threads) {
      thread.join();
   }
}
