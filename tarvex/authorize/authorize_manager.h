#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "tarvex/authorize/host_interfaces.h"
#include "tarvex/authorize/role.h"
#include "tarvex/authorize/user_directory.h"
#include "tarvex/core/lockable_impl.h"
#include "tarvex/core/logger.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/session/session.h"

namespace Tarvex::Authorize {

class ACE;
class ACL;
class AccessControlEntry;
class EntityPaths;
class GroupAnswers;
class GroupLookups;
class Roles;
class StorageTransaction;
class UserCache;
class UserData;
struct Concerned;
struct UserRights;
struct Principals;

// Take what the manager lists, one call for each item. They may wait, and call the manager: it
// holds no lock then, so what is listed may have changed already.
class TARVEX_API PrivilegeResult {
public:
   virtual void AddPrivilege(const std::string& id, bool checkParent, const std::string& group,
                             const std::string& name) = 0;

protected:
   ~PrivilegeResult() = default;
};

class TARVEX_API RoleResult {
public:
   virtual void AddRole(int32_t id, const std::string& name, bool system,
                        const std::list<std::string>& privilegeIds) = 0;

protected:
   ~RoleResult() = default;
};

class TARVEX_API ACEResult {
public:
   // The entity is valid during the call. The role may be gone.
   virtual void Add(int32_t aceId, AuthEntity* entity, const std::string& principal, bool isGroup,
                    int32_t roleId, bool propagate) = 0;

protected:
   ~ACEResult() = default;
};

// Says who may do what, and where: a session has the privileges that the roles of its user and the
// user's groups hold on an entity.
//
// A user's own permission on an entity hides those of groups there. Permissions on an entity hide
// those above it; where there are none, the nearest that propagate decide, on both ways of an
// entity that hangs in two places. On the way to entities where it has rights, a user can view.
//
// Any thread may call the manager. Changes are in the storage when they return, and every later
// answer knows them. A change that fails has changed nothing, except that an exception of the
// host's own notifications comes after it. Failures are exceptions of the family in
// auth_exception.h.
class TARVEX_API AuthorizeManager : public System::RWLockableObjectImpl {
public:
   // --- Start and end: manager_start.cpp ---

   // Loads what is stored, deletes permissions that no longer fit, and lets the administrator do
   // everything if nobody may. When only the storage refuses that permission, it is logged, and
   // root sessions alone can do everything. Takes references on all but the helper. Sessions that
   // were connected before have no rights until AddConnection gives them new ones.
   //
   // False when that failed: the reason is logged, and the storage is as it was. A manager that has
   // started before is in place again, with all that belongs to it; without one the host should not
   // go on.
   [[nodiscard]] static bool Init(UserDirectory* directory, StorageProvider* storage,
                                  AppModelProvider* model, Service::Logger* logger,
                                  StartupHelper& helper);
   // Null before Init and after Shutdown.
   static void GetInstance(Ref<AuthorizeManager>& instance);
   static void GetUserDirectory(Ref<UserDirectory>& directory);
   static void GetStorageProvider(Ref<StorageProvider>& storage);
   static void GetAppModelProvider(Ref<AppModelProvider>& model);
   // Releases all of them when the storage has finished.
   static void Shutdown();

   // --- Questions: manager_checks.cpp ---
   // A null session is the server itself and may do everything: whoever looks a client's session up
   // has to see that it was found. Everybody has "System.Anonymous". An unknown privilege is an
   // AuthPrivilegeNotFoundException.

