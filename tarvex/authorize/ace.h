#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "tarvex/authorize/role.h"
#include "tarvex/authorize/user_directory.h"
#include "tarvex/core/logger.h"

namespace Tarvex::Authorize {

// Whether a permission applies to a user. Unknown: its group could not be asked.
enum class Match { kNo, kYes, kUnknown };

// What one pass over many lists has learned of a group, so that the directory is asked once.
struct GroupInfo {
   UserValidationResult::Result result = UserValidationResult::kNotValidated;
   Ref<UserInfo> info;
   std::optional<Match> match;
};
using GroupInfoCache = std::unordered_map<std::string, GroupInfo>;

// One pass over the permissions for one user.
struct UserEvaluation {
   UserDirectory& directory;
   Service::Logger* logger;
   const std::string& user;
   System::AuthTokenHelper* token;
   GroupInfoCache groups{};
   std::unordered_set<std::string> matchedGroups{};
};

// A permission of one principal. Only what a group permission knows of its group ever changes,
// under the manager's write lock; for another role there is a new object.
class ACE : public ObjectImpl {
public:
   virtual bool IsUser() const = 0;
   virtual Match Matches(UserEvaluation& evaluation) = 0;
   virtual Ref<ACE> With(Ref<Role> role, bool propagate) const = 0;

   const int32_t id;
   const std::string principal;
   const Ref<Role> role;
   const bool propagate;
   bool unresolved;  // the directory has not confirmed the principal

protected:
   ACE(int32_t id, const std::string& principal, bool unresolved, Ref<Role> role, bool propagate)
         : id(id),
           principal(principal),
           role(std::move(role)),
           propagate(propagate),
           unresolved(unresolved) {}
};

class UserACE : public ACE {
public:
   UserACE(int32_t id, const std::string& name, bool unresolved, Ref<Role> role, bool propagate)
         : ACE(id, name, unresolved, std::move(role), propagate) {}

   bool IsUser() const override { return true; }
   Match Matches(UserEvaluation& evaluation) override {
      return evaluation.directory.IsUserEqual(principal, evaluation.user) ? Match::kYes
                                                                          : Match::kNo;
   }
   Ref<ACE> With(Ref<Role> role, bool propagate) const override;
};

class GroupACE : public ACE {
public:
   GroupACE(int32_t id, const std::string& name, bool unresolved, Ref<Role> role, bool propagate,
            Ref<UserInfo> groupInfo)
         : ACE(id, name, unresolved, std::move(role), propagate),
           _groupInfo(std::move(groupInfo)) {}

   bool IsUser() const override { return false; }
   // Asks for the group if that has not succeeded yet.
   Match Matches(UserEvaluation& evaluation) override;
   Ref<ACE> With(Ref<Role> role, bool propagate) const override;

private:
   bool Resolve(UserEvaluation& evaluation, GroupInfo& known);

   Ref<UserInfo> _groupInfo;    // null while unresolved
   bool _lookupFailed = false;  // there is no such group; asked again after the next start
};

// Makes the permission of a principal that has been validated.
Ref<ACE> MakeACE(int32_t id, const std::string& principal, bool isGroup, Ref<Role> role,
                 bool propagate, const UserValidationResult& validation, Service::Logger* logger);

}  // namespace Tarvex::Authorize
