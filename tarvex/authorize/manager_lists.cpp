#include <algorithm>
#include <unordered_set>

#include "tarvex/authorize/manager_parts.h"
#include "tarvex/lib/report/wait_scope.h"

// Lists of permissions, and the search for those whose principals are gone.
namespace Tarvex::Authorize {

// What a listing wants to know, and what it has found. The caller gets that after the lock: it may
// write it to a client.
struct AuthorizeManager::Collection {
   using Principals = std::set<std::pair<std::string, bool>>;

   struct Found {
      Ref<AuthEntity> entity;
      Ref<ACE> ace;
   };

   void Take(const Ref<AuthEntity>& entity, ACE& ace) {
      // A principal has been seen even if its permission is not reported: it hides those above.
      if ((role && ace.role->id != *role) ||
          (seenPrincipals && !seenPrincipals->emplace(ace.principal, ace.IsUser()).second) ||
          (onlyPropagating && !ace.propagate) || (seenIds && !seenIds->insert(ace.id).second)) {
         return;
      }
      found.push_back({entity, Ref<ACE>(&ace)});
   }

   void Report(ACEResult& result) const {
      for (const auto& [entity, ace] : found) {
         result.Add(ace->id, entity.Get(), ace->principal, !ace->IsUser(), ace->role->id,
                    ace->propagate);
      }
   }

