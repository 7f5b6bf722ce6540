#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "tarvex/authorize/host_interfaces.h"
#include "tarvex/authorize/role.h"

namespace Tarvex::Authorize {

// A user's access through the permissions on one entity.
struct UserDataEntry {
   bool AllowsAnything() const { return direct->any() || propagated->any(); }

   Ref<EntityAccess> direct;      // on the entity itself
   Ref<EntityAccess> propagated;  // on what lies below it
};

// What all permissions of groups grant there that could not be asked whether they have the user.
struct UnknownRights {
   void Add(const PrivSet& privileges, bool propagate) {
      here = here.value_or(privileges) & privileges;
      if (propagate) {
         below = below.value_or(privileges) & privileges;
      }
   }

   std::optional<PrivSet> here;
   std::optional<PrivSet> below;
};

// By the id of the entity.
using UserEntries = std::unordered_map<std::string, UserDataEntry>;
using UnknownEntries = std::unordered_map<std::string, UnknownRights>;
using EntityIds = std::unordered_set<std::string>;

// What follows from the permissions for one user. Never changes once it is made.
struct UserRights {
   UserEntries entries;
   PrivSet anywhere;   // all that the entries grant
   EntityIds unknown;  // with permissions of groups that could not be asked
   std::unordered_set<std::string> matchedGroups;  // through whose permissions the user has some
   bool isComplete = false;                        // else the next logon computes them anew
};

// Lets the entries of a user share what is equal: there are many entries, and few roles.
class SharedAccesses {
public:
   void Share(Ref<EntityAccess>& access);

private:
   std::map<std::set<int32_t>, Ref<EntityAccess>> _accesses;
};

// The ways up from entities, for a pass over many users. The host is asked for each once.
class EntityPaths {
public:
   explicit EntityPaths(AppModelProvider& model) : _model(model) {}

   // The results last as long as this object.
   std::vector<const EntityPath*> Get(const std::vector<const std::string*>& entityIds);

private:
   AppModelProvider& _model;
   std::unordered_map<std::string, EntityPath> _paths;
};

// A permission that nobody can tell about may be one that hides greater rights from above, up to a
// NoAccess. Where it could, nothing passes. Returns the entities with such permissions.
EntityIds SettleUnknown(UserEntries& entries, const UnknownEntries& unknown);

// What the nearest entity of the path that passes access down gives; null when none does. An access
// that allows nothing counts, too: it shuts out what is farther away.
const Ref<EntityAccess>* FindInheritedAccess(const UserEntries& entries,
                                             const std::vector<std::string>& path);

// The entities that the user has to see on the way to those where it has rights, although no
// permission says so: never one with an entry, since a mark must not outlive or hide a permission.
EntityIds MarkAncestorsForView(const UserRights& rights, EntityPaths& paths);

}  // namespace Tarvex::Authorize
