#pragma once

#include <functional>

#include "tarvex/authorize/acl.h"
#include "tarvex/authorize/authorize_manager.h"
#include "tarvex/authorize/group_answers.h"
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
//    of connected users. Under it the manager calls the storage and the host's model, however long
//    they need. Names and groups, and the paths for a check, are asked for before; only what comes
//    meanwhile, time and again, is asked for under it. Lists are given after it.
//    Under the lock, storage and model may ask the manager and list. The notifications and
//    LoadACEs, which come under the write lock, may also call CreateRoleWithId, ModifyRole and
//    RemoveRole. Anything else hangs, or changes lists that the manager goes through.
// 3. One of these, never two, for a look into a table and with no call to anybody: the user
//    cache's, an entity cache's, that of the internal users, that of the groups that were looked
//    up. They are also taken without the manager's, so that a session can end, and a known answer
//    be given, while the manager waits for its host.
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

// The write lock for a logon or a change, with what the directory says of the users whom it
// concerns. However long the directory takes for that, it is asked before. What comes meanwhile is
// asked for in the same way, some times over, and only then under the lock.
//
// `prepare` runs under the lock each time, the last time right before the change. It checks whether
// the change may be, and says whom it concerns.
class TARVEX_SCOPED_CAPABILITY AuthorizeManager::Change {
public:
   using FindPrincipals = std::function<void(Principals&)>;
   using FindUsers = std::function<void(Concerned&)>;
   // What host callbacks may call as well runs under the lock already, and asks there.
   enum Caller { kAnyThread, kPerhapsCallback };

   Change(AuthorizeManager* manager, const FindUsers& prepare, Caller caller = kAnyThread)
         TARVEX_ACQUIRE(manager) TARVEX_UNCHECKED_LOCKS;
   Change(AuthorizeManager* manager, const FindPrincipals& prepare, Caller caller = kAnyThread)
         TARVEX_ACQUIRE(manager) TARVEX_UNCHECKED_LOCKS
         : Change(
                 manager,
                 [&](Concerned& concerned) TARVEX_UNCHECKED_LOCKS {
                    Principals principals;
                    prepare(principals);
                    concerned = manager->FindConcerned(principals);
                 },
                 caller) {}
   Change(const Change&) = delete;
   Change& operator=(const Change&) = delete;
   ~Change() TARVEX_RELEASE() TARVEX_UNCHECKED_LOCKS;

private:
   AuthorizeManager* const _manager;
   const bool _isOutermost;
   GroupAnswers _answers;
   GroupAnswers* _outerAnswers;
};

using Service::Logger;
using Service::LogTo;
using System::ReadHolder;
using System::WriteHolder;

}  // namespace Tarvex::Authorize
