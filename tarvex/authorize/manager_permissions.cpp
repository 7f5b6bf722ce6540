/*
 * Creates, changes, reads and removes permissions in an entity's list, and drops the list when the
 * entity goes. A change of one permission settles the name before the lock, then takes a Change,
 * whose function checks the rules and says whom it concerns. It opens a StorageTransaction, alters
 * a copy of the list, tells the storage, and lets FinishChange commit and put the copy in place.
 * An exception before the commit therefore leaves _acls as it was. RemoveAssociatedACL erases the
 * list itself instead.
 */
#include <algorithm>

#include "tarvex/authorize/manager_parts.h"

// The administration of single permissions. The directory may be slow, so names are looked up
// before the lock is taken.
namespace Tarvex::Authorize {

// The name as it is when the directory cannot help.
std::string AuthorizeManager::NormalizeUserName(const std::string& name, bool isGroup) const {
   try {
      return _directory->NormalizeUserName(name, isGroup);
   } catch (const AuthUserUnresolvedException&) {
      return name;
   } catch (const AuthUserNotFoundException&) {
      return name;
   }
}

Ref<UserValidationResult> AuthorizeManager::ValidatePrincipal(const std::string& principal,
                                                              bool isGroup) const {
   // An unresolved user becomes a result with a null info, and CreateACE decides about it later.
   // AuthUserNotFoundException, which NormalizeUserName swallows, has no handler here and ends the
   // creation.
   try {
      Ref<UserInfo> info;
      _directory->GetUserInfo(principal, isGroup, info);
      return MakeRef<UserValidationResult>(UserValidationResult::kResolved, info);
   } catch (const AuthUserUnresolvedException&) {
      return MakeRef<UserValidationResult>(UserValidationResult::kUnresolved, nullptr);
   }
}

// --- What every change has to respect ---

AccessControlEntry* AuthorizeManager::FindACEEntry(const std::string& entityId,
                                                   const std::string& principal, bool isGroup,
                                                   bool secondary) const {
   // Null stands for both an entity without a list and a list without a match at this place. The
   // pointer leads into the list, so it is good only under the lock.
   const auto list = _acls.find(entityId);
   const EntryFilter filter{&principal, isGroup, secondary ? kSecondaryPlace : kPrimaryPlace};
   return list == _acls.end() ? nullptr : list->second->FindEntry(filter, *_directory);
}

AccessControlEntry* AuthorizeManager::FindACEEntryOrThrow(const std::string& entityId,
                                                          const std::string& principal,
                                                          bool isGroup, bool secondary) const {
   AccessControlEntry* const entry = FindACEEntry(entityId, principal, isGroup, secondary);
   if (!entry) {
      throw AuthPermissionNotFoundException(entityId, principal, isGroup);
   }
   return entry;
}

Ref<Role> AuthorizeManager::FindGrantableRole(int32_t roleId) const {
   Ref<Role> role = FindRoleOrThrow(roleId);
   // A role that exists can still be refused: these two may be neither given by a new permission
   // nor put into an existing one.
   if (roleId == kViewRole || roleId == kAnonymousRole) {
      throw AuthSystemRoleException();
   }
   return role;
}

bool AuthorizeManager::HasFullAdministrator(const std::string* principal, bool isGroup) const {
   const std::string rootId = GetRootId();
   const auto root = _acls.find(rootId);
   if (root == _acls.end()) {
      return false;
   }
   ACL::Entries others;
   root->second->FindEntries({principal, isGroup, kAnyPlace, true}, *_directory, others);
   return std::any_of(
         others.begin(), others.end(), [&](const auto& entry) TARVEX_REQUIRES_SHARED(this) {
            // Full means Admin on the root, propagated, and no entry in the list of another
            // entity, whatever role that gives. Someone with Admin on the root and one further
            // entry on a single other entity does not count, as the role there can be a different
            // one.
            const ACE& ace = *entry->GetFirst();
            const EntryFilter same{&ace.principal, !ace.IsUser()};
            return ace.role->id == kAdminRole && ace.propagate &&
                   std::none_of(_acls.begin(), _acls.end(), [&](const auto& list) {
                      return list.first != rootId && list.second->FindEntry(same, *_directory);
                   });
         });
}

bool AuthorizeManager::IsLastFullAdmin(const std::string& principal, bool isGroup) const {
   // Without a list for the root there is no administrator to protect, so the first permissions
   // can be created. Otherwise, if A is the one full administrator, the answer is true for A and
   // false for B, because the search for B still finds A.
   return _acls.contains(GetRootId()) && !HasFullAdministrator(&principal, isGroup);
}

Ref<Role> AuthorizeManager::ValidateNewACE(AuthEntity& entity, int32_t roleId,
                                           const std::string& principal, bool isGroup,
                                           bool secondary, bool checkMinimumAdmin) {
   const std::string entityId = entity.GetId();
   if (!entity.Exists()) {
      throw AuthEntityNotFoundException(entityId);
   }
   Ref<Role> role = FindGrantableRole(roleId);
   if (FindACEEntry(entityId, principal, isGroup, secondary)) {
      throw AuthAlreadyExistsException(ASPrint("ACE already exists for user '%1'", principal));
   }
   if (checkMinimumAdmin && IsLastFullAdmin(principal, isGroup)) {
      throw AuthMinimumAdminPermissionException();
   }
   return role;
}

// --- Changes ---

void AuthorizeManager::CreateACE(AuthEntity* entity, const std::string& principal, bool isGroup,
                                 int32_t roleId, bool propagate, bool validate, bool secondary) {
   const std::string entityId = entity->GetId();
   // Saves asking the directory about an entity that is gone. ValidateNewACE looks again under the
   // lock, since the entity can go while the directory answers.
   if (!entity->Exists()) {
      throw AuthEntityNotFoundException(entityId);
   }
   const Ref<UserValidationResult> validation =
         validate ? ValidatePrincipal(principal, isGroup)
                  : MakeRef<UserValidationResult>(UserValidationResult::kUnresolved, nullptr);
   const std::string name = validation->info ? validation->info->GetName() : principal;

   Ref<Role> role;
   const Change lock(this, [&](Principals& concerned) TARVEX_REQUIRES(this) {
      role = ValidateNewACE(*entity, roleId, name, isGroup, secondary, !secondary);
      // A principal without info must be an internal user, with one exception: a secondary
      // permission that was not to be validated. So for an unknown name validate=false,
      // secondary=false throws, while validate=false, secondary=true goes on.
      if (!validation->info && (validate || !secondary) && !ValidateInternalUser(principal)) {
         throw AuthUserUnresolvedException(principal, isGroup);
      }
      if (validate) {
         CheckCallerHoldsRole(entityId, *role, propagate);
      }
      concerned.Add(name, isGroup);
   });
   StorageTransaction transaction(*_storage);
   int32_t id = 0;
   ThrowUnlessStored(_storage->BookACEId(id));
   const Ref<ACE> ace = MakeACE(id, name, isGroup, role, propagate, *validation, _logger.Get());
   const auto known = _acls.find(entityId);
   // An entity without permissions has no list yet, so a new one is made. A known list is copied,
   // because a refusal by the storage must leave the present one without the new permission.
   const Ref<ACL> list =
         known == _acls.end() ? MakeRef<ACL>(entityId, entity->IsRoot()) : known->second->Copy();
   list->AddACE(ace, secondary, *_directory);
   ThrowUnlessStored(_storage->StoreACE(MakeACEData(*list, *ace, secondary).Get()));
   FinishChange(transaction, list, *ace);
}

void AuthorizeManager::FinishChange(StorageTransaction& transaction, const Ref<ACL>& changed,
                                    const ACE& ace) {
   // What may still fail, such as getting memory for these two, comes before the commit. After it
   // the lists must follow, or the manager would answer otherwise than the storage says.
   ACLChanges changes;
   changes.Add(changed);
   Principals affected;
   affected.Add(ace);
   transaction.Commit();
   Apply(changes);
   RefreshAffectedUsers(affected, false);
}

// Whoever takes a role away must hold what it gives now. Privileges that nobody knows any more, as
// after an upgrade, nobody can hold.
void AuthorizeManager::ModifyACE(AuthEntity* entity, const std::string& principal, bool isGroup,
                                 int32_t roleId, bool propagate, bool secondary) {
   const std::string entityId = entity->GetId();
   const std::string name = NormalizeUserName(principal, isGroup);

   Ref<ACE> old;
   Ref<Role> role;
   const Change lock(this, [&](Principals& concerned) TARVEX_REQUIRES(this) {
      old = FindACEEntryOrThrow(entityId, name, isGroup, secondary)->GetACE(secondary);
      role = FindGrantableRole(roleId);
      if (IsLastFullAdmin(old->principal, isGroup)) {
         throw AuthMinimumAdminPermissionException();
      }
      CheckCallerHoldsRole(entityId, *role, propagate);
      // With an old role of privileges {1, 2} and a new one of {2, 3}, the caller needs 1, 2 and 3
      // on the entity, and 2 and 3 below it if the new permission propagates.
      CheckCallerHolds(entityId, old->role->privileges, {}, {});
      concerned.Add(*old);
   });
   StorageTransaction transaction(*_storage);
   const Ref<ACE> ace = old->With(role, propagate);
   const Ref<ACL> list = _acls.at(entityId)->Copy();
   list->ReplaceACE(*old, ace);
   ThrowUnlessStored(_storage->ModifyACE(MakeACEData(*list, *ace, secondary).Get()));
   FinishChange(transaction, list, *ace);
}

void AuthorizeManager::RemoveACE(AuthEntity* entity, const std::string& principal, bool isGroup,
                                 bool secondary) {
   const std::string entityId = entity->GetId();
   const std::string name = NormalizeUserName(principal, isGroup);

   Ref<ACE> ace;
   const Change lock(this, [&](Principals& concerned) TARVEX_REQUIRES(this) {
      ace = FindACEEntryOrThrow(entityId, name, isGroup, secondary)->GetACE(secondary);
      if (IsLastFullAdmin(ace->principal, isGroup)) {
         throw AuthMinimumAdminPermissionException();
      }
      CheckCallerHolds(entityId, ace->role->privileges, {}, {});
      concerned.Add(*ace);
   });
   StorageTransaction transaction(*_storage);
   const Ref<ACL> list = _acls.at(entityId)->Copy();
   // A null replacement takes the permission out. If the list has no entries after that,
   // ACLChanges::Apply drops the entity from the map instead of keeping an empty list.
   list->ReplaceACE(*ace, nullptr);
   ThrowUnlessStored(_storage->DeleteACE(ace->id));
   FinishChange(transaction, list, *ace);
}

void AuthorizeManager::GetACE(AuthEntity* entity, const std::string& principal, bool isGroup,
                              UserValidationResult::Result resolved, int32_t& roleId,
                              bool& propagate, std::string& roleName, bool& secondary) {
   const std::string name = resolved == UserValidationResult::kNotValidated
                                  ? NormalizeUserName(principal, isGroup)
                                  : principal;
   const ReadHolder lock(this);
   // Just the primary place is looked at, which is why `secondary` comes back false. The reference
   // is good while the lock is held, so the values are copied out.
   const ACE& ace = *FindACEEntryOrThrow(entity->GetId(), name, isGroup, false)->GetACE(false);
   roleId = ace.role->id;
   propagate = ace.propagate;
   roleName = ace.role->name;
   secondary = false;
}

// The list goes whatever the storage says of single permissions; what it keeps is met again at the
// next start. Another entity may get the id, so the answers that users have had go, too.
void AuthorizeManager::RemoveAssociatedACL(const std::string& entityId) {
   Principals affected;
   const Change lock(this, [&](Principals& concerned) TARVEX_REQUIRES(this) {
      if (const auto list = _acls.find(entityId); list != _acls.end()) {
         for (const Ref<AccessControlEntry>& entry : list->second->GetEntries()) {
            concerned.Add(*entry->GetFirst());
         }
      }
      affected = concerned;
   });
   // Comes before the test for a list: an entity without permissions of its own can have inherited
   // some, and the answers about it must go as well.
   ForgetAnswers({entityId});
   const auto list = _acls.find(entityId);
   if (list == _acls.end()) {
      return;
   }
   StorageTransaction transaction(*_storage);
   for (const Ref<AccessControlEntry>& entry : list->second->GetEntries()) {
      DeleteEntryFromStorage(*_storage, *entry, _logger.Get());
   }
   transaction.Commit();
   // The list does not go through Apply, so the change is counted here. The users in `affected`
   // were noted beforehand, as the entries are gone by the time of the refresh.
   ++_changes;
   _acls.erase(entityId);
   RefreshAffectedUsers(affected, false);
}

}  // namespace Tarvex::Authorize
