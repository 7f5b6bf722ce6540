#include "tarvex/authorize/roles.h"

#include "tarvex/authorize/auth_exception.h"
#include "tarvex/core/string_util.h"

namespace Tarvex::Authorize {

namespace {

constexpr size_t kMaxPrivileges = 1023;

enum SystemIndex : int32_t { kAnonymousIndex, kViewIndex, kReadIndex };

PrivSet MakeSet(std::initializer_list<int32_t> indexes) {
   PrivSet set;
   for (const int32_t index : indexes) {
      set.set(index);
   }
   return set;
}

const PrivSet& ImpliedPrivileges() {
   static const PrivSet set = MakeSet({kAnonymousIndex, kViewIndex, kReadIndex});
   return set;
}

}  // namespace

Roles::Roles(Ref<AppModelProvider> model) : _model(std::move(model)) {
   LoadPrivileges();
   CreateSystemRoles();
}

// --- Privileges ---

void Roles::Add(Ref<Privilege> privilege) {
   _privileges.emplace(privilege->id, privilege);
   _privilegeList.push_back(std::move(privilege));
}

void Roles::LoadPrivileges() {
   int32_t index = 0;
   for (const std::string_view id : {kAnonymousPrivilege, kViewPrivilege, kReadPrivilege}) {
      Add(MakeRef<Privilege>(std::string(id), "System", index++, false, true));
   }
   std::list<PrivilegeDef> definitions;
   _model->GetPrivilegeDefs(definitions);
   for (const PrivilegeDef& definition : definitions) {
      if (!_privileges.contains(definition.id)) {
         Add(MakeRef<Privilege>(definition.id, definition.group, index++, definition.checkParent,
                                false));
      }
   }
   _privilegeIndex.insert(_privileges.begin(), _privileges.end());
}

void Roles::CheckRoomFor(size_t privileges) const {
   if (_privilegeList.size() + privileges > kMaxPrivileges) {
      throw AuthPrivilegeMaxNumberReachedException();
   }
}

void Roles::AddPrivileges(const std::list<PrivilegeDef>& definitions) {
   CheckRoomFor(definitions.size());
   PrivSet used = GetKnown();
   PrivilegeMap added;
   std::list<Ref<Privilege>> inOrder;
   PrivSet forAdmin;
   PrivSet forNoCryptoAdmin;
   int32_t index = 0;
   for (const PrivilegeDef& definition : definitions) {
      if (_privileges.contains(definition.id) || added.contains(definition.id)) {
         continue;
      }
      while (used.test(index)) {
         ++index;
      }
      used.set(index);
      const auto privilege = MakeRef<Privilege>(definition.id, definition.group, index,
                                                definition.checkParent, false);
      added.emplace(definition.id, privilege);
      inOrder.push_back(privilege);
      forAdmin.set(index);
      forNoCryptoAdmin.set(index, !_model->IsCryptoPrivilege(definition.group, definition.id));
   }
   std::vector<std::pair<Role*, PrivSet>> returning;
   for (const auto& [id, role] : _roles) {
      PrivSet returned;
      for (const auto& [privilegeId, privilege] : added) {
         returned.set(privilege->index, role->unknownPrivileges.contains(privilegeId));
      }
      if (returned.any()) {
         returning.emplace_back(role.Get(), returned);
      }
   }
   for (const auto& [role, privileges] : returning) {
      role->privileges |= privileges;
      for (const auto& [id, privilege] : added) {
         role->unknownPrivileges.erase(id);
      }
   }
   _privileges.merge(added);
   _privilegeList.splice(_privilegeList.end(), inOrder);
   // Hosts may have removed either role.
   for (const auto& [id, privileges] :
        {std::pair(kAdminRole, forAdmin), std::pair(kNoCryptoAdminRole, forNoCryptoAdmin)}) {
      if (const auto role = _roles.find(id); role != _roles.end()) {
         role->second->privileges |= privileges;
      }
   }
}

void Roles::RemovePrivileges(const std::list<PrivilegeDef>& definitions) {
   for (const PrivilegeDef& definition : definitions) {
      const auto found = _privileges.find(definition.id);
      if (found == _privileges.end()) {
         continue;
      }
      const Ref<Privilege> privilege = found->second;
      privilege->removed = true;
      for (const int32_t id : {kAdminRole, kNoCryptoAdminRole}) {
         if (const auto role = _roles.find(id); role != _roles.end()) {
            role->second->privileges.reset(privilege->index);
         }
      }
      _privileges.erase(found);
      _privilegeList.remove(privilege);
   }
}

bool Roles::FindPrivilege(const std::string& id, Ref<Privilege>& privilege) const {
   const auto found = _privileges.find(id);
   privilege = found == _privileges.end() ? nullptr : found->second;
   return privilege != nullptr;
}

const Privilege* Roles::LookupPrivilege(const std::string& id) const {
   const auto found = _privilegeIndex.find(id);
   return found == _privilegeIndex.end() || found->second->removed ? nullptr : found->second.Get();
}

bool Roles::IsPrivilegeInUse(const Privilege& privilege) const {
   for (const auto& [id, role] : _roles) {
      if (id != kAdminRole && id != kNoCryptoAdminRole && role->privileges.test(privilege.index)) {
         return true;
      }
   }
   return false;
}

std::list<std::string> Roles::GetIds(const PrivSet& set) const {
   std::list<std::string> ids;
   for (const auto& [id, privilege] : _privileges) {
      if (set.test(privilege->index)) {
         ids.push_back(id);
      }
   }
   return ids;
}

PrivSet Roles::GetSet(const std::list<std::string>& ids) const {
   PrivSet set;
   for (const std::string& id : ids) {
      if (const auto privilege = _privileges.find(id); privilege != _privileges.end()) {
         set.set(privilege->second->index);
      }
   }
   return set;
}

std::list<std::string> Roles::GetStoredIds(const PrivSet& set) const {
   return GetIds(set & ~ImpliedPrivileges());
}

PrivSet Roles::GetKnown() const {
   PrivSet known;
   for (const Ref<Privilege>& privilege : _privilegeList) {
      known.set(privilege->index);
   }
   return known;
}

PrivSet Roles::Complete(const PrivSet& set) const {
   return (set & GetKnown()) | ImpliedPrivileges();
}

// --- Roles ---

void Roles::CreateSystemRoles() {
   PrivSet noCrypto;
   for (const auto& [id, privilege] : _privileges) {
      noCrypto.set(privilege->index, !_model->IsCryptoPrivilege(privilege->group, id));
   }
   const auto create = [this](int32_t id, const char* name, const PrivSet& privileges) {
      _roles[id] = MakeRef<Role>(id, true, name, privileges);
   };
   create(kAdminRole, "Admin", GetKnown());
   create(kNoCryptoAdminRole, "NoCryptoAdmin", noCrypto);
   create(kNoAccessRole, "NoAccess", {});
   create(kAnonymousRole, "Anonymous", MakeSet({kAnonymousIndex}));
   create(kViewRole, "View", MakeSet({kAnonymousIndex, kViewIndex}));
   create(kReadOnlyRole, "ReadOnly", ImpliedPrivileges());
}

Roles::RoleMap::node_type Roles::MakeRole(int32_t id, const std::string& name,
                                          const PrivSet& privileges, bool system) const {
   RoleMap made;
   made.emplace(id, MakeRef<Role>(id, system, name, Complete(privileges)));
   return made.extract(id);
}

void Roles::Insert(RoleMap::node_type role) noexcept {
   _roles.erase(role.key());
   _roles.insert(std::move(role));
}

void Roles::NotifyCreated(const Role& role, const PrivSet& passed) const {
   _model->OnRoleCreated(role.id, role.name, GetIds(passed));
}

void Roles::CreateRole(int32_t id, const std::string& name, const PrivSet& privileges,
                       std::set<std::string> unknownPrivileges) {
   auto node = MakeRole(id, name, privileges, false);
   node.mapped()->unknownPrivileges = std::move(unknownPrivileges);
   const Ref<Role> role = node.mapped();
   Insert(std::move(node));
   NotifyCreated(*role, privileges);
}

std::function<void()> Roles::ModifyRole(int32_t id, const std::string& name,
                                        const PrivSet& privileges) {
   const Ref<Role>& role = _roles.at(id);
   const PrivSet after = Complete(privileges);
   auto notify = [model = _model, id, oldName = role->name, name, all = GetIds(after),
                  added = GetIds(after & ~role->privileges),
                  removed = GetIds(role->privileges & ~after)] {
      model->OnRoleModified(id, oldName, name, all, added, removed);
   };
   std::string newName = name;
   std::function<void()> result = std::move(notify);
   role->name.swap(newName);
   role->privileges = after;
   return result;
}

bool Roles::FindRole(int32_t id, Ref<Role>& role) const {
   const auto found = _roles.find(id);
   if (found == _roles.end()) {
      return false;
   }
   role = found->second;
   return true;
}

void Roles::FindRolesByName(const std::string& name, std::vector<Ref<Role>>& found) const {
   const std::string upper = StringUtil::ToUpper(name);
   for (const auto& [id, role] : _roles) {
      if (StringUtil::ToUpper(role->name) == upper) {
         found.push_back(role);
      }
   }
}

const Ref<EntityAccess>& Roles::GetEmptyAccess() {
   static const auto* const access = new Ref<EntityAccess>(new EntityAccess);
   return *access;
}

const Ref<EntityAccess>& Roles::GetViewAccess() {
   static const auto* const access = new Ref<EntityAccess>(
         new EntityAccess(Role(kViewRole, true, "View", MakeSet({kAnonymousIndex, kViewIndex}))));
   return *access;
}

}  // namespace Tarvex::Authorize
