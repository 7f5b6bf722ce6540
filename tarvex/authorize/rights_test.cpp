#include <gtest/gtest.h>

#include <random>

#include "tarvex/testing/authorize_host.h"

using namespace AuthorizeHost;

namespace {

using Privileges = std::set<std::string>;
using RoleIds = std::set<int32_t>;

// Works out every answer from the stored permissions alone, by the rules as they are told.
class PlainRights {
public:
   PlainRights(const Host& host, const std::string& user) : _host(host), _user(user) {}

   bool Has(const std::string& entity, const std::string& privilege) const {
      if (!Effective(entity).contains(privilege)) {
         return false;
      }
      const Place& place = _host.model->tree.at(entity);
      return privilege != "Doc.Deep" || entity == "root" ||
             Effective(place.parent).contains(privilege) ||
             (!place.secondParent.empty() && Effective(place.secondParent).contains(privilege));
   }

   bool HasAnywhere(const std::string& privilege) const {
      return std::any_of(Tree().begin(), Tree().end(), [&](const auto& entity) {
         return Of(Here(entity.first)).contains(privilege) ||
                Of(Below(entity.first)).contains(privilege);
      });
   }

private:
   const std::map<std::string, Place>& Tree() const { return _host.model->tree; }

   Privileges Of(const RoleIds& roles) const {
      Privileges all;
      for (const int32_t role : roles) {
         if (role == -1) {
            all.insert({"Doc.A", "Doc.B", "Doc.Deep"});
         }
         if (role != -5) {
            all.insert({"System.View", "System.Read"});
         }
         if (role > 0) {
            const auto& stored = _host.storage->stored.roles.at(role).privileges;
            all.insert(stored.begin(), stored.end());
         }
      }
      return all;
   }

   RoleIds Find(const std::string& entity, bool ofUser, bool onlyPropagating) const {
      RoleIds roles;
      for (const auto& [id, permission] : _host.storage->stored.permissions) {
         const bool applies =
               permission->isGroup
                     ? !ofUser && _host.directory->groups.at(permission->principal).contains(_user)
                     : ofUser && permission->principal == _user;
         if (permission->entityId == entity && applies &&
             (permission->propagate || !onlyPropagating)) {
            roles.insert(permission->roleId);
         }
      }
      return roles;
   }
   RoleIds Here(const std::string& entity) const {
      const RoleIds own = Find(entity, true, false);
      return own.empty() ? Find(entity, false, false) : own;
   }
   RoleIds Below(const std::string& entity) const {
      const RoleIds own = Find(entity, true, true);
      return own.empty() ? Find(entity, false, true) : own;
   }
   bool AllowsAnything(const std::string& entity) const {
      return !Of(Here(entity)).empty() || !Of(Below(entity)).empty();
   }

   RoleIds Inherited(const std::string& parent) const {
      for (const std::string& ancestor : _host.model->WayUp(parent)) {
         if (const RoleIds roles = Below(ancestor); !roles.empty()) {
            return roles;
         }
      }
      return {};
   }
   Privileges Granted(const std::string& entity) const {
      RoleIds roles = Here(entity);
      if (roles.empty()) {
         roles = Inherited(Tree().at(entity).parent);
         roles.merge(Inherited(Tree().at(entity).secondParent));
      }
      return Of(roles);
   }

   // Whether the way up from here meets an entity without rights before one with permissions that
   // allow something.
   bool HasGapAbove(const std::string& parent) const {
      for (const std::string& ancestor : _host.model->WayUp(parent)) {
         if (AllowsAnything(ancestor)) {
            return false;
         }
         if (Granted(ancestor).empty()) {
            return true;
         }
      }
      return false;
   }
   bool IsOnTheWay(const std::string& entity) const {
      const auto contains = [&](const std::string& parent) {
         const auto way = _host.model->WayUp(parent);
         return std::find(way.begin(), way.end(), entity) != way.end();
      };
      const Place& place = Tree().at(entity);
      // Where rights begin just below, the permissions on the entity itself are respected, unless
      // the user needs a way to it, too.
      if (!Of(Below(entity)).empty()) {
         return entity == "root" || HasGapAbove(place.parent) || HasGapAbove(place.secondParent);
      }
      return std::any_of(Tree().begin(), Tree().end(), [&](const auto& other) {
         return AllowsAnything(other.first) &&
                (contains(other.second.parent) || contains(other.second.secondParent));
      });
   }

   Privileges Effective(const std::string& entity) const {
      const Privileges granted = Granted(entity);
      return granted.empty() && IsOnTheWay(entity) ? Privileges{"System.View"} : granted;
   }

