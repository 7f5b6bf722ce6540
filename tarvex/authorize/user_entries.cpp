/*
 * Turns the permissions found for one user into what they mean along the ways up from each entity.
 * Ids lead to entries, and paths, ordered from the nearest ancestor to the farthest, lead from one
 * entry to the next. SettleUnknown changes the entries and names the entities in doubt;
 * MarkAncestorsForView only reads both, so it belongs after it. EntityPaths caches what the host
 * says about paths, so one object can serve many users.
 */
#include "tarvex/authorize/user_entries.h"

#include <algorithm>
#include <string_view>

#include "tarvex/authorize/roles.h"

namespace Tarvex::Authorize {

const Ref<EntityAccess>* FindInheritedAccess(const UserEntries& entries,
                                             const std::vector<std::string>& path) {
   for (const std::string& id : path) {
      const auto entry = entries.find(id);
      // An entry with direct access alone does not end the search, as it passes nothing down. The
      // pointer returned leads into the map and lasts only as long as the entry.
      if (entry != entries.end() && entry->second.propagated->HasRoles()) {
         return &entry->second.propagated;
      }
   }
   return nullptr;
}

void SharedAccesses::Share(Ref<EntityAccess>& access) {
   Ref<EntityAccess>& shared = _accesses[access->roleIds];
   if (!shared) {
      // Equal role ids do not guarantee equal privileges. An access that differs keeps its own
      // object, and the first one stays the shared one.
      shared = access;
   } else if (static_cast<const PrivSet&>(*shared) == *access) {
      access = shared;
   }
}

std::vector<const EntityPath*> EntityPaths::Get(const std::vector<const std::string*>& entityIds) {
   std::vector<EntityPath> asked;
   for (const std::string* const id : entityIds) {
      // Only ids not yet cached are asked for, in one call, so paths handed out earlier are never
      // overwritten.
      if (!_paths.contains(*id)) {
         asked.push_back({*id, {}, {}});
      }
   }
   if (!asked.empty()) {
      _model.GetEntityPaths(true, asked);
   }
   for (EntityPath& path : asked) {
      _paths.insert_or_assign(path.entityId, std::move(path));
   }
   std::vector<const EntityPath*> paths;
   paths.reserve(entityIds.size());
   for (const std::string* const id : entityIds) {
      // The pointers stay good while the map grows, since an unordered_map does not move its
      // elements. An id for which the host returned no path makes at() throw.
      paths.push_back(&_paths.at(*id));
   }
   return paths;
}

EntityIds SettleUnknown(UserEntries& entries, const UnknownEntries& unknown) {
   EntityIds ids;
   if (unknown.empty()) {
      return ids;
   }
   // Collected from all entries, not just the ancestors, and before any is changed, so the order
   // of the unknown ones does not matter. Being too wide, it can only deny more.
   PrivSet passedDown;
   for (const auto& [id, entry] : entries) {
      passedDown |= *entry.propagated;
   }
   const auto noAccess = MakeRef<EntityAccess>(Role(kNoAccessRole, true, "NoAccess", {}));
   const auto settle = [&](Ref<EntityAccess>& access, const std::optional<PrivSet>& granted) {
      // If read and write are passed down and the unknown permissions surely grant only read,
      // write might be hidden here, so the entity gets NoAccess. If they grant both, nothing can
      // be lost. Known roles on the entity are left as they are.
      if (granted && !access->HasRoles() && (passedDown & ~*granted).any()) {
         // Replaces the reference, not the access behind it, which other entries may share.
         access = noAccess;
      }
   };
   for (const auto& [id, rights] : unknown) {
      ids.insert(id);
      // Every unknown id must have an entry, if only one without roles; the iterator is used
      // unchecked.
      const auto place = entries.find(id);
      UserDataEntry& entry = place->second;
      settle(entry.direct, rights.here);
      settle(entry.propagated, rights.below);
      // Without a permission on the entity, what comes from above counts there.
      if (!entry.direct->HasRoles() && !entry.propagated->HasRoles()) {
         entries.erase(place);
      }
   }
   return ids;
}

namespace {

bool InheritsRights(const UserEntries& entries, const EntityPath& path) {
   const auto allows = [&](const std::vector<std::string>& ids) {
      const Ref<EntityAccess>* const access = FindInheritedAccess(entries, ids);
      return access && (*access)->any();
   };
   // One way that allows something is enough, even if a NoAccess blocks the other. Without a
   // primary path nothing is inherited.
   return !path.primaryPath.empty() && (allows(path.primaryPath) || allows(path.secondaryPath));
}

// Good for a single Find, which moves the marks out. It keeps references, so the rights and the
// paths must outlive it.
class ViewMarks {
public:
   ViewMarks(const UserRights& rights, EntityPaths& paths)
         : _entries(rights.entries), _unknown(rights.unknown), _paths(paths) {}

