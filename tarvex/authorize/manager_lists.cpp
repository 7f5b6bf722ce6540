#include <algorithm>
#include <unordered_set>

#include "tarvex/authorize/manager_parts.h"

// Lists of permissions, and the search for those whose principals are gone.
namespace Tarvex::Authorize {

// What a listing wants to know.
struct AuthorizeManager::Collection {
   using Principals = std::set<std::pair<std::string, bool>>;

   void Report(AuthEntity& entity, const ACE& ace) const {
      // A principal has been seen even if its permission is not reported: it hides those above.
      if ((role && ace.role->id != *role) ||
          (seenPrincipals && !seenPrincipals->emplace(ace.principal, ace.IsUser()).second) ||
          (onlyPropagating && !ace.propagate) || (seenIds && !seenIds->insert(ace.id).second)) {
         return;
      }
      result.Add(ace.id, &entity, ace.principal, !ace.IsUser(), ace.role->id, ace.propagate);
   }

   ACEResult& result;
   bool excludeSecondary = false;
   std::optional<int32_t> role{};
   bool onlyPropagating = false;
   Principals* seenPrincipals = nullptr;
   std::unordered_set<int32_t>* seenIds = nullptr;
};

void AuthorizeManager::Collect(const ACL& list, const Collection& collection) const {
   Ref<AuthEntity> entity;
   if (!_model->GetEntity(list.GetEntityId(), entity) || !entity->Exists()) {
      LogTo(_logger.Get(), Logger::kError, "ACEs retrieval error. Unknown entity: %1",
            list.GetEntityId());
      return;
   }
   list.ForEachACE([&](const AccessControlEntry&, const ACE& ace, bool secondary) {
      if (!secondary || !collection.excludeSecondary) {
         collection.Report(*entity, ace);
      }
   });
}

void AuthorizeManager::GetACEs(bool excludeSecondary, ACEResult& result) {
   const ReadHolder lock(this);
   for (const auto& [id, list] : _acls) {
      Collect(*list, {result, excludeSecondary});
   }
}

void AuthorizeManager::GetACEsByRole(int32_t roleId, ACEResult& result) {
   const ReadHolder lock(this);
   FindRoleOrThrow(roleId);
   for (const auto& [id, list] : _acls) {
      Collect(*list, {result, false, roleId});
   }
}

// The nearest permission of a principal counts, on either way up.
void AuthorizeManager::GetACEs(AuthEntity* entity, bool includeInherited, bool excludeSecondary,
                               ACEResult& result) {
   const EntityPath path =
         includeInherited ? GetEntityPath(entity->GetId()) : EntityPath{entity->GetId(), {}, {}};
   const ReadHolder lock(this);
   Collection::Principals seen;
   if (const auto own = _acls.find(path.entityId); own != _acls.end()) {
      Collect(*own->second, {result, excludeSecondary, {}, false, &seen});
   }
   Collection::Principals seenBySecondary = seen;
   std::unordered_set<int32_t> seenIds;
   const auto collectAbove = [&](const std::vector<std::string>& ids,
                                 Collection::Principals& principals) TARVEX_REQUIRES_SHARED(this) {
      for (const std::string& id : ids) {
         if (const auto list = _acls.find(id); list != _acls.end()) {
            Collect(*list->second, {result, false, {}, true, &principals, &seenIds});
         }
      }
   };
   collectAbove(path.primaryPath, seen);
   collectAbove(path.secondaryPath, seenBySecondary);
}

// --- Validation ---

struct AuthorizeManager::Removed {
   Ref<AuthEntity> entity;
   Ref<AccessControlEntry> entry;
};

// No answer when the directory cannot be reached. Each name is asked for once; one that failed
// counts as valid from then on.
std::optional<bool> AuthorizeManager::IsInvalid(const AccessControlEntry& entry,
                                                Verdicts& verdicts) const {
   const std::string& name = entry.GetPrincipal();
   const auto [verdict, isNew] = verdicts.try_emplace({entry.IsUser(), name}, false);
   if (isNew) {
      try {
         _directory->NormalizeUserName(name, !entry.IsUser());
      } catch (const AuthUserNotFoundException&) {
         LogTo(_logger.Get(), Logger::kError, "Principal lookup failed: '%1' not found.", name);
         verdict->second = true;
      } catch (const AuthUserUnresolvedException&) {
         LogTo(_logger.Get(), Logger::kWarning,
               "Principal lookup failed: cannot contact directory. Cancel the current permission "
               "validation procedure.");
         return std::nullopt;
      }
   }
   return verdict->second;
}

// The shorter list stands in place while it is made, so that the search for the last administrator
// sees what is left. The old one comes back if the storage refuses.
void AuthorizeManager::ValidatePrincipals(const Ref<ACL>& list, Verdicts& verdicts,
                                          std::list<Removed>& removed) {
   Ref<AuthEntity> entity;
   if (!_model->GetEntity(list->GetEntityId(), entity)) {
      LogTo(_logger.Get(), Logger::kWarning, "Validating permissions error. Unknown entity: %1",
            list->GetEntityId());
      return;
   }
   const Ref<ACL> changed = list->Copy();
   const std::string& id = list->GetEntityId();
   std::list<Removed> gone;
   _acls[id] = changed;
   try {
      for (const Ref<AccessControlEntry>& entry : ACL::Entries(changed->GetEntries())) {
         if (ValidateInternalUser(entry->GetPrincipal())) {
            continue;
         }
         const std::optional<bool> invalid = IsInvalid(*entry, verdicts);
         if (!invalid) {
            break;
         }
         if (*invalid && !IsLastFullAdmin(entry->GetPrincipal(), !entry->IsUser())) {
            changed->RemoveEntry(entry.Get());
            gone.push_back({entity, entry});
         }
      }
      if (!gone.empty()) {
         StorageTransaction transaction(*_storage);
         for (const Removed& one : gone) {
            if (DeleteEntryFromStorage(*_storage, *one.entry, _logger.Get())) {
               LogTo(_logger.Get(), Logger::kInfo, "[PermissionValidation] Removed ACE for %1: %2",
                     one.entry->IsUser() ? "user" : "group", one.entry->GetPrincipal());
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
   removed.splice(removed.end(), gone);
}

void AuthorizeManager::ValidateACEs(ACEResult& result) {
   const WriteHolder lock(this);
   std::vector<Ref<ACL>> lists;
   for (const auto& [id, list] : _acls) {
      lists.push_back(list);
   }
   Verdicts verdicts;
   std::list<Removed> removed;
   std::exception_ptr failure;
   try {
      for (const Ref<ACL>& list : lists) {
         ValidatePrincipals(list, verdicts, removed);
      }
   } catch (...) {
      failure = std::current_exception();
   }
   // What has been removed until then takes effect and is reported all the same.
   Principals affected;
   for (const Removed& one : removed) {
      affected.Add(*one.entry->GetFirst());
   }
   ++_changes;
   RefreshAffectedUsers(affected, false);
   const Collection all{result};
   for (const Removed& one : removed) {
      for (const bool secondary : {false, true}) {
         if (const ACE* const ace = one.entry->GetACE(secondary)) {
            all.Report(*one.entity, *ace);
         }
      }
   }
   if (failure) {
      std::rethrow_exception(failure);
   }
}

}  // namespace Tarvex::Authorize
