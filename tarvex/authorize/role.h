#pragma once

#include <atomic>
#include <bitset>
#include <cstdint>
#include <set>
#include <string>

#include "tarvex/core/object.h"

namespace Tarvex::Authorize {

// The built-in roles, for CreateACE and others. Nobody can be given kViewRole or kAnonymousRole:
// AuthSystemRoleException.
enum SystemRole : int32_t {
   kAdminRole = -1,          // all privileges, also those that are added later
   kReadOnlyRole = -2,       // System.Read, .View and .Anonymous: what the host's roles grant too
   kViewRole = -3,           // System.View: on the way to entities where a user has rights
   kAnonymousRole = -4,      // System.Anonymous, which everybody has everywhere
   kNoAccessRole = -5,       // nothing, and hides what its principal has from above
   kNoCryptoAdminRole = -6,  // as kAdminRole, without those of AppModelProvider::IsCryptoPrivilege
};

// A set of privileges by their index.
class PrivSet : public std::bitset<1024> {
public:
   using std::bitset<1024>::bitset;
   PrivSet() = default;
   PrivSet(const std::bitset<1024>& set) : std::bitset<1024>(set) {}
};

// A named right that roles grant. Never changes, but for being removed.
class Privilege : public ObjectImpl {
public:
   // The name is what follows the group and a dot in the id; std::out_of_range when that is too
   // short.
   Privilege(const std::string& id, const std::string& group, int32_t index, bool checkParent,
             bool system)
         : index(index),
           checkParent(checkParent),
           system(system),
           id(id),
           group(group),
           name(id.substr(group.size() + 1)) {}

   // What a check reads comes first, on one cache line.
   const int32_t index;
   const bool checkParent;
   const bool system;
   // Set before the index can be given to another privilege. Who reads an answer by the index
   // without the manager's lock looks here afterwards.
   std::atomic<bool> removed{false};
   const std::string id;
   const std::string group;
   const std::string name;
};

// A named set of privileges. Name and sets change only under the manager's write lock.
class Role : public ObjectImpl {
public:
   Role(int32_t id, bool system, const std::string& name, const PrivSet& privileges)
         : id(id), system(system), name(name), privileges(privileges) {}

   const int32_t id;
   const bool system;
   std::string name;
   PrivSet privileges;
   // Stored with the role, and known to nobody now: a plugin that is not loaded may add them.
   std::set<std::string> unknownPrivileges;
};

// What some roles allow together. Never changes once it is shared.
class EntityAccess : public ObjectImpl, public PrivSet {
public:
   EntityAccess() = default;
   explicit EntityAccess(const Role& role) { AddRole(role); }

   void AddRole(const Role& role) {
      if (roleIds.insert(role.id).second) {
         *this |= role.privileges;
      }
   }
   // An access can have roles and yet allow nothing: that of NoAccess.
   bool HasRoles() const { return !roleIds.empty(); }

   std::set<int32_t> roleIds;
};

}  // namespace Tarvex::Authorize
