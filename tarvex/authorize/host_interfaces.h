#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <set>
#include <string>
#include <vector>

#include "tarvex/core/object.h"
#include "tarvex/session/session.h"

// What a host brings to the authorization subsystem, which keeps no files and knows nothing of the
// host's objects.
//
// The manager calls all of it from the threads that call the manager, and mostly while it holds its
// own lock. So none of it may wait for a thread that waits for the manager. It may ask the manager
// and list. Only the notifications, which are called On..., and StorageProvider::LoadACEs may also
// call CreateRoleWithId, ModifyRole and RemoveRole. All other changes hang, or find the manager in
// the middle of its own.
namespace Tarvex::Authorize {

struct PrivilegeDef {
   std::string id;  // the group's identifier, a dot and a name: "System.View"
   std::string group;
   bool checkParent = false;  // on an entity below the root, the parent must grant it as well
};

class TARVEX_API RoleData : public ObjectImpl {
public:
   RoleData(int32_t id, const std::string& name) : id(id), name(name) {}

   int32_t id;
   std::string name;
};

// A permission: what one user or group may do on an entity.
class TARVEX_API ACEData : public ObjectImpl {
public:
   ACEData(int32_t id, const std::string& entityId, const std::string& principal, bool isGroup,
           int32_t roleId, bool propagate, bool secondary)
         : id(id),
           entityId(entityId),
           principal(principal),
           isGroup(isGroup),
           roleId(roleId),
           propagate(propagate),
           secondary(secondary) {}

   int32_t id;
   std::string entityId;
   std::string principal;
   bool isGroup;
   int32_t roleId;
   bool propagate;
   bool secondary;  // a principal's second permission on the root
};

// The way from an entity up to the root, the nearest ancestor first.
struct EntityPath {
   std::string entityId;
   std::vector<std::string> primaryPath;
   std::vector<std::string> secondaryPath;  // of an entity that hangs below a second parent, too
};

// Keeps roles and permissions. An operation that answers false has changed nothing. One that loads
// throws when it cannot read everything: whatever is missing is denied, or even allowed.
class TARVEX_API StorageProvider : public virtual Object {
public:
   // All stores, changes and deletions stand between these, but for StorePrivileges and ModifyRole.
   // They count from the commit on. After a refused commit the transaction is aborted.
   virtual bool BeginTransaction() = 0;
   virtual bool CommitTransaction() = 0;
   virtual bool AbortTransaction() = 0;

   // Others ask the manager meanwhile, so this may ask and list, but change nothing.
   virtual void StorePrivileges(const std::list<PrivilegeDef>& privileges) = 0;

   // These hand out numbers that are in use nowhere, also not by permissions stored before.
   virtual bool BookRoleId(int32_t& id) = 0;
   virtual bool BookEphemeralRoleId(int32_t& id) = 0;  // from a range for roles that are not stored
   virtual bool BookACEId(int32_t& id) = 0;

   virtual void LoadRoles(std::list<Ref<RoleData>>& roles) = 0;
   // May give the role another id.
   virtual bool StoreRole(RoleData* role, const std::list<std::string>& privilegeIds) = 0;
   virtual bool ModifyRole(RoleData* role, const std::list<std::string>& privilegeIds) = 0;
   virtual bool DeleteRole(int32_t id) = 0;
   virtual void LoadRolePrivileges(int32_t id, std::list<std::string>& privilegeIds) = 0;

   virtual void LoadACEs(std::list<Ref<ACEData>>& permissions) = 0;
   virtual bool StoreACE(ACEData* permission) = 0;
   // The new role and propagation of the permission with this id.
   virtual bool ModifyACE(ACEData* permission) = 0;
   virtual bool DeleteACE(int32_t id) = 0;

   // Calls `done` once when nothing is left to do; that releases the manager and all providers.
   virtual void Shutdown(const std::function<void()>& done) = 0;
};

class TARVEX_API AuthEntity : public virtual Object {
public:
   // Never changes; permissions name the entity by it.
   virtual std::string GetId() = 0;
   virtual bool Exists() = 0;
   virtual bool IsRoot() = 0;
};

// The host's tree of entities, and who is asking.
class TARVEX_API AppModelProvider : public virtual Object {
public:
   virtual void GetPrivilegeDefs(std::list<PrivilegeDef>& privileges) = 0;
   // False when the tree lacks it. The tree must be complete before AuthorizeManager::Init: when
   // that succeeds, it deletes the permissions of unknown entities.
   virtual bool GetEntity(const std::string& id, Ref<AuthEntity>& entity) = 0;
   virtual void GetRootEntity(Ref<AuthEntity>& root) = 0;
   // The client for whom the calling thread works. Adds no reference. Null is the server itself,
   // and may do everything: never answer so for a client whose session was not found.
   virtual Session* GetCurrentSession() = 0;
   // Fills in the paths of the entities named. The flag is always true.
   virtual void GetEntityPaths(bool flag, std::vector<EntityPath>& paths) = 0;
   // The notifications come under the manager's lock. They may not wait for a client.
   //
   // The rights of these connected users may have changed: because roles or privileges did, or
   // permissions.
   virtual void OnEffectiveRoleChanges(const std::set<std::string>& users,
                                       bool privilegesChanged) = 0;
   // Of changes of roles the host hears last, after OnEffectiveRoleChanges: everybody's rights are
   // right by then, whatever happens here.
   virtual void OnRoleModified(int32_t id, const std::string& oldName, const std::string& newName,
                               const std::list<std::string>& privilegeIds,
                               const std::list<std::string>& added,
                               const std::list<std::string>& removed) = 0;
   // Also for each role that was loaded. For these it comes within Init: GetInstance has no manager
   // yet, or the one before.
   virtual void OnRoleCreated(int32_t id, const std::string& name,
                              const std::list<std::string>& privilegeIds) = 0;
   // True keeps the privilege out of the role NoCryptoAdmin.
   virtual bool IsCryptoPrivilege(const std::string& group, const std::string& id) = 0;
   virtual void OnRoleRemoved(int32_t id, const std::string& name) = 0;
};

// Hears of stored permissions that the start-up has deleted.
class TARVEX_API StartupHelper : public virtual Object {
public:
   enum Reason : int32_t {
      kOther = 0,
      kEntityNotFound = 2,
      kRoleNotFound = 3,
      kAlreadyExists = 4,
   };

   virtual void PermissionRemoved(const std::string& entityId, const std::string& principal,
                                  bool isGroup, int32_t roleId, int32_t reason) = 0;
};

}  // namespace Tarvex::Authorize
