#include <algorithm>

#include "tarvex/authorize/manager_parts.h"
#include "tarvex/authorize/session_access.h"
#include "tarvex/core/string_util.h"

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

}  // namespace

// --- Privileges ---

void AuthorizeManager::AddPrivileges(const std::list<PrivilegeDef>& privileges,
                                     bool ignoreExisting) {
   const WriteHolder lock(this);
   std::list<PrivilegeDef> added;
   for (const PrivilegeDef& definition : privileges) {
      Ref<Privilege> known;
      if (!_roles->FindPrivilege(definition.id, known)) {
         added.push_back(definition);
      } else if (!ignoreExisting) {
         throw AuthAlreadyExistsException(
               ASPrint("Privilege with id '%1' already exists", definition.id));
      }
   }
   _roles->AddPrivileges(added);
   ++_changes;
   RefreshAllUsers(true);
}

// The storage is called under the read lock: checks go on, and no other change has a transaction
// open, which could take the privileges along when it is undone.
bool AuthorizeManager::AddPrivilegesToStorage(const std::list<PrivilegeDef>& privileges) {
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
   const WriteHolder lock(this);
   _roles->AddPrivileges(added);
   ++_changes;
   RefreshAllUsers(true);
   return true;
}

void AuthorizeManager::RemovePrivileges(const std::list<PrivilegeDef>& privileges) {
   const WriteHolder lock(this);
   for (const PrivilegeDef& definition : privileges) {
      Ref<Privilege> privilege;
      if (!_roles->FindPrivilege(definition.id, privilege)) {
         continue;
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
   _roles->RemovePrivileges(privileges);
   // Permissions may hold system roles that are gone; the indexes will mean other privileges.
   const PrivSet known = _roles->GetKnown();
   for (const auto& [id, list] : _acls) {
      list->ForEachACE([&](const AccessControlEntry&, const ACE& ace, bool) {
         ace.role->privileges &= known;
      });
   }
   ++_changes;
   RefreshAllUsers(true);
}

void AuthorizeManager::GetPrivilege(const std::string& id, std::string& group, std::string& name) {
   const ReadHolder lock(this);
   const Ref<Privilege> privilege = FindPrivilegeOrThrow(id);
   group = privilege->group;
   name = privilege->name;
}

void AuthorizeManager::GetPrivileges(PrivilegeResult& result) {
   const ReadHolder lock(this);
   for (const Ref<Privilege>& privilege : _roles->GetPrivilegeList()) {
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

void AuthorizeManager::CheckCallerHolds(const std::string& entityId, const PrivSet& here,
                                        const PrivSet& below) {
   Session* const session = _model->GetCurrentSession();
   if (!session) {
      return;
   }
   const SessionAccess caller(session, *_userCache);
   if (caller.IsRoot()) {
      return;
   }
   PrivSet missing = here | below;
   if (const UserData* const data = caller.GetUserData()) {
      const EntityPath path = GetEntityPath(entityId);
      Ref<EntityAccess> access;
      if (!data->ComputeEntityAccess(path, *_roles, access)) {
         access = Roles::GetEmptyAccess();
      }
      missing = (here & ~*access) | (below & ~*data->ComputePropagatedAccess(path));
   }
   std::list<std::string> ids = _roles->GetIds(missing);
   ids.remove(std::string(kAnonymousPrivilege));
   if (!ids.empty()) {
      LogMissingPrivileges(entityId, ids);
      throw NoPermissionException(entityId, ids.front());
   }
}

void AuthorizeManager::CheckCallerHoldsRole(const std::string& entityId, const Role& role,
                                            bool propagate) {
   CheckCallerHolds(entityId, role.privileges, propagate ? role.privileges : PrivSet());
}

// Whoever has the role may have it below the root, so what is added must reach there, too.
void AuthorizeManager::CheckCallerHoldsChange(const PrivSet& before, const PrivSet& after) {
   const PrivSet added = after & ~before;
   const PrivSet removed = before & ~after;
   CheckCallerHolds(GetRootId(), added | removed, added);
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
   for (const auto& [id, list] : _acls) {
      list->ForEachACE([&](const AccessControlEntry&, const ACE& ace, bool) {
         if (ace.role->id == roleId) {
            role = ace.role;
         }
      });
   }
   return role;
}

void AuthorizeManager::ReassignRole(int32_t fromId, const Ref<Role>& to, StorageProvider* storage,
                                    ACLChanges& changes, Principals& affected) {
   for (const auto& [id, list] : _acls) {
      Ref<ACL> changed;
      list->ForEachACE([&, &list = list](const AccessControlEntry&, const ACE& ace,
                                         bool secondary) {
         if (ace.role->id != fromId) {
            return;
         }
         const Ref<ACE> moved = ace.With(to, ace.propagate);
         if (storage) {
            ThrowUnlessStored(storage->ModifyACE(MakeACEData(*list, *moved, secondary).Get()));
         }
         affected.Add(ace);
         changed = changed ? changed : list->Copy();
         changed->ReplaceACE(ace.id, moved);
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
   auto node = _roles->MakeRole(data->id, name, privileges, system);
   const Ref<Role> role = node.mapped();
   ACLChanges changes;
   Principals affected;
   ReassignRole(role->id, role, nullptr, changes, affected);
   transaction.Commit();
   roleId = role->id;
   _roles->Insert(std::move(node));
   Apply(changes);
   RefreshAffectedUsers(affected, true);
   _roles->NotifyCreated(*role, privileges);
}

void AuthorizeManager::CreateRole(const std::string& name, const PrivSet& privileges,
                                  int32_t& roleId) {
   const WriteHolder lock(this);
   std::vector<Ref<Role>> sameName;
   _roles->FindRolesByName(name, sameName);
   if (!sameName.empty()) {
      const std::string message = ASPrint("Role with name '%1' already exists", name);
      LogTo(_logger.Get(), Logger::kError, "%1", message);
      throw AuthAlreadyExistsException(message);
   }
   if (name.empty()) {
      throw AuthInvalidRoleNameException();
   }
   StorageTransaction transaction(*_storage);
   int32_t id = 0;
   ThrowUnlessStored(_storage->BookRoleId(id));
   AddRoleInt(transaction, name, privileges, id, false);
   roleId = id;
}

void AuthorizeManager::CreateRoleWithId(const std::string& name, const PrivSet& privileges,
                                        int32_t roleId, bool system) {
   const WriteHolderUnlessHeld lock(this);
   std::vector<Ref<Role>> sameName;
   _roles->FindRolesByName(name, sameName);
   if (!sameName.empty()) {
      LogTo(_logger.Get(), Logger::kWarning, "Role with name '%1' already exists", name);
   }
   Ref<Role> known;
   if (_roles->FindRole(roleId, known)) {
      throw AuthAlreadyExistsException(ASPrint("Role with id '%1' already exists", roleId));
   }
   if (name.empty()) {
      throw AuthInvalidRoleNameException();
   }
   if (const Ref<Role> old = FindGrantedRole(roleId)) {
      CheckCallerHoldsChange(old->privileges, _roles->Complete(privileges));
   }
   StorageTransaction transaction(*_storage);
   AddRoleInt(transaction, name, privileges, roleId, system);
}

void AuthorizeManager::ModifyRole(int32_t roleId, const std::string& name, PrivSet& privileges,
                                  bool system, bool failOnDuplicateName) {
   const WriteHolderUnlessHeld lock(this);
   const Ref<Role> role = FindChangeableRole(roleId, system);
   std::vector<Ref<Role>> sameName;
   _roles->FindRolesByName(name, sameName);
   for (const Ref<Role>& other : sameName) {
      if (other->id != roleId) {
         const std::string message = ASPrint("Role with name '%1' already exists", name);
         LogTo(_logger.Get(), Logger::kWarning, "%1", message);
         if (failOnDuplicateName) {
            throw AuthAlreadyExistsException(message);
         }
      }
   }
   if (name.empty()) {
      throw AuthInvalidRoleNameException();
   }
   privileges = _roles->Complete(privileges);
   CheckCallerHoldsChange(role->privileges, privileges);
   if (!system) {
      const auto data = MakeRef<RoleData>(roleId, name);
      ThrowUnlessStored(_storage->ModifyRole(data.Get(), _roles->GetStoredIds(privileges)));
   }
   const std::function<void()> notify = _roles->ModifyRole(roleId, name, privileges);
   ++_changes;
   Principals affected;
   for (const auto& [id, list] : _acls) {
      list->ForEachACE([&](const AccessControlEntry&, const ACE& ace, bool) {
         if (ace.role->id == roleId) {
            affected.Add(ace);
         }
      });
   }
   RefreshAffectedUsers(affected, true);
   notify();
}

void AuthorizeManager::RemoveRole(int32_t roleId, bool failIfUsed, bool system) {
   const WriteHolderUnlessHeld lock(this);
   const Ref<Role> role = FindChangeableRole(roleId, system);
   CheckCallerHoldsRole(GetRootId(), *role, false);
   ACLChanges changes;
   Principals affected;
   if (!system) {
      StorageTransaction transaction(*_storage);
      for (const auto& [id, list] : _acls) {
         Ref<ACL> changed;
         list->ForEachACE([&, &list = list](const AccessControlEntry&, const ACE& ace, bool) {
            if (ace.role->id != roleId) {
               return;
            }
            if (failIfUsed) {
               throw AuthRolePermissionsExistException();
            }
            ThrowUnlessStored(_storage->DeleteACE(ace.id));
            affected.Add(ace);
            changed = changed ? changed : list->Copy();
            changed->ReplaceACE(ace.id, nullptr);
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
   const WriteHolder lock(this);
   const Ref<Role> from = FindRoleOrThrow(fromId);
   const Ref<Role> to = FindRoleOrThrow(toId);
   if (fromId == toId) {
      throw AuthSameRoleException();
   }
   if (fromId == kAdminRole) {
      throw AuthMinimumAdminPermissionException();
   }
   if (toId == kViewRole || toId == kAnonymousRole) {
      throw AuthSystemRoleException();
   }
   CheckCallerHoldsRole(GetRootId(), *from, false);
   CheckCallerHoldsRole(GetRootId(), *to, true);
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
   const WriteHolder lock(this);
   const PrivSet wanted = _roles->Complete(privileges);
   for (const auto& [id, role] : _roles->GetRoles()) {
      if (role->privileges == wanted) {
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
   _roles->CreateRole(id, name, privileges, false);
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
   const ReadHolder lock(this);
   for (const auto& [id, role] : _roles->GetRoles()) {
      result.AddRole(id, role->name, role->system, _roles->GetIds(role->privileges));
   }
}

}  // namespace Tarvex::Authorize