   bool excludeSecondary = false;
   std::optional<int32_t> role{};
   bool onlyPropagating = false;
   Principals* seenPrincipals = nullptr;
   std::unordered_set<int32_t>* seenIds = nullptr;
   std::vector<Found> found{};
};

void AuthorizeManager::Collect(const ACL& list, Collection& collection) const {
   Ref<AuthEntity> entity;
   if (!_model->GetEntity(list.GetEntityId(), entity) || !entity->Exists()) {
      LogTo(_logger.Get(), Logger::kError, "ACEs retrieval error. Unknown entity: %1",
            list.GetEntityId());
      return;
   }
   list.ForEachACE([&](const AccessControlEntry&, ACE& ace, bool secondary) {
      if (!secondary || !collection.excludeSecondary) {
         collection.Take(entity, ace);
      }
   });
}

void AuthorizeManager::GetACEs(bool excludeSecondary, ACEResult& result) {
   Collection all{excludeSecondary};
   {
      const ReadHolder lock(this);
      for (const auto& [id, list] : _acls) {
         Collect(*list, all);
      }
   }
   all.Report(result);
}

void AuthorizeManager::GetACEsByRole(int32_t roleId, ACEResult& result) {
   Collection holders{false, roleId};
   {
      const ReadHolder lock(this);
      FindRoleOrThrow(roleId);
      for (const auto& [id, list] : _acls) {
         Collect(*list, holders);
      }
   }
   holders.Report(result);
}

// The nearest permission of a principal counts, on either way up.
void AuthorizeManager::GetACEs(AuthEntity* entity, bool includeInherited, bool excludeSecondary,
                               ACEResult& result) {
   const EntityPath path =
         includeInherited ? GetEntityPath(entity->GetId()) : EntityPath{entity->GetId(), {}, {}};
   Collection::Principals seen;
   std::unordered_set<int32_t> seenIds;
   Collection collection{excludeSecondary, {}, false, &seen};
   {
      const ReadHolder lock(this);
      if (const auto own = _acls.find(path.entityId); own != _acls.end()) {
         Collect(*own->second, collection);
      }
      Collection::Principals seenBySecondary = seen;
      collection.excludeSecondary = false;
      collection.onlyPropagating = true;
      collection.seenIds = &seenIds;
      const auto collectAbove =
            [&](const std::vector<std::string>& ids, Collection::Principals& principals)
                  TARVEX_REQUIRES_SHARED(this) {
                     collection.seenPrincipals = &principals;
                     for (const std::string& id : ids) {
                        if (const auto list = _acls.find(id); list != _acls.end()) {
                           Collect(*list->second, collection);
                        }
                     }
                  };
      collectAbove(path.primaryPath, seen);
      collectAbove(path.secondaryPath, seenBySecondary);
   }
   collection.Report(result);
}

// --- Validation ---

// Each name is asked for once. When the directory cannot be reached, the rest of the list stays,
// and the name counts as valid from then on.
std::unordered_set<const ACE*> AuthorizeManager::FindInvalid(
      const std::vector<Ref<ACL>>& lists) const {
   std::unordered_set<const ACE*> invalid;
   std::map<std::pair<bool, std::string>, bool> verdicts;
   const auto isInvalid = [&](const std::string& name, bool isUser) {
      const auto [verdict, isNew] = verdicts.try_emplace({isUser, name}, false);
      if (isNew) {
         try {
            _directory->NormalizeUserName(name, !isUser);
         } catch (const AuthUserNotFoundException&) {
            LogTo(_logger.Get(), Logger::kError, "Principal lookup failed: '%1' not found.", name);
            verdict->second = true;
         }
      }
      return verdict->second;
   };
   const WaitScope wait;
   for (const Ref<ACL>& list : lists) {
      Ref<AuthEntity> entity;
      if (!_model->GetEntity(list->GetEntityId(), entity)) {
         LogTo(_logger.Get(), Logger::kWarning, "Validating permissions error. Unknown entity: %1",
               list->GetEntityId());
         continue;
      }
      try {
         list->ForEachACE([&](const AccessControlEntry& entry, const ACE& ace, bool) {
            if (!ValidateInternalUser(entry.GetPrincipal()) &&
                isInvalid(entry.GetPrincipal(), entry.IsUser())) {
               invalid.insert(&ace);
            }
         });
      } catch (const AuthUserUnresolvedException&) {
         LogTo(_logger.Get(), Logger::kWarning,
               "Principal lookup failed: cannot contact directory. Cancel the current permission "
               "validation procedure.");
      }
   }
   return invalid;
}

// The shorter list stands in place while it is made, so that the search for the last administrator
// sees what is left. The old one comes back if the storage refuses.
void AuthorizeManager::RemoveInvalid(const Ref<ACL>& list,
                                     const std::unordered_set<const ACE*>& invalid,
                                     Collection& removed, Principals& affected) {
   const std::string& id = list->GetEntityId();
   Ref<AuthEntity> entity;
   if (!_model->GetEntity(id, entity)) {
      return;
   }
   const Ref<ACL> changed = list->Copy();
   std::vector<Ref<AccessControlEntry>> gone;
   ++_changes;
   _acls[id] = changed;
   try {
      for (const Ref<AccessControlEntry>& entry : ACL::Entries(changed->GetEntries())) {
         const auto isValid = [&](const ACE* ace) { return ace && !invalid.contains(ace); };
         if (!isValid(entry->GetACE(false)) && !isValid(entry->GetACE(true)) &&
             !IsLastFullAdmin(entry->GetPrincipal(), !entry->IsUser())) {
            changed->RemoveEntry(entry.Get());
            gone.push_back(entry);
         }
      }
      if (!gone.empty()) {
         StorageTransaction transaction(*_storage);
         for (const Ref<AccessControlEntry>& entry : gone) {
            if (DeleteEntryFromStorage(*_storage, *entry, _logger.Get())) {
               LogTo(_logger.Get(), Logger::kInfo, "[PermissionValidation] Removed ACE for %1: %2",
                     entry->IsUser() ? "user" : "group", entry->GetPrincipal());
            }
         }
         transaction.Commit();
      }
   } catch (...) {
      _acls[id] = list;
      throw;
   }
   if (changed->GetEntries().empty()) {
      _acls.erase(id);
   }
   for (const Ref<AccessControlEntry>& entry : gone) {
      affected.Add(*entry->GetFirst());
      for (const bool secondary : {false, true}) {
         if (ACE* const ace = entry->GetACE(secondary)) {
            removed.Take(entity, *ace);
         }
      }
   }
}

// Only permissions that were there when the directory was asked can go: the others may be of an
// account that has been made anew.
void AuthorizeManager::ValidateACEs(ACEResult& result) {
   std::vector<Ref<ACL>> lists;  // keeps the permissions: another one must not get the address
   {
      const ReadHolder lock(this);
      for (const auto& [id, list] : _acls) {
         lists.push_back(list);
      }
   }
   const std::unordered_set<const ACE*> invalid = FindInvalid(lists);
   if (invalid.empty()) {
      return;
   }
   Collection removed;
   std::exception_ptr failure;
   {
      const Change lock(this, [&](Principals& concerned) {
         for (const ACE* const ace : invalid) {
            concerned.Add(*ace);
         }
      });
      std::vector<Ref<ACL>> changing;
      for (const auto& [id, list] : _acls) {
         bool hasInvalid = false;
         list->ForEachACE([&](const AccessControlEntry&, const ACE& ace, bool) {
            hasInvalid = hasInvalid || invalid.contains(&ace);
         });
         if (hasInvalid) {
            changing.push_back(list);
         }
      }
      Principals affected;
      try {
         for (const Ref<ACL>& list : changing) {
            RemoveInvalid(list, invalid, removed, affected);
         }
      } catch (...) {
         failure = std::current_exception();
      }
      // What has been removed until then takes effect and is reported all the same.
      ++_changes;
      RefreshAffectedUsers(affected, false);
   }
   removed.Report(result);
   if (failure) {
      std::rethrow_exception(failure);
   }
}

}  // namespace Tarvex::Authorize