   const Host& _host;
   const std::string _user;
};

const std::vector<std::string> kUsers{"alice", "bob"};
const std::vector<std::string> kPrincipals{"alice", "bob", "staff", "guests"};
const std::vector<std::string> kPrivileges{"System.View", "System.Read", "Doc.A", "Doc.B",
                                           "Doc.Deep"};

// A host that lives through random changes and failures.
class RandomHost : public Host {
public:
   explicit RandomHost(uint32_t seed) : _random(seed) {
      model->privileges = {{"Doc.A", "Doc"}, {"Doc.B", "Doc"}, {"Doc.Deep", "Doc", true}};
      for (int i = 1; i < 10; ++i) {
         model->tree["e" + std::to_string(i)] = PickPlace(i);
      }
      storage->stored.roles = {{1, {"one", {"Doc.A", "Doc.Deep"}}}, {2, {"two", {"Doc.B"}}}};
      Store(1, "root", "admin", -1);
      // An entity's whole list goes even if single permissions stay in the storage.
      storage->refuses = [this](const std::string& operation) {
         return !(_removesList && operation == "delete") && _refusal > 0 && --_refusal == 0;
      };
      model->onPaths = [this] {
         if (_lostPath > 0 && --_lostPath == 0) {
            _hasFailed = true;
            throw std::runtime_error("no paths");
         }
      };
      // While the directory is asked, others go on.
      directory->onAnswer = [this] {
         if (manager && manager->IsUnlocked() && !_isBetween && Pick(8) == 0) {
            _isBetween = true;
            try {
               _between += " meanwhile " + Change();
            } catch (const std::exception& exception) {
               _between += std::string(" meanwhile failed: ") + exception.what();
            }
            _isBetween = false;
         }
      };
      Restart();
   }

   std::string Step() {
      _refusal = Pick(4) == 0 ? 1 + Pick(6) : 0;
      _lostPath = Pick(8) == 0 ? 1 + Pick(4) : 0;
      directory->isDown = Pick(12) == 0;
      directory->unreachable = Pick(6) == 0 ? kPrincipals[2 + Pick(2)] : "";
      _hasFailed = directory->isDown || !directory->unreachable.empty();
      std::string done;
      _between.clear();
      try {
         done = Change();
      } catch (const std::exception& exception) {
         done = std::string("failed: ") + exception.what();
      }
      done += _between;
      _refusal = _lostPath = 0;
      _removesList = directory->isDown = false;
      directory->unreachable.clear();
      return done;
   }

   // What the answers follow from.
   std::string Describe() const {
      std::string text;
      for (const auto& [id, role] : storage->stored.roles) {
         text += "\n" + std::to_string(id) + ":";
         for (const std::string& privilege : role.privileges) {
            text += " " + privilege;
         }
      }
      for (const auto& [id, place] : model->tree) {
         text += "\n" + id + " in " + place.parent + " " + place.secondParent + ":";
         for (const auto& [number, permission] : storage->stored.permissions) {
            if (permission->entityId == id) {
               text += " " + permission->principal + "=" + std::to_string(permission->roleId) +
                       (permission->propagate ? "+" : "");
            }
         }
      }
      return text;
   }

   // After a failure of the host some rights may be missing until the next logon, and none may be
   // left over.
   void Check() {
      if (_hasFailed) {
         Compare(true);
         Reconnect();
      }
      Compare(false);
   }

private:
   int Pick(int count) { return static_cast<int>(_random() % count); }
   std::string PickEntity() { return Pick(10) == 0 ? "root" : "e" + std::to_string(1 + Pick(9)); }
   // Parents have smaller numbers, so there is never a ring.
   Place PickPlace(int entity) {
      const auto parent = [&] {
         const int number = Pick(entity);
         return number == 0 ? std::string("root") : "e" + std::to_string(number);
      };
      const std::string first = parent();
      return {first, Pick(3) == 0 ? parent() : ""};
   }

