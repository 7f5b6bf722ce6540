#pragma once

#include <atomic>
#include <string>
#include <unordered_set>

#include "tarvex/authorize/entity_cache.h"
#include "tarvex/authorize/user_entries.h"
#include "tarvex/system/impersonator.h"

namespace Tarvex::Authorize {

class Roles;

// What follows from the permissions for one user.
struct UserRights {
   UserEntries entries;
   EntityIds viewMarks;  // never with entries: a mark must not outlive or hide a permission
   std::unordered_set<std::string> matchedGroups;  // through whose permissions the user has some
   bool isComplete = false;                        // else the next logon computes them anew
};

// One connected user's rights, shared by all its sessions. The manager's lock guards all but the
// cache and the flags (manager_parts.h).
class TARVEX_API UserData : public ObjectImpl {
public:
   UserData(const std::string& user, Ref<System::AuthTokenHelper> token, uint64_t maxEntityCache)
         : _user(user), _token(std::move(token)), _cache(new EntityCache(maxEntityCache)) {}

   // As the session authenticated it.
   const std::string& GetUser() const { return _user; }
   const Ref<System::AuthTokenHelper>& GetToken() const { return _token; }
   void SetToken(Ref<System::AuthTokenHelper> token) { _token = std::move(token); }
   EntityCache& GetCache() const { return *_cache; }
   const UserRights& GetRights() const { return _rights; }
   // False once the last session has ended: nobody refreshes the rights then.
   bool IsConnected() const { return _connected; }
   void SetConnected(bool connected) { _connected = connected; }
   // Whether the user sees the root.
   bool HasViewOnRoot() const { return _viewOnRoot; }

   // Takes all rights away; so does a refresh that fails.
   void Drop();
   void SetRights(UserRights rights, const std::string& rootId);
   void SetViewMarks(EntityIds marks, const std::string& rootId);
   void MarkIncomplete() { _rights.isComplete = false; }

   // The access by the entity's own permissions, or a mark; null when there is neither.
   const Ref<EntityAccess>* GetEntryAccess(const std::string& entityId) const;
   bool HasPrivilegeOnAnyEntity(int32_t index) const;
   // The effective access on an entity. False when nothing gives any, not even none.
   bool ComputeEntityAccess(const EntityPath& path, const Roles& roles,
                            Ref<EntityAccess>& access) const;
   // What the user has on all that lies below an entity, unless permissions there say otherwise.
   Ref<EntityAccess> ComputePropagatedAccess(const EntityPath& path, const Roles& roles) const;

private:
   void UpdateViewOnRoot(const std::string& rootId);

   const std::string _user;
   Ref<System::AuthTokenHelper> _token;
   const Ref<EntityCache> _cache;
   UserRights _rights;
   std::atomic<bool> _viewOnRoot{false};
   std::atomic<bool> _connected{false};
};

}  // namespace Tarvex::Authorize
