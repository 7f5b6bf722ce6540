/*
 * Answers whether a session or a named user holds a privilege, and lists the privileges and roles
 * held on an entity. SessionAccess first tells whether the asker is root and which UserData
 * belongs to it; root and a null session pass the privilege checks without a look at permissions.
 * For the others the cache in UserData is tried, and on a miss the access is computed from the
 * entity's paths. ComputeWithPaths does that for single checks and lists alike, and sees to it
 * that paths and permissions fit together.
 */
#include <algorithm>

#include "tarvex/authorize/entity_cache.h"
#include "tarvex/authorize/manager_parts.h"
#include "tarvex/authorize/session_access.h"

// The questions that hosts ask on every request. No lock is held while the host is asked for paths.
namespace Tarvex::Authorize {

// Callers hold at least the read lock. The result is never null, as an unknown id throws.
Ref<Privilege> AuthorizeManager::FindPrivilegeOrThrow(const std::string& privilegeId) const {
   Ref<Privilege> privilege;
   if (!_roles->FindPrivilege(privilegeId, privilege)) {
      throw AuthPrivilegeNotFoundException(privilegeId);
   }
   return privilege;
}

int32_t AuthorizeManager::PrivIdToIndex(const std::string& privilegeId) {
   const ReadHolder lock(this);
   return FindPrivilegeOrThrow(privilegeId)->index;
}

EntityPath AuthorizeManager::GetEntityPath(const std::string& entityId) const {
   std::vector<EntityPath> paths{{entityId, {}, {}}};
   _model->GetEntityPaths(true, paths);
   return std::move(paths.front());
}

// --- Who is asking ---

bool AuthorizeManager::GetUserData(Session* session, Ref<UserData>& data) const {
   // True means root or the server itself, and then the data may be null. False says nothing about
   // whether data was found, so callers have to look at it.
   if (!session) {
      data.Reset();
      return true;
   }
   const SessionAccess access(session, *_userCache);
   data = access.GetUserData();
   return access.IsRoot();
}

std::string AuthorizeManager::GetUser(Session* session) const {
   return session ? SessionAccess(session, *_userCache).GetUserName() : std::string();
}

// Reads the name from what the session itself carries, without the user cache that GetUser goes
// through. Empty for the server and for a session without such data.
std::string AuthorizeManager::GetCurrentUser() const {
   Ref<SessionAuthData> data;
   if (Session* const session = _model->GetCurrentSession()) {
      session->GetAuthData(data);
   }
   return data ? data->GetUserName() : std::string();
}

bool AuthorizeManager::HasRootAccess(Session* session) const {
   if (!session) {
      return true;
   }
   const SessionAccess access(session, *_userCache);
   if (access.IsRoot()) {
      return true;
   }
   const UserData* const data = access.GetUserData();
   return data && data->HasViewOnRoot();
}

// --- Checks ---

bool AuthorizeManager::HasPrivilege(Session* session, const std::string& privilegeId) {
   // This comes before any lookup of the id, so a null session gets true even for a privilege that
   // does not exist. So does root below; others get an exception for it.
   if (privilegeId == kAnonymousPrivilege || !session) {
      return true;
   }
   const SessionAccess access(session, *_userCache);
   if (access.IsRoot()) {
      return true;
   }
   const UserData* const data = access.GetUserData();
   if (!data) {
      LogTo(_logger.Get(), Logger::kVerbose, "Failed to retrieve user data! User: [%1]",
            access.GetUserName());
      return false;
   }
   const ReadHolder lock(this);
   return data->HasPrivilegeOnAnyEntity(FindPrivilegeOrThrow(privilegeId)->index);
}

bool AuthorizeManager::HasEntityPrivilege(Session* session, AuthEntity* entity,
                                          const std::string& privilegeId, bool skipParentCheck) {
   if (!session) {
      return true;
   }
   const SessionAccess access(session, *_userCache);
   return access.IsRoot() ||
          HasEntityPrivilegeInt(access.GetUserData(), entity, privilegeId, skipParentCheck);
}

bool AuthorizeManager::HasEntityPrivilege(const std::string& userName, AuthEntity* entity,
                                          const std::string& privilegeId) {
   Ref<UserData> data;
   // These names are not looked up, so the data stays null and nothing but the anonymous privilege
   // is granted. There is no shortcut for root when asking by name.
   if (!userName.empty() && userName != "_auth_anon_") {
      _userCache->FindUserData(userName, data);
   }
   return HasEntityPrivilegeInt(data.Get(), entity, privilegeId, false);
}

bool AuthorizeManager::HasEntityPrivilegeList(
      Session* session, const std::vector<std::pair<Ref<AuthEntity>, std::string>>& checks,
      int32_t& passed) {
   if (checks.empty() || !session) {
      return true;
   }
   const SessionAccess access(session, *_userCache);
   if (access.IsRoot()) {
      return true;
   }
   // Written only from here on: after the early returns above it keeps the caller's value. If the
   // second of three checks fails, it is 1, which is also the index of the failed one.
   passed = 0;
   for (const auto& [entity, privilegeId] : checks) {
      if (!HasEntityPrivilegeInt(access.GetUserData(), entity.Get(), privilegeId, false)) {
         return false;
      }
      ++passed;
   }
   return true;
}

bool AuthorizeManager::HasEntityPrivilegeInt(UserData* data, AuthEntity* entity,
                                             const std::string& privilegeId, bool skipParentCheck) {
   if (privilegeId == kAnonymousPrivilege) {
      return true;
   }
   // A caller can still hold the data of a user who is no longer connected; that grants nothing
   // any more.
   if (!data || !data->IsConnectedTo(*_userCache)) {
      return false;
   }
   // Keeps the privilege alive after the lock below is released, since only a plain pointer is
   // used from there on.
   Ref<Privilege> added;
   // Tried without the lock first. A miss is not final: the search is repeated under the lock, and
   // only that one throws.
   const Privilege* privilege = _roles->LookupPrivilege(privilegeId);
   if (!privilege) {
      const ReadHolder lock(this);
      added = FindPrivilegeOrThrow(privilegeId);
      privilege = added.Get();
   }
   const std::string entityId = entity->GetId();
   const bool checkParent = privilege->checkParent && !skipParentCheck && !entity->IsRoot();
   // The cache knows about the entity alone, so it cannot answer when a parent has to grant the
   // privilege as well.
   if (!checkParent) {
      const int8_t cached = data->GetCache().TestCachedPrivilege(entityId, privilege->index);
      // Negative means not known yet, 0 denied and 1 granted. A removed privilege goes on to the
      // computation, which looks up its id again.
      if (cached >= 0 && !privilege->removed) {
         return cached == 1;
      }
   }
   return ComputeEntityPrivilege(*data, entityId, privilegeId, checkParent);
}

// The host may take its time for paths, so it is asked without the lock first. While entities move
// time and again, what it has said is outdated each time.
template <typename AskForPaths, typename Compute>
bool AuthorizeManager::ComputeWithPaths(AskForPaths askForPaths, Compute compute) const {
   // The count of moves is read before the host is asked and compared under the lock. If it was 7
   // and is 8 now, the paths are dropped and asked for again. So askForPaths may run up to four
   // times and must start afresh each time, while compute runs once.
   for (int vainTries = 0; vainTries < 3; ++vainTries) {
      const uint64_t moves = _moves;
      askForPaths();
      const ReadHolder lock(this);
      if (moves == _moves) {
         return compute();
      }
   }
   // The last try asks with the lock held and therefore compares nothing.
   const ReadHolder lock(this);
   askForPaths();
   return compute();
}

bool AuthorizeManager::ComputeEntityPrivilege(const UserData& data, const std::string& entityId,
                                              const std::string& privilegeId, bool checkParent) {
   EntityPath path;
   std::vector<EntityPath> parents;
   const auto askForPaths = [&] {
      path = GetEntityPath(entityId);
      // Parents of an earlier try may be outdated.
      parents.clear();
      if (!checkParent || path.primaryPath.empty()) {
         return;
      }
      parents.push_back({path.primaryPath.front(), {}, {}});
      // A second parent counts only if it differs from the first: the paths {p, root} and {q,
      // root} give p and q, but {p, root} twice gives p once.
      if (!path.secondaryPath.empty() && path.secondaryPath.front() != parents[0].entityId) {
         parents.push_back({path.secondaryPath.front(), {}, {}});
      }
      _model->GetEntityPaths(true, parents);
   };
   return ComputeWithPaths(askForPaths, [&]() TARVEX_REQUIRES_SHARED(this) {
      // Looked up anew, as the privilege may have gone while no lock was held; then this throws.
      const int32_t index = FindPrivilegeOrThrow(privilegeId)->index;
      const auto holdsOn = [&](const EntityPath& place) {
         Ref<EntityAccess> access;
         return data.ComputeEntityAccess(place, *_roles, access) && access->test(index);
      };
      // One parent that grants it is enough, but the entity must grant it too. If a parent is
      // required and none was found, the answer is no.
      return (!checkParent || std::any_of(parents.begin(), parents.end(), holdsOn)) &&
             holdsOn(path);
   });
}

bool AuthorizeManager::EvaluateEntityAccess(const UserData& data, const std::string& entityId,
                                            Ref<EntityAccess>& access) {
   // False from this method means that no access could be determined, and callers then leave it
   // unread.
   if (data.GetCache().GetCachedAccess(entityId, access)) {
      return true;
   }
   EntityPath path;
   return ComputeWithPaths([&] { path = GetEntityPath(entityId); },
                           [&] { return data.ComputeEntityAccess(path, *_roles, access); });
}

// --- Lists ---

void AuthorizeManager::GetEntityPrivileges(Session* session, AuthEntity* entity,
                                           std::list<std::string>& privilegeIds) {
   // Stays null for root and the server, and the loop at the end takes that as holding every
   // privilege.
   Ref<EntityAccess> access;
   if (session) {
      const SessionAccess held(session, *_userCache);
      if (!held.IsRoot()) {
         const UserData* const data = held.GetUserData();
         if (!data) {
            privilegeIds.emplace_back(kAnonymousPrivilege);
            return;
         }
         if (!EvaluateEntityAccess(*data, entity->GetId(), access)) {
            return;
         }
      }
   }
   // Taken only now, because EvaluateEntityAccess takes the lock itself and asks the host before
   // that.
   const ReadHolder lock(this);
   for (const Ref<Privilege>& privilege : _roles->GetPrivilegeList()) {
      if (!access || access->test(privilege->index)) {
         privilegeIds.push_back(privilege->id);
      }
   }
}

void AuthorizeManager::GetEntityRoles(Session* session, AuthEntity* entity,
                                      std::list<int32_t>& roleIds) {
   // Cleared first, so a null session, or an access that cannot be determined, leaves an empty
   // list.
   roleIds.clear();
   if (!session) {
      return;
   }
   const SessionAccess held(session, *_userCache);
   const UserData* const data = held.GetUserData();
   Ref<EntityAccess> access;
   if (held.IsRoot()) {
      roleIds.push_back(kAdminRole);
   } else if (!data) {
      roleIds.push_back(kAnonymousRole);
   } else if (EvaluateEntityAccess(*data, entity->GetId(), access)) {
      roleIds.assign(access->roleIds.begin(), access->roleIds.end());
   }
}

}  // namespace Tarvex::Authorize
