#include "tarvex/authorize/user_entries.h"

#include <algorithm>

#include "tarvex/authorize/roles.h"

namespace Tarvex::Authorize {

const Ref<EntityAccess>* FindInheritedAccess(const UserEntries& entries,
                                             const std::vector<std::string>& path) {
   for (const std::string& id : path) {
      const auto entry = entries.find(id);
      if (entry != entries.end() && entry->second.propagated->HasRoles()) {
         return &entry->second.propagated;
      }
   }
   return nullptr;
}

EntityIds SettleUnknown(UserEntries& entries) {
   PrivSet passedDown;
   for (const auto& [id, entry] : entries) {
      passedDown |= *entry.propagated;
   }
   const auto noAccess = MakeRef<EntityAccess>(Role(kNoAccessRole, true, "NoAccess", {}));
   const auto settle = [&](Ref<EntityAccess>& access, const std::optional<PrivSet>& unknown) {
      if (unknown && !access->HasRoles() && (passedDown & ~*unknown).any()) {
         access = noAccess;
      }
   };
   EntityIds unknown;
   for (auto place = entries.begin(); place != entries.end();) {
      UserDataEntry& entry = place->second;
      if (entry.unknownHere) {
         unknown.insert(place->first);
      }
      settle(entry.direct, entry.unknownHere);
      settle(entry.propagated, entry.unknownBelow);
      // Without a permission on the entity, what comes from above counts there.
      const bool isEmpty = !entry.direct->HasRoles() && !entry.propagated->HasRoles();
      place = isEmpty ? entries.erase(place) : std::next(place);
   }
   return unknown;
}

namespace {

bool InheritsRights(const UserEntries& entries, const EntityPath& path) {
   const auto allows = [&](const std::vector<std::string>& ids) {
      const Ref<EntityAccess>* const access = FindInheritedAccess(entries, ids);
      return access && (*access)->any();
   };
   return !path.primaryPath.empty() && (allows(path.primaryPath) || allows(path.secondaryPath));
}

class ViewMarks {
public:
   ViewMarks(const UserEntries& entries, const EntityIds& unknown, AppModelProvider& model)
         : _entries(entries), _unknown(unknown), _model(model) {}

   EntityIds Find() {
      std::vector<EntityPath> paths;
      for (const auto& [id, entry] : _entries) {
         if (entry.AllowsAnything()) {
            paths.push_back({id, {}, {}});
         }
      }
      if (!paths.empty()) {
         _model.GetEntityPaths(true, paths);
         FindInheriting(paths);
      }
      for (const EntityPath& path : paths) {
         const bool primary = MarkPath(path.primaryPath);
         const bool secondary = MarkPath(path.secondaryPath);
         // Rights that begin only below the entity need a way through it.
         if (_entries.at(path.entityId).direct->none() &&
             (path.primaryPath.empty() || primary || secondary)) {
            _marks.insert(path.entityId);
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
         if (entry != _entries.end() && entry->second.AllowsAnything()) {
            return;
         }
         function(id, entry != _entries.end());
      }
   }

   // An ancestor without permissions of its own may inherit, also by another way than this one.
   void FindInheriting(const std::vector<EntityPath>& paths) {
      const bool passesDown = std::any_of(_entries.begin(), _entries.end(), [](const auto& entry) {
         return entry.second.propagated->any();
      });
      if (!passesDown && _unknown.empty()) {
         return;
      }
      EntityIds ids;
      for (const EntityPath& path : paths) {
         for (const auto* way : {&path.primaryPath, &path.secondaryPath}) {
            ForEachOnWay(*way, [&](const std::string& id, bool hasEntry) {
               if (!hasEntry) {
                  ids.insert(id);
               }
            });
         }
      }
      std::vector<EntityPath> asked;
      for (const std::string& id : ids) {
         asked.push_back({id, {}, {}});
      }
      if (!asked.empty()) {
         _model.GetEntityPaths(true, asked);
      }
      for (const EntityPath& path : asked) {
         if (InheritsRights(_entries, path)) {
            _inheriting.insert(path.entityId);
         } else if (HasUnknown(path.primaryPath) || HasUnknown(path.secondaryPath)) {
            _perhapsInheriting.insert(path.entityId);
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
   AppModelProvider& _model;
   EntityIds _inheriting;
   EntityIds _perhapsInheriting;
   EntityIds _marks;
};

}  // namespace

EntityIds MarkAncestorsForView(const UserEntries& entries, const EntityIds& unknown,
                               AppModelProvider& model) {
   return ViewMarks(entries, unknown, model).Find();
}

}  // namespace Tarvex::Authorize
