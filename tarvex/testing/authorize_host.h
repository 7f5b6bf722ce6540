/*
 * Supplies AuthorizeManager with a user directory, a storage and an application model that live in
 * memory and are steered through public fields. A test fills the parts of a Host, calls Start(),
 * and then works through Connect, Grant, Revoke and Has, which pass on to the manager. The
 * function fields run in the middle of the calls that the parts receive, so a test can change data
 * or refuse an operation at an exact moment. The manager is reached through static functions, so
 * Hosts must not overlap; the destructor shuts it down.
 */
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "tarvex/authorize/authorize_manager.h"
#include "tarvex/core/string_util.h"

// A small host of the authorization subsystem in memory, whose parts fail when a test says so.
namespace AuthorizeHost {

using namespace Tarvex;
using namespace Tarvex::Authorize;

// GetUserInfo makes a new one for each call. The name is a copy, so later changes of the directory
// do not reach it.
struct Account : public ObjectImpl, public virtual UserInfo {
   explicit Account(std::string name) : name(std::move(name)) {}
   std::string GetName() override { return name; }
   const std::string name;
};

// Users and groups by canonical name. "CORP\ALICE" finds "CORP\alice".
class Directory : public ObjectImpl, public virtual UserDirectory {
public:
   std::set<std::string> users;
   std::map<std::string, std::set<std::string>> groups;
   // Which group got the number of one that is gone.
   std::map<std::string, std::string> heirs;
   // Makes name lookups and questions about membership throw. Comparing names and asking for the
   // default principal still work.
   bool isDown = false;
   std::string unreachable;   // the one name that it cannot look up
   bool needsTokens = false;  // to tell who is in a group
   // Called between each answer and its return, so that the answer can be outdated.
   std::function<void()> onAnswer = [] {};
   std::pair<std::string, bool> defaultPrincipal{"admin", false};

   // Refuses each login. Host::Connect gives the manager the user's name directly instead.
   System::AuthResult Authenticate(std::string&, const std::string&,
                                   Ref<System::AuthTokenHelper>&) override {
      return System::AuthFailure;
   }
   void GetDefaultPrincipal(std::string& principal, bool& isGroup) override {
      std::tie(principal, isGroup) = defaultPrincipal;
   }
   // The two exceptions are different answers: "unresolved" means that the directory could not
   // tell, "not found" that it looked and has no such name. `unreachable` is compared exactly, so
   // the same name in other case is still looked up.
   std::string NormalizeUserName(const std::string& name, bool isGroup) override {
      if (isDown || name == unreachable) {
         throw AuthUserUnresolvedException(name, isGroup);
      }
      // Names() returns a copy that lives as long as the loop, so onAnswer may change `users` or
      // `groups` and `known` stays valid.
      for (const std::string& known : Names(isGroup)) {
         if (IsUserEqual(known, name)) {
            onAnswer();
            return known;
         }
      }
      throw AuthUserNotFoundException(name, isGroup);
   }
   void GetUserInfo(const std::string& name, bool isGroup, Ref<UserInfo>& info) override {
      info = new Account(NormalizeUserName(name, isGroup));
   }
   // Case is ignored only for names with a backslash: "CORP\ALICE" equals "CORP\alice", but
   // "Alice" is not "alice". Looking for it in `a` is enough, since names that are equal in upper
   // case have their backslashes in the same places.
   bool IsUserEqual(const std::string& a, const std::string& b) override {
      return a == b || (a.find('\\') != std::string::npos &&
                        StringUtil::ToUpper(a) == StringUtil::ToUpper(b));
   }
   bool IsGroupMember(UserInfo* group, const std::string& user,
                      System::AuthTokenHelper* token) override {
      if (isDown) {
         throw AuthUserException(user);
      }
      const auto heir = heirs.find(group->GetName());
      // With heirs["staff"] = "guests", a question about "staff" is answered from the members of
      // "guests": bob is in, alice is not. Both branches give a temporary string, which the
      // reference keeps alive.
      const std::string& name = heir == heirs.end() ? group->GetName() : heir->second;
      // With needsTokens set, a missing token makes the answer false; it does not throw.
      const bool isMember = (token || !needsTokens) && groups[name].contains(user);
      onAnswer();
      return isMember;
   }
   // From here on the answers are fixed, empty or the argument itself, and take nothing from the
   // fields above.
   bool NormalizePrincipalName(const std::string&, std::string&) override { return false; }
   std::string GetSsoDomainName(const std::string& domain) override { return domain; }
   std::string GetUserFullName(System::AuthTokenHelper*) override { return ""; }
   std::string GetUserFullName(const std::string&, bool) override { return ""; }
   void GetUserResult(UserInfo*, Ref<UserResult>&) override {}
   std::string GetLocalDomain() override { return ""; }
   void ListDomains(std::list<std::string>&) override {}
   void FindAllParentGroups(const std::string&, const std::string&,
                            std::vector<std::pair<std::string, std::string>>&) override {}
   void SearchUsers(const std::optional<std::string>&, const std::string&,
                    const std::optional<std::string>&, const std::optional<std::string>&, bool,
                    bool, bool, uint32_t, uint32_t, std::list<Ref<UserResult>>*) override {}

private:
   std::set<std::string> Names(bool isGroup) const {
      if (!isGroup) {
         return users;
      }
      std::set<std::string> names;
      for (const auto& [name, members] : groups) {
         names.insert(name);
      }
      return names;
   }
};

struct StoredRole {
   std::string name;
   std::list<std::string> privileges;
};

// A copy of this copies the references in `permissions`, not the objects behind them. `stored` and
// `_changed` therefore share their ACEData, and an object in either must be replaced, not changed
// in place.
struct Stored {
   std::map<int32_t, StoredRole> roles;
   std::map<int32_t, Ref<ACEData>> permissions;
};

// What is committed is `stored`; a refused call changes nothing.
class Storage : public ObjectImpl, public virtual StorageProvider {
public:
   Stored stored;
   // Asked before each change with the operation's name; true refuses it.
   std::function<bool(const std::string&)> refuses = [](const std::string&) { return false; };
   std::function<void()> onPrivileges = [] {};
   std::function<void(std::list<Ref<ACEData>>&)> onLoad = [](std::list<Ref<ACEData>>&) {};
   // By default the shutdown is done at once. A test can keep `done` and call it later.
   std::function<void(const std::function<void()>&)> onShutdown =
         [](const std::function<void()>& done) { done(); };
   // Shared by the three booking methods, so a role and an ACE never get the same number from
   // them. It does not look at ids that a test put into `stored` by hand, and a booked id is not
   // given back by an abort.
   int32_t nextId = 100;
   bool isOpen = false;

