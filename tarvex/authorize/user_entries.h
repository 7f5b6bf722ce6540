#pragma once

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

using UserEntries = std::unordered_map<std::string, UserDataEntry>;
using EntityIds = std::unordered_set<std::string>;

// What the nearest entity of the path that passes access down gives; null when none does. An access
// that allows nothing counts, too: it shuts out what is farther away.
const Ref<EntityAccess>* FindInheritedAccess(const UserEntries& entries,
                                             const std::vector<std::string>& path);

// The entities that the user has to see on the way to those where it has rights, although no
// permission says so. Asks the model for paths.
EntityIds MarkAncestorsForView(const UserEntries& entries, AppModelProvider& model);

}  // namespace Tarvex::Authorize