   // Whether the session has the privilege anywhere.
   bool HasPrivilege(Session* session, const std::string& privilegeId);
   bool HasEntityPrivilege(Session* session, AuthEntity* entity, const std::string& privilegeId) {
      return HasEntityPrivilege(session, entity, privilegeId, false);
   }
   // `skipParentCheck`: the privilege need not be held on the parent, even if it asks for that.
   bool HasEntityPrivilege(Session* session, AuthEntity* entity, const std::string& privilegeId,
                           bool skipParentCheck);
   bool HasEntityPrivilege(std::nullptr_t, AuthEntity* entity, const std::string& privilegeId) {
      return HasEntityPrivilege(static_cast<Session*>(nullptr), entity, privilegeId);
   }
   // For a user who is connected; false for others.
   bool HasEntityPrivilege(const std::string& userName, AuthEntity* entity,
                           const std::string& privilegeId);
   bool HasEntityPrivilege(UserData* data, AuthEntity* entity, const std::string& privilegeId) {
      return HasEntityPrivilegeInt(data, entity, privilegeId, false);
   }
   // Stops at the first that fails; `passed` is how many came before it. Where nothing needs to be
   // checked it stays as it is.
   bool HasEntityPrivilegeList(Session* session,
                               const std::vector<std::pair<Ref<AuthEntity>, std::string>>& checks,
                               int32_t& passed);
   // Whether the session sees the root entity.
   bool HasRootAccess(Session* session) const;
   // Appends.
   void GetEntityPrivileges(Session* session, AuthEntity* entity,
                            std::list<std::string>& privilegeIds);
   void GetEntityRoles(Session* session, AuthEntity* entity, std::list<int32_t>& roleIds);
   // The index in a PrivSet.
   int32_t PrivIdToIndex(const std::string& privilegeId);
   // Empty for a session that has no user or is closed, and for none.
   std::string GetUser(Session* session) const;
   // Returns whether the session may do everything; then it has no data.
   bool GetUserData(Session* session, Ref<UserData>& data) const;
   std::string GetCurrentUser() const;

   // --- Privileges and roles: manager_roles.cpp ---
   // A session can give and take only what it holds itself on the root.
   //
   // Roles keep privileges that nobody knows any more, since a plugin may bring them back. To be
   // rid of such a name, an administrator makes a new role and calls MoveRolePermissions.
   //
   // Roles that are not stored, system and ephemeral ones, end with the process. Init deletes the
   // permissions that grant them, unless the host has made them again by then: at the latest in
   // StorageProvider::LoadACEs, with CreateRoleWithId.

   void AddPrivileges(const std::list<PrivilegeDef>& privileges, bool ignoreExisting);
   // Returns whether any was new.
   bool AddPrivilegesToStorage(const std::list<PrivilegeDef>& privileges);
   void RemovePrivileges(const std::list<PrivilegeDef>& privileges);
   void GetPrivilege(const std::string& id, std::string& group, std::string& name);
   void GetPrivileges(PrivilegeResult& result);
   void CreateRole(const std::string& name, const PrivSet& privileges, int32_t& roleId);
   // A system role is not stored, and only calls with `system` change it.
   void CreateRoleWithId(const std::string& name, const PrivSet& privileges, int32_t roleId,
                         bool system);
   // Adds to the set what every role has.
   void ModifyRole(int32_t roleId, const std::string& name, PrivSet& privileges, bool system,
                   bool failOnDuplicateName);
   // With the permissions that grant it. Those of a system role stay.
   void RemoveRole(int32_t roleId, bool failIfUsed, bool system);
   void MoveRolePermissions(int32_t fromId, int32_t toId);
   // A role with exactly these privileges, which is not stored if it is new. Returns whether it is.
   bool FindOrCreateEphemeralRole(const std::string& prefix, const PrivSet& privileges,
                                  int32_t& roleId);
   void GetRole(int32_t roleId, std::string& name, bool& system,
                std::list<std::string>& privilegeIds);
   void GetRoles(RoleResult& result);
   static bool IsPrivilegeAllowedForNoCryptoAdminRole(const std::string& group,
                                                      const std::string& id);

   // --- Connections: manager_users.cpp ---

   // Gives the session to a user who has logged on, and so logs the session in; a `root` session
   // may do everything. Returns whether it sees the root entity, which a closed one never does.
   bool AddConnection(Session* session, const std::string& userName,
                      Ref<System::AuthTokenHelper> token, bool root);
   void RemoveConnection(Session* session) const;
   // Null for a user who is not connected.
   void GetAuthToken(const std::string& userName, Ref<System::AuthTokenHelper>& token);
   // A random name for a user whom only this process knows. False when it could not be made; the
   // caller may try again.
   bool CreateInternalUser(const std::string& prefix, std::string& name);
   static bool ValidateInternalUser(const std::string& name);
   void InvalidateInternalUser(const std::string& name);
   void ClearUserCaches();
   void TrimUserCaches(const std::vector<std::string>& entityIds);
   // 0 is no bound.
   void UpdateMaxUserCacheEntries(uint64_t maxEntries);
   // To be called after entities have moved in the host's tree, with whatever moved.
   void NotifyEntityMove(const std::vector<std::string>& entityIds);

