#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_set>

#include "tarvex/system/impersonator.h"

namespace Tarvex::Authorize {

class EntityAccess;
class EntityCache;
struct EntityPath;
class Roles;
class UserCache;
struct UserRights;

// One connected user's rights, shared by all its sessions. The manager's lock guards all but the
// cache and the flags (manager_parts.h). Hosts get it from the manager, only to ask the manager
// about it.
class TARVEX_API UserData : public ObjectImpl {
public:
   using EntityIds = std::unordered_set<std::string>;

   UserData(const std::string& user, uint64_t maxEntityCache);

   // As the session authenticated it.
   const std::string& GetUser() const { return _user; }
   const Ref<System::AuthTokenHelper>& GetToken() const { return _token; }
   // With the groups that could not be asked when the token was new. It may lack them, so that a
   // "no" for them says nothing until there is another token.
   void SetToken(Ref<System::AuthTokenHelper> token, std::unordered_set<std::string> doubted) {
      _token = std::move(token);
      _doubted = std::move(doubted);
   }
   const std::unordered_set<std::string>& GetDoubted() const { return _doubted; }
   // The stamps of the oldest and the newest answer of the directory that the rights rest on.
   uint64_t GetFirstAsked() const { return _firstAsked; }
   uint64_t GetLastAsked() const { return _lastAsked; }
   void SetAsked(uint64_t first, uint64_t last) {
      _firstAsked = first;
      _lastAsked = std::max(_lastAsked, last);
   }
   EntityCache& GetCache() const { return *_cache; }
   const std::shared_ptr<const UserRights>& GetRights() const { return _rights; }
   // Else the next logon computes the rights anew.
   bool IsComplete() const;
   // Whether these users include this one. Once its last session has ended it belongs to nobody,
   // and nobody refreshes the rights.
   bool IsConnectedTo(const UserCache& users) const { return _users == &users; }
   void SetConnectedTo(const UserCache* users) { _users = users; }
   // Whether the user sees the root. Needs no lock: a change stores the new answer in one step.
   bool HasViewOnRoot() const { return _viewOnRoot; }

   // A change first drops what it makes anew. When it fails it sets nothing, for an entity "".
   void DropRights();
   void DropViewMarks();
   void SetRights(std::shared_ptr<const UserRights> rights, EntityIds viewMarks,
                  const std::string& rootId);
   void SetViewMarks(EntityIds marks, const std::string& rootId);
   void MarkIncomplete() { _lacksViewMarks = true; }

   // The access by the entity's own permissions, or a mark; null when there is neither.
   const Ref<EntityAccess>* GetEntryAccess(const std::string& entityId) const;
   bool HasPrivilegeOnAnyEntity(int32_t index) const;
   // The effective access on an entity. False when nothing gives any, not even none.
   bool ComputeEntityAccess(const EntityPath& path, const Roles& roles,
                            Ref<EntityAccess>& access) const;
   // What the user has on all that lies below an entity, unless permissions there say otherwise.
   Ref<EntityAccess> ComputePropagatedAccess(const EntityPath& path) const;

protected:
   ~UserData() override;

private:
   const std::string _user;
   Ref<System::AuthTokenHelper> _token;
   std::unordered_set<std::string> _doubted;
   uint64_t _firstAsked = 0;
   uint64_t _lastAsked = 0;
   const Ref<EntityCache> _cache;
   std::shared_ptr<const UserRights> _rights;
   EntityIds _viewMarks;
   bool _lacksViewMarks = false;
   std::atomic<bool> _viewOnRoot{false};
   std::atomic<const UserCache*> _users{nullptr};  // its sessions keep it
};

}  // namespace Tarvex::Authorize