   EntityIds Find() {
      std::vector<const std::string*> ids;
      for (const auto& [id, entry] : _entries) {
         if (entry.AllowsAnything()) {
            ids.push_back(&id);
         }
      }
      const std::vector<const EntityPath*> paths = _paths.Get(ids);
      // Has to come before the loop, because MarkPath reads the two sets that it fills.
      FindInheriting(paths);
      for (const EntityPath* const path : paths) {
         // Both calls stand outside the condition below, where short-circuiting could leave the
         // second way unmarked.
         const bool primary = MarkPath(path->primaryPath);
         const bool secondary = MarkPath(path->secondaryPath);
         // Rights that begin only below the entity need a way through it.
         if (_entries.at(path->entityId).direct->none() &&
             (path->primaryPath.empty() || primary || secondary)) {
            _marks.insert(path->entityId);
         }
      }
      return std::move(_marks);
   }

private:
   // Calls the function for the ancestors up to the first with rights, which has a way of its own.
   template <typename Function>
   void ForEachOnWay(const std::vector<std::string>& path, Function function) const {
      for (const std::string& id : path) {
         const auto entry = _entries.find(id);
         // An entry that allows nothing does not end the way; the function learns of it through
         // its second argument.
         if (entry != _entries.end() && entry->second.AllowsAnything()) {
            return;
         }
         function(id, entry != _entries.end());
      }
   }

   // An ancestor without permissions of its own may inherit, also by another way than this one.
   void FindInheriting(const std::vector<const EntityPath*>& paths) {
      const bool passesDown = std::any_of(_entries.begin(), _entries.end(), [](const auto& entry) {
         return entry.second.propagated->any();
      });
      // With nothing passed down and nothing unknown, both sets stay empty and the host need not
      // be asked.
      if (!passesDown && _unknown.empty()) {
         return;
      }
      std::unordered_set<std::string_view> known;
      std::vector<const std::string*> ids;
      for (const EntityPath* const path : paths) {
         for (const auto* way : {&path->primaryPath, &path->secondaryPath}) {
            ForEachOnWay(*way, [&](const std::string& id, bool hasEntry) {
               // Many entities share ancestors, so each is looked up once. The views point into
               // cached paths, which stay in place.
               if (!hasEntry && known.insert(id).second) {
                  ids.push_back(&id);
               }
            });
         }
      }
      for (const EntityPath* const path : _paths.Get(ids)) {
         if (InheritsRights(_entries, *path)) {
            _inheriting.insert(path->entityId);
         } else if (HasUnknown(path->primaryPath) || HasUnknown(path->secondaryPath)) {
            _perhapsInheriting.insert(path->entityId);
         }
      }
   }

   bool HasUnknown(const std::vector<std::string>& path) const {
      return std::any_of(path.begin(), path.end(),
                         [&](const std::string& id) { return _unknown.contains(id); });
   }

   // Returns whether the user certainly needs one of the marks. An entity with unknown permissions
   // may be one with rights, which would end this way.
   bool MarkPath(const std::vector<std::string>& path) {
      bool isNeeded = false;
      bool mayHaveEnded = false;
      ForEachOnWay(path, [&](const std::string& id, bool hasEntry) {
         const bool isUnknown = _unknown.contains(id);
         // Stays set for all ancestors farther up. If the nearest one is unknown and has no entry,
         // it and those above it may be marked, but none counts as certainly needed.
         mayHaveEnded = mayHaveEnded || isUnknown;
         if (!_inheriting.contains(id) && !(hasEntry && isUnknown)) {
            _marks.insert(id);
            isNeeded = isNeeded || !(mayHaveEnded || _perhapsInheriting.contains(id));
         }
      });
      return isNeeded;
   }

   const UserEntries& _entries;
   const EntityIds& _unknown;
   EntityPaths& _paths;
   EntityIds _inheriting;
   EntityIds _perhapsInheriting;
   EntityIds _marks;
};

}  // namespace

EntityIds MarkAncestorsForView(const UserRights& rights, EntityPaths& paths) {
   return ViewMarks(rights, paths).Find();
}

}  // namespace Tarvex::Authorize