   // --- Permissions: manager_permissions.cpp ---
   // The root has room for two permissions of one principal, a primary and a secondary one. No
   // change may leave the system without a full administrator: a principal with a propagating Admin
   // on the root and no other permission.
   //
   // A permission also hides what its principal has from above. Whoever may change it can lift
   // that, for themselves as well: have a privilege of the host's guard these calls.

   // The built-in roles have names in role.h.
   //
   // `validate`: the directory must know the principal, and the current session must hold what it
   // grants, below the entity as well if the permission propagates. Without it only an internal
   // user, or anybody's secondary permission, is accepted.
   void CreateACE(AuthEntity* entity, const std::string& principal, bool isGroup, int32_t roleId,
                  bool propagate, bool validate, bool secondary);
   void CreateACE(AuthEntity* entity, const std::string& principal, bool isGroup, int32_t roleId,
                  bool propagate, bool validate) {
      CreateACE(entity, principal, isGroup, roleId, propagate, validate, false);
   }
   void CreateACE(AuthEntity* entity, const std::string& principal, bool isGroup, int32_t roleId,
                  bool propagate) {
      CreateACE(entity, principal, isGroup, roleId, propagate, true, false);
   }
   void ModifyACE(AuthEntity* entity, const std::string& principal, bool isGroup, int32_t roleId,
                  bool propagate, bool secondary);
   void ModifyACE(AuthEntity* entity, const std::string& principal, bool isGroup, int32_t roleId,
                  bool propagate) {
      ModifyACE(entity, principal, isGroup, roleId, propagate, false);
   }
   void RemoveACE(AuthEntity* entity, const std::string& principal, bool isGroup, bool secondary);
   void RemoveACE(AuthEntity* entity, const std::string& principal, bool isGroup) {
      RemoveACE(entity, principal, isGroup, false);
   }
   // The primary permission. `resolved`: anything but kNotValidated says that the name is the
   // directory's own.
   void GetACE(AuthEntity* entity, const std::string& principal, bool isGroup,
               UserValidationResult::Result resolved, int32_t& roleId, bool& propagate,
               std::string& roleName, bool& secondary);
   void GetACE(AuthEntity* entity, const std::string& principal, bool isGroup, int32_t& roleId,
               bool& propagate, std::string& roleName, bool& secondary) {
      GetACE(entity, principal, isGroup, UserValidationResult::kNotValidated, roleId, propagate,
             roleName, secondary);
   }
   // For an entity that is gone. Asks nobody's leave.
   void RemoveAssociatedACL(const std::string& entityId);

   // --- Lists of permissions: manager_lists.cpp ---

   void GetACEs(ACEResult& result) { GetACEs(false, result); }
   void GetACEs(bool excludeSecondary, ACEResult& result);
   // With `includeInherited`, also those above that reach the entity. `excludeSecondary` means the
   // entity's own.
   void GetACEs(AuthEntity* entity, bool includeInherited, bool excludeSecondary,
                ACEResult& result);
   void GetACEs(AuthEntity* entity, bool includeInherited, ACEResult& result) {
      GetACEs(entity, includeInherited, false, result);
   }
   void GetACEsByRole(int32_t roleId, ACEResult& result);
   // Removes the permissions of principals that the directory no longer has, and reports them. What
   // it cannot ask about stays.
   void ValidateACEs(ACEResult& result);

   // Who waits for the lock lets others work: it may be held while the host is asked.
   void ReadLock() override TARVEX_ACQUIRE_SHARED() TARVEX_UNCHECKED_LOCKS;
   void WriteLock() override TARVEX_ACQUIRE() TARVEX_UNCHECKED_LOCKS;

protected:
   ~AuthorizeManager() override;

private:
   using ACLMap = std::map<std::string, Ref<ACL>>;
   using GroupStamps = std::unordered_map<std::string, uint64_t>;
   class ACLChanges;
   class Change;
   struct Logon;
   struct Unfit;
   struct Collection;

   AuthorizeManager(Ref<UserDirectory> directory, Ref<StorageProvider> storage,
                    Ref<AppModelProvider> model, Ref<Service::Logger> logger,
                    uint64_t maxEntityCache);