   // Only one transaction can be open. It works on a copy of `stored`, which the commit puts in
   // its place.
   bool BeginTransaction() override {
      if (isOpen || refuses("begin")) {
         return false;
      }
      _changed = stored;
      return isOpen = true;
   }
   // A refused commit leaves the transaction open and `stored` as it was, so the caller has to
   // abort before it can begin another.
   bool CommitTransaction() override {
      if (!isOpen || refuses("commit")) {
         return false;
      }
      stored = _changed;
      isOpen = false;
      return true;
   }
   // The assignment yields false, so this returns true, even if nothing was open. The abandoned
   // copy can stay, as the next begin overwrites it.
   bool AbortTransaction() override { return !(isOpen = false); }
   void StorePrivileges(const std::list<PrivilegeDef>&) override { onPrivileges(); }
   bool BookRoleId(int32_t& id) override { return Book("book role", id); }
   bool BookEphemeralRoleId(int32_t& id) override { return Book("book ephemeral", id); }
   bool BookACEId(int32_t& id) override { return Book("book", id); }
   void LoadRoles(std::list<Ref<RoleData>>& roles) override {
      for (const auto& [id, role] : stored.roles) {
         roles.push_back(MakeRef<RoleData>(id, role.name));
      }
   }
   // An id without a role makes at() throw std::out_of_range.
   void LoadRolePrivileges(int32_t id, std::list<std::string>& privileges) override {
      privileges = stored.roles.at(id).privileges;
   }
   // `isOpen` is tested first, so `refuses` is not asked about a call outside a transaction.
   bool StoreRole(RoleData* role, const std::list<std::string>& privileges) override {
      return isOpen && Change("store role", [&] {
                _changed.roles[role->id] = {role->name, privileges};
             });
   }
   // Must run outside a transaction, because it writes to `stored` directly: a later commit would
   // replace that with a copy taken before the change.
   bool ModifyRole(RoleData* role, const std::list<std::string>& privileges) override {
      return !isOpen && Change("modify role", [&] {
         stored.roles[role->id] = {role->name, privileges};
      });
   }
   bool DeleteRole(int32_t id) override {
      return isOpen && Change("delete role", [&] { _changed.roles.erase(id); });
   }
   // The caller gets copies, so neither it nor onLoad can alter what is stored by changing an
   // entry.
   void LoadACEs(std::list<Ref<ACEData>>& permissions) override {
      for (const auto& [id, permission] : stored.permissions) {
         permissions.push_back(MakeRef<ACEData>(*permission));
      }
      onLoad(permissions);
   }
   bool StoreACE(ACEData* permission) override {
      return isOpen && Change("store", [&] {
                _changed.permissions[permission->id] = MakeRef<ACEData>(*permission);
             });
   }
   // Takes over only the role and the propagation; the entity and the principal stay as stored.
   // The change is made on a new object because `stored` may share the old one, and an abort could
   // not bring its values back. An unknown id throws std::out_of_range.
   bool ModifyACE(ACEData* permission) override {
      return isOpen && Change("modify", [&] {
                const auto changed = MakeRef<ACEData>(*_changed.permissions.at(permission->id));
                changed->roleId = permission->roleId;
                changed->propagate = permission->propagate;
                _changed.permissions[permission->id] = changed;
             });
   }
   bool DeleteACE(int32_t id) override {
      return isOpen && Change("delete", [&] { _changed.permissions.erase(id); });
   }
   void Shutdown(const std::function<void()>& done) override { onShutdown(done); }

private:
   // Works with or without an open transaction, and leaves `id` alone when refused.
   bool Book(const char* operation, int32_t& id) {
      return Change(operation, [&] { id = nextId++; });
   }
   template <typename Function>
   bool Change(const char* operation, Function change) {
      if (refuses(operation)) {
         return false;
      }
      change();
      return true;
   }

