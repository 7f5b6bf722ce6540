/*
 * Adds and removes privileges, creates, changes and removes roles, and keeps the storage, the
 * lists of permissions and the rights of connected users in step with them. A change typically
 * runs its checks and collects the holders under a Change, writes to the storage, and then alters
 * _roles, the lists and the users' rights, with notifications last. Where rights are passed on or
 * taken away, CheckCallerHolds compares them with the caller's own. Sets of privileges are indexes
 * that can change their meaning once the lock is let go, so ids replace them across such a gap.
 */
#include <algorithm>

#include "tarvex/authorize/manager_parts.h"
#include "tarvex/authorize/session_access.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/report/wait_scope.h"

// The administration of privileges and roles.
namespace Tarvex::Authorize {

namespace {

std::string Join(const std::list<std::string>& texts, const char* separator) {
   std::string joined;
   for (const std::string& text : texts) {
      joined += (joined.empty() ? "" : separator) + text;
   }
   return joined;
}

// A caller's set, while the lock is let go time and again: another privilege can get an index.
class PrivilegesByName {
public:
   explicit PrivilegesByName(const PrivSet& set) : _set(set) {}

   void Update(const Roles& roles) {
      // The first call must come while the caller's indexes still hold, and turns them into ids.
      // Later calls start from the ids: if index 5 meant a privilege that has been removed and
      // added again at 7, the set then has 7.
      if (!_ids) {
         _ids = roles.GetIds(_set);
      }
      _set = roles.GetSet(*_ids);
   }
   const PrivSet& Get() const { return _set; }

private:
   PrivSet _set;
   std::optional<std::list<std::string>> _ids;
};

}  // namespace

// --- Privileges ---

void AuthorizeManager::AddPrivileges(const std::list<PrivilegeDef>& privileges,
                                     bool ignoreExisting) {
   std::list<PrivilegeDef> added;
   const Change lock(this, [&](Principals& concerned) TARVEX_REQUIRES(this) {
      added.clear();
      for (const PrivilegeDef& definition : privileges) {
         Ref<Privilege> known;
         if (!_roles->FindPrivilege(definition.id, known)) {
            added.push_back(definition);
         } else if (!ignoreExisting) {
            throw AuthAlreadyExistsException(
                  ASPrint("Privilege with id '%1' already exists", definition.id));
         }
      }
      // Checked while nothing is altered yet, so that a full table refuses all of them together.
      _roles->CheckRoomFor(added.size());
      // A stored role can name a privilege that becomes known just now, so its holders may gain it
      // at once.
      concerned.everybody = true;
   });
   _roles->AddPrivileges(added);
   RefreshEverybody();
}

// The storage is called under the read lock: checks go on, and no other change has a transaction
// open, which could take the privileges along when it is undone.
bool AuthorizeManager::AddPrivilegesToStorage(const std::list<PrivilegeDef>& privileges) {
   const WaitScope wait;  // whoever has the mutex may ask the directory
   // Held to the end of the function, past the read lock. A second call with the same privileges
   // waits here, finds them known and returns false, and does not store them twice.
   const Platform::MutexLock storageLock(_storageMutex);
   std::list<PrivilegeDef> added;
   {
      const ReadHolder lock(this);
      Ref<Privilege> known;
      std::copy_if(
            privileges.begin(), privileges.end(), std::back_inserter(added),
            [&](const auto& definition) { return !_roles->FindPrivilege(definition.id, known); });
      if (added.empty()) {
         return false;
      }
      _roles->CheckRoomFor(added.size());
      _storage->StorePrivileges(added);
   }
   const Change lock(this, [](Principals& concerned) { concerned.everybody = true; });
   _roles->AddPrivileges(added);
   RefreshEverybody();
   return true;
}

void AuthorizeManager::CheckRemovable(const PrivilegeDef& definition) const {
   Ref<Privilege> privilege;
   if (!_roles->FindPrivilege(definition.id, privilege)) {
      return;
   }
   if (privilege->system) {
      throw AuthSystemPrivilegeException();
   }
   if (_roles->IsPrivilegeInUse(*privilege)) {
      LogTo(_logger.Get(), Logger::kError,
            "[AuthorizeManager::RemovePrivileges] Received request for removing a privilege "
            "still referred by role(s). Privilege ID: %1",
            definition.id);
      throw AuthPrivilegeRoleExistsException();
   }
}

void AuthorizeManager::RemovePrivileges(const std::list<PrivilegeDef>& privileges) {
   const Change lock(this, [&](Principals& concerned) TARVEX_REQUIRES(this) {
      // The whole list is checked before anything goes, so one privilege that is in use keeps all
      // the others, too.
      for (const PrivilegeDef& definition : privileges) {
         CheckRemovable(definition);
      }
      concerned.everybody = true;
   });
   _roles->RemovePrivileges(privileges);
   // Permissions may hold system roles that are gone; the indexes will mean other privileges.
   const PrivSet known = _roles->GetKnown();
   for (const auto& [id, list] : _acls) {
      list->ForEachACE([&](const AccessControlEntry&, const ACE& ace, bool) {
         // If index 2 goes and 0, 1 and 3 stay, a role with {1, 2} is left with {1}. A bit 2 left
         // behind would give its holders whatever gets that index next.
         ace.role->privileges &= known;
      });
   }
   RefreshEverybody();
}

void AuthorizeManager::RefreshEverybody() {
   ++_changes;
   Principals everybody;
   everybody.everybody = true;
   // The flag is true where the privileges of a role may have changed, as here, in AddRoleInt and
   // in ModifyRole, and false where just the permissions did.
   RefreshAffectedUsers(everybody, true);
}

void AuthorizeManager::GetPrivilege(const std::string& id, std::string& group, std::string& name) {
   const ReadHolder lock(this);
   const Ref<Privilege> privilege = FindPrivilegeOrThrow(id);
   group = privilege->group;
   name = privilege->name;
}

void AuthorizeManager::GetPrivileges(PrivilegeResult& result) {
   std::list<Ref<Privilege>> privileges;
   {
      const ReadHolder lock(this);
      privileges = _roles->GetPrivilegeList();
   }
   for (const Ref<Privilege>& privilege : privileges) {
      result.AddPrivilege(privilege->id, privilege->checkParent, privilege->group, privilege->name);
   }
}

bool AuthorizeManager::IsPrivilegeAllowedForNoCryptoAdminRole(const std::string& group,
                                                              const std::string& id) {
   Ref<AppModelProvider> model;
   GetAppModelProvider(model);
   return !model->IsCryptoPrivilege(group, id);
}

// --- What the caller may change ---

void AuthorizeManager::LogMissingPrivileges(const std::string& entityId,
                                            const std::list<std::string>& ids) const {
   if (!ids.empty()) {
      LogTo(_logger.Get(), Logger::kError, "Missing privileges for entity %1: %2", entityId,
            Join(ids, ","));
   }
}

// Those that nobody knows now come back with their plugin, so they count as well: whoever has them
// has a role that was stored with them, or Admin.
std::list<std::string> AuthorizeManager::FindMissing(const std::set<std::string>& unknown,
                                                     const EntityAccess& held) const {
   std::list<std::string> missing;
   if (!held.roleIds.contains(kAdminRole)) {
      std::copy_if(
            unknown.begin(), unknown.end(), std::back_inserter(missing),
            [&](const std::string& id) {
               // With unknown ids {a, b} and one held role that has a among its own unknown ones,
               // b is missing. A held role that is no longer in the table helps with nothing.
               return std::none_of(held.roleIds.begin(), held.roleIds.end(), [&](int32_t roleId) {
                  Ref<Role> role;
                  return _roles->FindRole(roleId, role) && role->unknownPrivileges.contains(id);
               });
            });
   }
   return missing;
}

void AuthorizeManager::CheckCallerHolds(const std::string& entityId, const PrivSet& here,
                                        const PrivSet& below,
                                        const std::set<std::string>& unknown) {
   Session* const session = _model->GetCurrentSession();
   if (!session) {
      return;
   }
   const SessionAccess caller(session, *_userCache);
   if (caller.IsRoot()) {
      return;
   }
   // The value for a session without user data: all that is asked for is missing. No session at
   // all, and a root session, have returned before.
   PrivSet missing = here | below;
   std::list<std::string> missingUnknown(unknown.begin(), unknown.end());
   if (const UserData* const data = caller.GetUserData()) {
      const EntityPath path = GetEntityPath(entityId);
      Ref<EntityAccess> access;
      if (!data->ComputeEntityAccess(path, *_roles, access)) {
         access = Roles::GetEmptyAccess();
      }
      const Ref<EntityAccess> propagated = data->ComputePropagatedAccess(path);
      // For here = {1, 2}, below = {2}, access {1, 2} and propagated {1}, the result is {2}: the
      // caller has it on the entity but not below.
      missing = (here & ~*access) | (below & ~*propagated);
      missingUnknown = FindMissing(unknown, *access);
      if (below.any()) {
         missingUnknown.splice(missingUnknown.end(), FindMissing(unknown, *propagated));
      }
   }
   std::list<std::string> ids = _roles->GetIds(missing);
   ids.splice(ids.end(), missingUnknown);
   // Lacking this one is no reason to refuse, so it goes before the test. The exception names the
   // first of the rest, the log all of them.
   ids.remove(std::string(kAnonymousPrivilege));
   if (!ids.empty()) {
      LogMissingPrivileges(entityId, ids);
      throw NoPermissionException(entityId, ids.front());
   }
}

void AuthorizeManager::CheckCallerHoldsRole(const std::string& entityId, const Role& role,
                                            bool propagate) {
   CheckCallerHolds(entityId, role.privileges, propagate ? role.privileges : PrivSet(),
                    role.unknownPrivileges);
}

// Whoever has the role may have it below the root, so what is added must reach there, too.
void AuthorizeManager::CheckCallerHoldsChange(const PrivSet& before, const PrivSet& after) {
   // From {1, 2, 3} to {2, 3, 4} the caller needs 1 and 4 on the root, and 4 also propagated.
   // Having 2 and 3, which stay, is not asked.
   const PrivSet added = after & ~before;
   const PrivSet removed = before & ~after;
   CheckCallerHolds(GetRootId(), added | removed, added, {});
}

// --- Roles ---

Ref<Role> AuthorizeManager::FindRoleOrThrow(int32_t roleId) const {
   Ref<Role> role;
   if (!_roles->FindRole(roleId, role)) {
      throw AuthRoleNotFoundException(roleId);
   }
   return role;
}

Ref<Role> AuthorizeManager::FindChangeableRole(int32_t roleId, bool system) const {
   Ref<Role> role = FindRoleOrThrow(roleId);
   if (role->system && !system) {
      throw AuthSystemRoleException();
   }
   return role;
}

Ref<Role> AuthorizeManager::FindGrantedRole(int32_t roleId) const {
   Ref<Role> role;
   // A system role can be removed while permissions still hold it, so the lists may know roles
   // that the table does not. Null means that no permission has this id.
   for (const auto& [id, list] : _acls) {
      list->ForEachACE([&](const AccessControlEntry&, const ACE& ace, bool) {
         if (ace.role->id == roleId) {
            role = ace.role;
         }
      });
   }
   return role;
}

bool AuthorizeManager::IsNameTaken(const std::string& name, std::optional<int32_t> own) const {
   std::vector<Ref<Role>> sameName;
   _roles->FindRolesByName(name, sameName);
   // An empty `own` is unequal to any id, so a new role collides with each role of the name, while
   // a role that is changed may keep its own.
   return std::any_of(sameName.begin(), sameName.end(),
                      [&](const Ref<Role>& role) { return role->id != own; });
}

void AuthorizeManager::AddHolders(int32_t roleId, Principals& holders) const {
   for (const auto& [id, list] : _acls) {
      list->ForEachACE([&](const AccessControlEntry&, const ACE& ace, bool) {
         if (ace.role->id == roleId) {
            holders.Add(ace);
         }
      });
   }
}

void AuthorizeManager::ReassignRole(int32_t fromId, const Ref<Role>& to, StorageProvider* storage,
                                    ACLChanges& changes, Principals& affected) {
   for (const auto& [id, list] : _acls) {
      Ref<ACL> changed;
      // The lists are gone through as they are, and the changes collect in a copy, made at the
      // first match and used for the rest of that list.
      list->ForEachACE([&, &list = list](const AccessControlEntry&, const ACE& ace,
                                         bool secondary) {
         if (ace.role->id != fromId) {
            return;
         }
         const Ref<ACE> moved = ace.With(to, ace.propagate);
         // AddRoleInt passes null: it swaps the Role behind an id that stays the same, so the
         // stored permissions are right already.
         if (storage) {
            ThrowUnlessStored(storage->ModifyACE(MakeACEData(*list, *moved, secondary).Get()));
         }
         affected.Add(ace);
         changed = changed ? changed : list->Copy();
         changed->ReplaceACE(ace, moved);
      });
      if (changed) {
         changes.Add(changed);
      }
   }
}

void AuthorizeManager::AddRoleInt(StorageTransaction& transaction, const std::string& name,
                                  const PrivSet& privileges, int32_t& roleId, bool system) {
   const auto data = MakeRef<RoleData>(roleId, name);
   if (!system) {
      ThrowUnlessStored(_storage->StoreRole(data.Get(), _roles->GetStoredIds(privileges)));
   }
   // Made ready before the commit and inserted after it, so the table gets no role that the
   // storage refused.
   auto node = _roles->MakeRole(data->id, name, privileges, system);
   const Ref<Role> role = node.mapped();
   ACLChanges changes;
   Principals affected;
   // Permissions can still hold an old Role with this id from before the role was removed. They
   // get the new one, or they would go on with the old privileges.
   ReassignRole(role->id, role, nullptr, changes, affected);
   transaction.Commit();
   roleId = role->id;
   _roles->Insert(std::move(node));
   Apply(changes);
   RefreshAffectedUsers(affected, true);
   // Comes last, because a listener may change roles from here and must meet the table, the lists
   // and the users' rights finished.
   _roles->NotifyCreated(*role, privileges);
}

void AuthorizeManager::CreateRole(const std::string& name, const PrivSet& privileges,
                                  int32_t& roleId) {
   const Change lock(this, [](Principals&) {});  // nobody has the role yet
   if (IsNameTaken(name, std::nullopt)) {
      const std::string message = ASPrint("Role with name '%1' already exists", name);
      LogTo(_logger.Get(), Logger::kError, "%1", message);
      throw AuthAlreadyExistsException(message);
   }
   if (name.empty()) {
      throw AuthInvalidRoleNameException();
   }
   StorageTransaction transaction(*_storage);
   // A local id, so that roleId stays as the caller gave it when the booking or the creation
   // fails.
   int32_t id = 0;
   ThrowUnlessStored(_storage->BookRoleId(id));
   AddRoleInt(transaction, name, privileges, id, false);
   roleId = id;
}

void AuthorizeManager::CreateRoleWithId(const std::string& name, const PrivSet& privileges,
                                        int32_t roleId, bool system) {
   PrivilegesByName wanted(privileges);
   const Change lock(
         this,
         [&](Principals& concerned) TARVEX_REQUIRES(this) {
            wanted.Update(*_roles);
            Ref<Role> known;
            if (_roles->FindRole(roleId, known)) {
               throw AuthAlreadyExistsException(
                     ASPrint("Role with id '%1' already exists", roleId));
            }
            if (name.empty()) {
               throw AuthInvalidRoleNameException();
            }
            // Creating the role again changes what the holders of the old one have. If that gave
            // {1, 2} and the new one gives {2, 3}, the caller needs 1 and 3, as for a change.
            if (const Ref<Role> old = FindGrantedRole(roleId)) {
               CheckCallerHoldsChange(old->privileges, _roles->Complete(wanted.Get()));
            }
            AddHolders(roleId, concerned);
         },
         Change::kPerhapsCallback);
   // The id tells these roles apart, so a name used twice gets a warning, where CreateRole
   // refuses.
   if (IsNameTaken(name, std::nullopt)) {
      LogTo(_logger.Get(), Logger::kWarning, "Role with name '%1' already exists", name);
   }
   StorageTransaction transaction(*_storage);
   AddRoleInt(transaction, name, wanted.Get(), roleId, system);
}

void AuthorizeManager::ModifyRole(int32_t roleId, const std::string& name, PrivSet& privileges,
                                  bool system, bool failOnDuplicateName) {
   // Keeps what was asked for apart from `privileges`, which the preparation overwrites with the
   // completed set.
   PrivilegesByName wanted(privileges);
   Ref<Role> role;
   Principals holders;
   const Change lock(
         this,
         [&](Principals& concerned) TARVEX_REQUIRES(this) {
            wanted.Update(*_roles);
            role = FindChangeableRole(roleId, system);
            if (failOnDuplicateName && IsNameTaken(name, roleId)) {
               const std::string message = ASPrint("Role with name '%1' already exists", name);
               LogTo(_logger.Get(), Logger::kWarning, "%1", message);
               throw AuthAlreadyExistsException(message);
            }
            if (name.empty()) {
               throw AuthInvalidRoleNameException();
            }
            privileges = _roles->Complete(wanted.Get());
            CheckCallerHoldsChange(role->privileges, privileges);
            AddHolders(roleId, concerned);
            holders = concerned;
         },
         Change::kPerhapsCallback);
   if (IsNameTaken(name, roleId)) {
      LogTo(_logger.Get(), Logger::kWarning, "Role with name '%1' already exists", name);
   }
   if (!system) {
      const auto data = MakeRef<RoleData>(roleId, name);
      std::list<std::string> ids = _roles->GetStoredIds(privileges);
      // Ids that no known privilege has now are not in the set, so they are added by hand, or the
      // stored role could lose them before their plugin returns.
      ids.insert(ids.end(), role->unknownPrivileges.begin(), role->unknownPrivileges.end());
      ThrowUnlessStored(_storage->ModifyRole(data.Get(), ids));
   }
   const std::function<void()> notify = _roles->ModifyRole(roleId, name, privileges);
   ++_changes;
   RefreshAffectedUsers(holders, true);
   // Held back until the refresh, so that a listener finds the users with their new rights.
   notify();
}

void AuthorizeManager::RemoveRole(int32_t roleId, bool failIfUsed, bool system) {
   Ref<Role> role;
   const Change lock(
         this,
         [&](Principals& concerned) TARVEX_REQUIRES(this) {
            role = FindChangeableRole(roleId, system);
            CheckCallerHoldsRole(GetRootId(), *role, false);
            // Permissions with a removed system role stay and keep its Role, so nobody is
            // concerned. It also means that failIfUsed stops nothing when `system` is set.
            if (!system) {
               AddHolders(roleId, concerned);
            }
            if (failIfUsed && !concerned.IsNobody()) {
               throw AuthRolePermissionsExistException();
            }
         },
         Change::kPerhapsCallback);
   ACLChanges changes;
   Principals affected;
   if (!system) {
      // Permissions and role go in one transaction, so the storage does not end up with
      // permissions of a role that is gone.
      StorageTransaction transaction(*_storage);
      for (const auto& [id, list] : _acls) {
         Ref<ACL> changed;
         list->ForEachACE([&, &list = list](const AccessControlEntry&, const ACE& ace, bool) {
            if (ace.role->id != roleId) {
               return;
            }
            ThrowUnlessStored(_storage->DeleteACE(ace.id));
            affected.Add(ace);
            changed = changed ? changed : list->Copy();
            changed->ReplaceACE(ace, nullptr);
         });
         if (changed) {
            changes.Add(changed);
         }
      }
      ThrowUnlessStored(_storage->DeleteRole(roleId));
      transaction.Commit();
   }
   _roles->RemoveRole(roleId);
   Apply(changes);
   RefreshAffectedUsers(affected, false);
   _roles->NotifyRemoved(*role);
}

void AuthorizeManager::MoveRolePermissions(int32_t fromId, int32_t toId) {
   Ref<Role> to;
   const Change lock(this, [&](Principals& concerned) TARVEX_REQUIRES(this) {
      const Ref<Role> from = FindRoleOrThrow(fromId);
      to = FindRoleOrThrow(toId);
      if (fromId == toId) {
         throw AuthSameRoleException();
      }
      // Moving Admin away would leave no permission with it, and so no administrator.
      if (fromId == kAdminRole) {
         throw AuthMinimumAdminPermissionException();
      }
      if (toId == kViewRole || toId == kAnonymousRole) {
         throw AuthSystemRoleException();
      }
      CheckCallerHoldsRole(GetRootId(), *from, false);
      // The caller must have the target role below the root as well, since a moved permission
      // keeps its own `propagate`.
      CheckCallerHoldsRole(GetRootId(), *to, true);
      AddHolders(fromId, concerned);
   });
   ACLChanges changes;
   Principals affected;
   StorageTransaction transaction(*_storage);
   ReassignRole(fromId, to, _storage.Get(), changes, affected);
   transaction.Commit();
   Apply(changes);
   RefreshAffectedUsers(affected, false);
}

bool AuthorizeManager::FindOrCreateEphemeralRole(const std::string& prefix,
                                                 const PrivSet& privileges, int32_t& roleId) {
   // No Change is needed, as nobody has a role that is only being made. Search and creation share
   // one lock, so that two calls with the same set get one role.
   const WriteHolder lock(this);
   const PrivSet wanted = _roles->Complete(privileges);
   for (const auto& [id, role] : _roles->GetRoles()) {
      // A role with unknown privileges does not fit even if the sets are equal, because it gains
      // more when their plugin comes back.
      if (role->privileges == wanted && role->unknownPrivileges.empty()) {
         roleId = id;
         LogTo(_logger.Get(), Logger::kVerbose,
               "Role with same PrivSet found: name=[%1], roleId=[%2]", role->name, id);
         return false;
      }
   }
   int32_t id = 0;
   if (!_storage->BookEphemeralRoleId(id)) {
      LogTo(_logger.Get(), Logger::kError, "Failed to book Ephemeral role ID: range exhausted");
      throw AuthStorageException();
   }
   const std::string name = ASPrint("%1%2-%3", prefix, id, StringUtil::GenerateUuid());
   LogTo(_logger.Get(), Logger::kInfo,
         "New ephemeral role created: roleId=[%1]; name=[%2]; privilege=[%3]", id, name,
         Join(_roles->GetIds(privileges), ", "));
   roleId = id;
   // Goes straight into the table: there is no transaction and no stored role, and the id comes
   // from a booking of its own.
   _roles->CreateRole(id, name, privileges);
   return true;
}

void AuthorizeManager::GetRole(int32_t roleId, std::string& name, bool& system,
                               std::list<std::string>& privilegeIds) {
   const ReadHolder lock(this);
   const Ref<Role> role = FindRoleOrThrow(roleId);
   name = role->name;
   system = role->system;
   privilegeIds = _roles->GetIds(role->privileges);
}

void AuthorizeManager::GetRoles(RoleResult& result) {
   struct Listed {
      int32_t id;
      std::string name;
      bool system;
      std::list<std::string> privilegeIds;
   };
   std::list<Listed> roles;
   {
      const ReadHolder lock(this);
      for (const auto& [id, role] : _roles->GetRoles()) {
         // Indexes become ids under the lock, since afterwards an index can mean another
         // privilege.
         roles.push_back({id, role->name, role->system, _roles->GetIds(role->privileges)});
      }
   }
   for (const Listed& role : roles) {
      result.AddRole(role.id, role.name, role.system, role.privilegeIds);
   }
}

}  // namespace Tarvex::Authorize