   // Start-up.
   void LoadRoles();
   void LoadAndValidatePermissions(StartupHelper& helper) TARVEX_REQUIRES(this);
   void LoadACE(const Ref<ACEData>& record, std::vector<Unfit>& unfit) TARVEX_REQUIRES(this);
   std::set<int32_t> FindSharedNumbers(const std::list<Ref<ACEData>>& records) const;
   static void TellOfRemoved(const ACEData& record, StartupHelper::Reason reason,
                             StartupHelper& helper);
   void DeleteUnfit(const std::vector<Unfit>& unfit);
   void CreateDefaultACE(const std::vector<Unfit>& unfit) TARVEX_REQUIRES(this);
   // False when the storage refuses it.
   bool StoreDefaultACE(const std::string& principal, bool isGroup, const std::vector<Unfit>& unfit)
         TARVEX_REQUIRES(this);

   // Questions.
   bool HasEntityPrivilegeInt(UserData* data, AuthEntity* entity, const std::string& privilegeId,
                              bool skipParentCheck);
   template <typename AskForPaths, typename Compute>
   bool ComputeWithPaths(AskForPaths askForPaths, Compute compute) const;
   bool ComputeEntityPrivilege(const UserData& data, const std::string& entityId,
                               const std::string& privilegeId, bool checkParent);
   bool EvaluateEntityAccess(const UserData& data, const std::string& entityId,
                             Ref<EntityAccess>& access);
   EntityPath GetEntityPath(const std::string& entityId) const;
   Ref<Privilege> FindPrivilegeOrThrow(const std::string& privilegeId) const
         TARVEX_REQUIRES_SHARED(this);

   // Roles.
   void CheckRemovable(const PrivilegeDef& privilege) const TARVEX_REQUIRES_SHARED(this);
   // By another role than its own.
   bool IsNameTaken(const std::string& name, std::optional<int32_t> ownId) const
         TARVEX_REQUIRES_SHARED(this);
   Ref<Role> FindRoleOrThrow(int32_t roleId) const TARVEX_REQUIRES_SHARED(this);
   Ref<Role> FindChangeableRole(int32_t roleId, bool system) const TARVEX_REQUIRES_SHARED(this);
   // The role that permissions name by this id, also after it was removed: a system role can go,
   // and come back. Null when none does.
   Ref<Role> FindGrantedRole(int32_t roleId) const TARVEX_REQUIRES_SHARED(this);
   void AddRoleInt(StorageTransaction& transaction, const std::string& name,
                   const PrivSet& privileges, int32_t& roleId, bool system) TARVEX_REQUIRES(this);
   // Those who have the role by a permission.
   void AddHolders(int32_t roleId, Principals& holders) const TARVEX_REQUIRES_SHARED(this);
   // Gives all permissions of one role another, in the storage as well if there is one.
   void ReassignRole(int32_t fromId, const Ref<Role>& to, StorageProvider* storage,
                     ACLChanges& changes, Principals& affected) TARVEX_REQUIRES_SHARED(this);
   // NoPermissionException unless the current session holds some privileges on the entity, and some
   // on all that lies below it.
   void CheckCallerHolds(const std::string& entityId, const PrivSet& here, const PrivSet& below,
                         const std::set<std::string>& unknown) TARVEX_REQUIRES(this);
   std::list<std::string> FindMissing(const std::set<std::string>& unknown,
                                      const EntityAccess& held) const TARVEX_REQUIRES_SHARED(this);
   void CheckCallerHoldsRole(const std::string& entityId, const Role& role, bool propagate)
         TARVEX_REQUIRES(this);
   // The same for the change of a role that others may have.
   void CheckCallerHoldsChange(const PrivSet& before, const PrivSet& after) TARVEX_REQUIRES(this);
   void LogMissingPrivileges(const std::string& entityId, const std::list<std::string>& ids) const;
   std::string GetRootId() const;

