#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <functional>
#include <list>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "tarvex/authorize/host_interfaces.h"
#include "tarvex/authorize/role.h"

namespace Tarvex::Authorize {

inline constexpr std::string_view kAnonymousPrivilege = "System.Anonymous";  // everybody has it
inline constexpr std::string_view kViewPrivilege = "System.View";
inline constexpr std::string_view kReadPrivilege = "System.Read";

// The tables of privileges and roles. The manager's lock guards all but LookupPrivilege
// (manager_parts.h). Host callbacks come last in an operation, when the tables have changed.
class Roles : public ObjectImpl {
public:
   using RoleMap = std::map<int32_t, Ref<Role>>;
   using PrivilegeMap = std::map<std::string, Ref<Privilege>>;

   explicit Roles(Ref<AppModelProvider> model);

   // Gives each the lowest free index, and gives it to the roles that were stored with it.
   // Definitions whose ids are known are skipped.
   // AuthPrivilegeMaxNumberReachedException, and no change, when there would be more than 1023.
   void AddPrivileges(const std::list<PrivilegeDef>& definitions);
   void CheckRoomFor(size_t privileges) const;
   void RemovePrivileges(const std::list<PrivilegeDef>& definitions);
   bool FindPrivilege(const std::string& id, Ref<Privilege>& privilege) const;
   // Without a lock. Knows only the privileges of the start; null for others and removed ones.
   const Privilege* LookupPrivilege(const std::string& id) const;
   // Whether a role that somebody made holds it.
   bool IsPrivilegeInUse(const Privilege& privilege) const;
   const PrivilegeMap& GetPrivileges() const { return _privileges; }
   const std::list<Ref<Privilege>>& GetPrivilegeList() const { return _privilegeList; }
   // The ids of the privileges in a set, in their order.
   std::list<std::string> GetIds(const PrivSet& set) const;
   // The other way round. Unknown ids are left out.
   PrivSet GetSet(const std::list<std::string>& ids) const;
   // The ids without those that every role has: what is stored with a role.
   std::list<std::string> GetStoredIds(const PrivSet& set) const;
   // The set without what is no privilege, and with what every role grants.
   PrivSet Complete(const PrivSet& set) const;
   // All indexes that are in use.
   PrivSet GetKnown() const;

   // A role that is not in the table yet, in a form that Insert takes without fail.
   RoleMap::node_type MakeRole(int32_t id, const std::string& name, const PrivSet& privileges,
                               bool system) const;
   void Insert(RoleMap::node_type role) noexcept;
   // Tells the host of a new role, with the privileges that its maker named.
   void NotifyCreated(const Role& role, const PrivSet& passed) const;
   void CreateRole(int32_t id, const std::string& name, const PrivSet& privileges,
                   std::set<std::string> unknownPrivileges = {});
   // The role must exist. The result tells the host of the change.
   std::function<void()> ModifyRole(int32_t id, const std::string& name, const PrivSet& privileges);
   void RemoveRole(int32_t id) noexcept { _roles.erase(id); }
   void NotifyRemoved(const Role& role) const { _model->OnRoleRemoved(role.id, role.name); }
   // Leaves the reference alone when there is none.
   bool FindRole(int32_t id, Ref<Role>& role) const;
   // Ignores case.
   void FindRolesByName(const std::string& name, std::vector<Ref<Role>>& found) const;
   const RoleMap& GetRoles() const { return _roles; }

   // Shared by all, for the life of the process.
   static const Ref<EntityAccess>& GetEmptyAccess();
   static const Ref<EntityAccess>& GetViewAccess();

private:
   void LoadPrivileges();
   void CreateSystemRoles();
   void Add(Ref<Privilege> privilege);

   const Ref<AppModelProvider> _model;
   PrivilegeMap _privileges;
   // Fixed once it is made.
   boost::unordered_flat_map<std::string, Ref<Privilege>, std::hash<std::string>> _privilegeIndex;
   std::list<Ref<Privilege>> _privilegeList;  // as they were made
   RoleMap _roles;
};

}  // namespace Tarvex::Authorize
