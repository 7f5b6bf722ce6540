#pragma once

#include <optional>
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

   // Notes the permission of a group that could not be asked whether it has the user.
   void AddUnknown(const PrivSet& privileges, bool propagate) {
      unknownHere = unknownHere.value_or(privileges) & privileges;
      if (propagate) {
         unknownBelow = unknownBelow.value_or(privileges) & privileges;
      }
   }

   Ref<EntityAccess> direct;      // on the entity itself
   Ref<EntityAccess> propagated;  // on what lies below it
   // What all unknown permissions grant.
   std::optional<PrivSet> unknownHere;
   std::optional<PrivSet> unknownBelow;
};

using UserEntries = std::unordered_map<std::string, UserDataEntry>;
using EntityIds = std::unordered_set<std::string>;

// What follows from the permissions for one user.
struct UserRights {
   UserEntries entries;
   EntityIds unknown;    // with permissions of groups that could not be asked
   EntityIds viewMarks;  // never with entries: a mark must not outlive or hide a permission
   std::unordered_set<std::string> matchedGroups;  // through whose permissions the user has some
   bool isComplete = false;                        // else the next logon computes them anew
};

// A permission that nobody can tell about may be one that hides greater rights from above, up to a
// NoAccess. Where it could, nothing passes. Returns the entities with such permissions.
EntityIds SettleUnknown(UserEntries& entries);

// What the nearest entity of the path that passes access down gives; null when none does. An access
// that allows nothing counts, too: it shuts out what is farther away.
const Ref<EntityAccess>* FindInheritedAccess(const UserEntries& entries,
                                             const std::vector<std::string>& path);

// The entities that the user has to see on the way to those where it has rights, although no
// permission says so. `unknown` is what SettleUnknown has returned. Asks the model for paths.
EntityIds MarkAncestorsForView(const UserEntries& entries, const EntityIds& unknown,
                               AppModelProvider& model);

}  // namespace Tarvex::Authorize
