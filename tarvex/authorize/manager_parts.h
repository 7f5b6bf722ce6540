#pragma once

#include "tarvex/authorize/acl.h"
#include "tarvex/authorize/authorize_manager.h"
#include "tarvex/authorize/roles.h"
#include "tarvex/authorize/storage_transaction.h"
#include "tarvex/authorize/user_cache.h"

// What the sources of AuthorizeManager share.
//
// A thread takes the locks of authorize/ in this order:
//
// 1. AuthorizeManager::_storageMutex lets one AddPrivilegesToStorage at a time call the storage,
//    under the manager's read lock, so that checks go on.
// 2. The manager's own guards the permissions, the tables of privileges and roles, and the rights
//    of connected users. Under it the manager calls the storage, the directory, the host's model
//    and whoever takes a list, however long they need. Only the paths for a check and the names for
//    a single permission are asked for before.
//    Under the write lock, storage and model may ask the manager, list, and call CreateRoleWithId,
//    ModifyRole and RemoveRole; under the read lock they may ask and list. Anything else hangs.
// 3. One of these, never two, for a look into a table and with no call to anybody: the user
//    cache's, an entity cache's, that of the internal users. They are also taken without the
//    manager's, so that a session can end, and a known answer be given, while the manager waits for
//    a slow directory.
namespace Tarvex::Authorize {

// Changed lists of permissions, made before the storage commits. Putting them in place cannot fail.
class AuthorizeManager::ACLChanges {
public:
   void Add(Ref<ACL> changed) {
      const std::string& id = changed->GetEntityId();
      _changed.insert_or_assign(id, std::move(changed));
   }
   bool IsEmpty() const { return _changed.empty(); }
   void Apply(ACLMap& acls) noexcept {
      while (!_changed.empty()) {
         auto node = _changed.extract(_changed.begin());
         acls.erase(node.key());
         if (!node.mapped()->GetEntries().empty()) {
            acls.insert(std::move(node));
         }
      }
   }

private:
   ACLMap _changed;
};

// The write lock for operations that host callbacks may call, which run under it already.
class TARVEX_SCOPED_CAPABILITY AuthorizeManager::WriteHolderUnlessHeld {
public:
   explicit WriteHolderUnlessHeld(AuthorizeManager* manager)
         TARVEX_ACQUIRE(manager) TARVEX_UNCHECKED_LOCKS
         : _manager(manager->IsWriteLocked() ? nullptr : manager) {
      if (_manager) {
         _manager->WriteLock();
      }
   }
   WriteHolderUnlessHeld(const WriteHolderUnlessHeld&) = delete;
   WriteHolderUnlessHeld& operator=(const WriteHolderUnlessHeld&) = delete;
   ~WriteHolderUnlessHeld() TARVEX_RELEASE() TARVEX_UNCHECKED_LOCKS {
      if (_manager) {
         _manager->Unlock();
      }
   }

private:
   AuthorizeManager* const _manager;
};

using Service::Logger;
using Service::LogTo;
using System::ReadHolder;
using System::WriteHolder;

}  // namespace Tarvex::Authorize