   std::string Change() {
      const std::string entity = PickEntity();
      const std::string user = kPrincipals[Pick(4)];
      const int32_t role = std::vector<int32_t>{-1, -2, -5, 1, 2}[Pick(5)];
      const bool propagate = Pick(2) == 0;
      const Ref<AuthEntity> object = model->Get(entity);
      const bool isGroup = directory->groups.contains(user);
      switch (Pick(11)) {
         default:
            manager->CreateACE(object.Get(), user, isGroup, role, propagate);
            return "grant " + user + " " + std::to_string(role) + " on " + entity;
         case 0:
         case 1:
            manager->ModifyACE(object.Get(), user, isGroup, role, propagate);
            return "modify " + user + " on " + entity;
         case 2:
         case 3:
            manager->RemoveACE(object.Get(), user, isGroup);
            return "revoke " + user + " on " + entity;
         case 4:
            if (entity != "root") {
               model->tree[entity] = PickPlace(entity[1] - '0');
               manager->NotifyEntityMove({entity});
            }
            return "move " + entity;
         case 5: {
            PrivSet privileges;
            for (const char* id : {"Doc.A", "Doc.B", "Doc.Deep"}) {
               privileges.set(manager->PrivIdToIndex(id), Pick(2) == 0);
            }
            const int32_t modified = 1 + Pick(2);
            manager->ModifyRole(modified, "changed", privileges, false, false);
            return "modify role " + std::to_string(modified);
         }
         case 6:
            if (const int32_t from = 1 + Pick(2); Pick(3) == 0) {
               manager->MoveRolePermissions(from, 3 - from);
            } else if (entity != "root") {
               _removesList = true;
               manager->RemoveAssociatedACL(entity);
            }
            return "remove all on " + entity;
         case 8:
            return ChangeMembers(object.Get(), role, propagate);
         case 7:
            if (!_isBetween) {
               Restart();
            }
            return "restart";
      }
   }

   // The members of a group count from the next change of its permissions on.
   std::string ChangeMembers(AuthEntity* entity, int32_t role, bool propagate) {
      const std::string group = kPrincipals[2 + Pick(2)];
      const std::string user = kUsers[Pick(2)];
      const auto exchange = [&] {
         std::set<std::string>& members = directory->groups[group];
         if (members.erase(user) == 0) {
            members.insert(user);
         }
      };
      exchange();
      const bool wasBetween = std::exchange(_isBetween, true);
      const std::unique_ptr<bool, std::function<void(bool*)>> restore(
            &_isBetween, [=](bool* isBetween) { *isBetween = wasBetween; });
      try {
         switch (Pick(3)) {
            case 0:
               manager->RemoveACE(entity, group, true);
               break;
            case 1:
               manager->ModifyACE(entity, group, true, role, propagate);
               break;
            default:
               manager->CreateACE(entity, group, true, role, propagate);
         }
      } catch (...) {
         exchange();
         throw;
      }
      return user + " joins or leaves " + group + ", whose permission on " + entity->GetId() +
             " changes";
   }

   void Restart() {
      const auto fault = std::exchange(_refusal, 0);
      ASSERT_TRUE(Start());
      EXPECT_EQ(removed, std::vector<std::string>());
      _refusal = fault;
      _lostPath = 0;
      Reconnect();
   }

   void Reconnect() {
      for (auto& [user, session] : _sessions) {
         session->CloseSession();
      }
      for (const std::string& user : kUsers) {
         _sessions[user] = Connect(user);
      }
   }

   void Compare(bool mayLack) {
      for (const std::string& user : kUsers) {
         const PlainRights plain(*this, user);
         const Ref<Session>& session = _sessions[user];
         for (const std::string& privilege : kPrivileges) {
            const bool anywhere = manager->HasPrivilege(session.Get(), privilege);
            EXPECT_TRUE(anywhere == plain.HasAnywhere(privilege) || (mayLack && !anywhere))
                  << user << " " << privilege;
            for (const auto& [entity, place] : model->tree) {
               const bool expected = plain.Has(entity, privilege);
               // The second answer comes from the cache.
               for (int i = 0; i < 2; ++i) {
                  const bool answer = Has(session, entity, privilege);
                  EXPECT_TRUE(answer == expected || (mayLack && !answer))
                        << user << " " << privilege << " on " << entity << ": " << answer;
               }
            }
         }
      }
   }

   std::mt19937 _random;
   std::map<std::string, Ref<Session>> _sessions;
   int _refusal = 0;   // the number of the storage's call that is refused
   int _lostPath = 0;  // the same for questions about the tree
   bool _removesList = false;
   bool _hasFailed = false;
   bool _isBetween = false;
   std::string _between;
};

}  // namespace

TEST(Rights, AreWhatTheStoredPermissionsSay) {
   for (uint32_t seed = 1; seed <= 12; ++seed) {
      RandomHost host(seed);
      std::string history;
      for (int step = 0; step < 150; ++step) {
         history += "\n" + host.Step();
         host.Check();
         ASSERT_FALSE(HasFailure()) << "seed " << seed << history << host.Describe();
      }
   }
}