   // Users. Refreshing them is the last step of a change, and does not fail: a user whose rights
   // cannot be found out has none.
   void Apply(ACLChanges& changes) TARVEX_REQUIRES(this);
   // The connected users whom a change of these principals' permissions concerns, or may concern.
   Concerned FindConcerned(const Principals& principals) TARVEX_REQUIRES(this);
   const std::shared_ptr<const GroupStamps>& GetGroups() TARVEX_REQUIRES(this);
   uint64_t GetLastChange(const std::string& group) const TARVEX_REQUIRES(this);
   void RefreshAffectedUsers(const Principals& principals, bool privilegesChanged)
         TARVEX_REQUIRES(this);
   void RefreshEverybody() TARVEX_REQUIRES(this);
   void Refresh(UserData& data, EntityPaths& paths) TARVEX_REQUIRES(this);
   void ForgetAnswers(const std::vector<std::string>& entityIds) TARVEX_REQUIRES(this);
   std::shared_ptr<const UserRights> BuildUserEntries(UserData& data) TARVEX_REQUIRES(this);
   void RebuildViewMarks(UserData& data, EntityPaths& paths) TARVEX_REQUIRES(this);
   Logon CompareLogon(const std::string& userName, const Ref<System::AuthTokenHelper>& token,
                      uint64_t began) const;
   Ref<UserData> ConnectUser(const std::string& userName, const Ref<System::AuthTokenHelper>& token,
                             const Logon& logon) TARVEX_REQUIRES(this);
   bool IsKnownDirectoryUser(const std::string& name) const;

   // Permissions.
   std::string NormalizeUserName(const std::string& name, bool isGroup) const;
   Ref<UserValidationResult> ValidatePrincipal(const std::string& principal, bool isGroup) const;
   // What is checked before a permission is made; returns its role.
   Ref<Role> ValidateNewACE(AuthEntity& entity, int32_t roleId, const std::string& principal,
                            bool isGroup, bool secondary, bool checkMinimumAdmin)
         TARVEX_REQUIRES(this);
   Ref<Role> FindGrantableRole(int32_t roleId) const TARVEX_REQUIRES_SHARED(this);
   // Whether there is a full administrator other than the principal, which may be null.
   bool HasFullAdministrator(const std::string* principal, bool isGroup) const
         TARVEX_REQUIRES_SHARED(this);
   bool IsLastFullAdmin(const std::string& principal, bool isGroup) const
         TARVEX_REQUIRES_SHARED(this);
   AccessControlEntry* FindACEEntry(const std::string& entityId, const std::string& principal,
                                    bool isGroup, bool secondary) const
         TARVEX_REQUIRES_SHARED(this);
   AccessControlEntry* FindACEEntryOrThrow(const std::string& entityId,
                                           const std::string& principal, bool isGroup,
                                           bool secondary) const TARVEX_REQUIRES_SHARED(this);
   // Commits, puts the changed list in place and refreshes those whom the permission concerns.
   void FinishChange(StorageTransaction& transaction, const Ref<ACL>& changed, const ACE& ace)
         TARVEX_REQUIRES(this);
   // The permissions whose principals are gone. Asks the directory.
   std::unordered_set<const ACE*> FindInvalid(const std::vector<Ref<ACL>>& lists) const;
   void RemoveInvalid(const Ref<ACL>& list, const std::unordered_set<const ACE*>& invalid,
                      Collection& removed, Principals& affected) TARVEX_REQUIRES(this);
   void Collect(const ACL& list, Collection& collection) const;

   const Ref<UserDirectory> _directory;
   const Ref<StorageProvider> _storage;
   const Ref<AppModelProvider> _model;
   const Ref<Service::Logger> _logger;
   const Ref<Roles> _roles;
   const Ref<UserCache> _userCache;
   // manager_parts.h tells the order of the locks and what each guards.
   Platform::Mutex _storageMutex;
   ACLMap _acls TARVEX_GUARDED_BY(this);
   // Counts changes of what rights follow from. A host that is asked for paths may make one.
   uint64_t _changes TARVEX_GUARDED_BY(this) = 0;
   // When the permissions of a group have changed.
   GroupStamps _changedGroups TARVEX_GUARDED_BY(this);
   // The groups that permissions name, as of one of these changes.
   std::shared_ptr<const GroupStamps> _groups TARVEX_GUARDED_BY(this);
   uint64_t _groupsAsOf TARVEX_GUARDED_BY(this) = 0;
   const std::unique_ptr<GroupLookups> _groupLookups;
   // What the change that runs has asked the directory.
   GroupAnswers* _answers TARVEX_GUARDED_BY(this) = nullptr;
   // How often entities have moved. Paths are asked for without a lock, and used only if this is
   // the same before and after.
   std::atomic<uint64_t> _moves{0};
};

}  // namespace Tarvex::Authorize