   // Has a meaning only while `isOpen` is true.
   Stored _changed;
};

// Ids of other entities in Model::tree; an empty one means that there is no such parent.
struct Place {
   std::string parent;
   std::string secondParent;
};

// The entity without a parent is the root.
class Model : public ObjectImpl, public virtual AppModelProvider {
public:
   std::map<std::string, Place> tree{{"root", {}}};
   std::list<PrivilegeDef> privileges;
   std::set<std::string> crypto;
   // Not owned: the test has to keep the session alive while it is set here.
   Session* session = nullptr;
   std::function<void()> onPaths = [] {};
   std::function<void(const std::string&)> onEvent = [](const std::string&) {};

   // Holds just the id and asks the model each time, so Exists() turns false as soon as the id
   // leaves `tree`. The model is not kept alive by its entities.
   struct Entity : public ObjectImpl, public virtual AuthEntity {
      Entity(Model& model, std::string id) : model(model), id(std::move(id)) {}
      std::string GetId() override { return id; }
      bool Exists() override { return model.tree.contains(id); }
      bool IsRoot() override { return id == "root"; }
      Model& model;
      const std::string id;
   };
   // Does not look into `tree`, so a test can also get an entity that does not exist. GetEntity is
   // the one that checks.
   Ref<AuthEntity> Get(const std::string& id) { return Ref<AuthEntity>(new Entity(*this, id)); }

   // Goes from `id` itself up to the root by first parents only: with "file" in "folder" in
   // "root", WayUp("folder") gives "folder", "root". An empty id gives an empty way. Each parent
   // must be in `tree`, or at() throws, and a cycle would never end.
   std::vector<std::string> WayUp(std::string id) const {
      std::vector<std::string> way;
      for (; !id.empty(); id = tree.at(id).parent) {
         way.push_back(id);
      }
      return way;
   }

   void GetPrivilegeDefs(std::list<PrivilegeDef>& definitions) override {
      definitions = privileges;
   }
   bool GetEntity(const std::string& id, Ref<AuthEntity>& entity) override {
      entity = tree.contains(id) ? Get(id) : nullptr;
      return entity != nullptr;
   }
   void GetRootEntity(Ref<AuthEntity>& root) override { root = Get("root"); }
   Session* GetCurrentSession() override { return session; }
   // The paths start at the parents, not at the entity, and both are empty for the root. The
   // second one goes through secondParent once and by first parents from there.
   void GetEntityPaths(bool, std::vector<EntityPath>& paths) override {
      for (EntityPath& path : paths) {
         const Place& place = tree.at(path.entityId);
         path.primaryPath = WayUp(place.parent);
         path.secondaryPath = WayUp(place.secondParent);
      }
      // Runs when all paths are filled in, so a test that moves an entity here makes them outdated
      // before the caller sees them.
      onPaths();
   }
   // Gives "roles of alice bob", for example; the set sorts the names, so the text does not depend
   // on the order of changes. The parameter hides the field `privileges`.
   void OnEffectiveRoleChanges(const std::set<std::string>& users, bool privileges) override {
      std::string event = privileges ? "roles of" : "permissions of";
      for (const std::string& user : users) {
         event += " " + user;
      }
      onEvent(event);
   }
   void OnRoleModified(int32_t, const std::string& oldName, const std::string& newName,
                       const std::list<std::string>& all, const std::list<std::string>& added,
                       const std::list<std::string>& removed) override {
      // The lists come as all, added, removed: "modified A to B [x y] [y] []".
      onEvent("modified " + oldName + " to " + newName + Text(all) + Text(added) + Text(removed));
   }
   void OnRoleCreated(int32_t, const std::string& name,
                      const std::list<std::string>& ids) override {
      onEvent("created " + name + Text(ids));
   }
   bool IsCryptoPrivilege(const std::string&, const std::string& id) override {
      return crypto.contains(id);
   }
   void OnRoleRemoved(int32_t, const std::string& name) override { onEvent("removed " + name); }

private:
   static std::string Text(const std::list<std::string>& ids) {
      std::string text = " [";
      for (const std::string& id : ids) {
         // The text is longer than the opening " [" once an id is in it, so the first id gets no
         // space before it.
         text += (text.size() > 2 ? " " : "") + id;
      }
      return text + "]";
   }
};

// A started manager with all that belongs to it.
class Host {
public:
   // Replaces the users and groups of a directory that is passed in, so set up others after this.
   // A class derived from Directory can be passed to change single answers.
   explicit Host(Ref<Directory> users = Ref<Directory>(new Directory))
         : directory(std::move(users)) {
      directory->users = {"admin", "alice", "bob"};
      directory->groups = {{"staff", {"alice", "bob"}}, {"guests", {"bob"}}};
   }
   // Runs before the members are destroyed, so the manager still finds its directory, storage and
   // model while it shuts down.
   ~Host() { AuthorizeManager::Shutdown(); }

   bool Start() {
      // Lives on the stack of Start(), so it is valid only during Init. It notes each removed
      // permission as principal, entity and reason, like "alice on folder: 1".
      struct Helper : public ObjectImpl, public StartupHelper {
         void PermissionRemoved(const std::string& entity, const std::string& principal, bool,
                                int32_t, int32_t reason) override {
            removed->push_back(principal + " on " + entity + ": " + std::to_string(reason));
         }
         std::vector<std::string>* removed;
      };
      removed.clear();
      Helper helper;
      helper.removed = &removed;
      const bool started = AuthorizeManager::Init(directory.Get(), storage.Get(), model.Get(),
                                                  Service::GetDefaultLoggerSafe(), helper);
      AuthorizeManager::GetInstance(manager);
      return started;
   }

   Ref<Session> Connect(const std::string& user, bool root = false) {
      Ref<Session> session;
      CreateSession(-1, session);
      manager->AddConnection(session.Get(), user, nullptr, root);
      return session;
   }
   bool Has(const Ref<Session>& session, const std::string& entity, const std::string& privilege) {
      return manager->HasEntityPrivilege(session.Get(), model->Get(entity).Get(), privilege);
   }
   // Whether `user` is a group is looked up by its exact name: "staff" is granted as a group,
   // "alice" as a user. A new group has to be in the directory before this call.
   void Grant(const std::string& entity, const std::string& user, int32_t role,
              bool propagate = true) {
      manager->CreateACE(model->Get(entity).Get(), user, directory->groups.contains(user), role,
                         propagate);
   }
   // Looks the kind up again, so a group that has left the directory since Grant would be named as
   // a user here.
   void Revoke(const std::string& entity, const std::string& user) {
      manager->RemoveACE(model->Get(entity).Get(), user, directory->groups.contains(user));
   }
   // What the storage gets before a start.
   void Store(int32_t id, const std::string& entity, const std::string& user, int32_t role,
              bool propagate = true, bool secondary = false) {
      // Goes past transactions and `refuses`, and replaces an entry that has the same id.
      storage->stored.permissions[id] = MakeRef<ACEData>(
            id, entity, user, directory->groups.contains(user), role, propagate, secondary);
   }

   const Ref<Directory> directory;
   const Ref<Storage> storage{new Storage};
   const Ref<Model> model{new Model};
   // Declared after the parts, so this reference is released before theirs.
   Ref<AuthorizeManager> manager;
   std::vector<std::string> removed;
};

}  // namespace AuthorizeHost
