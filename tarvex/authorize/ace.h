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

// What the directory says of groups during one pass over permissions. Nothing of it is kept for the
// next one: a group can go, and its number then means another.
class GroupInfoCache {
public:
   GroupInfoCache(UserDirectory& directory, Service::Logger* logger)
         : _directory(directory), _logger(logger) {}

   // Whether the user is in the group, which is looked up once. The token may be null.
   Match IsMember(const std::string& group, const std::string& user,
                  System::AuthTokenHelper* token);

private:
   struct Group {
      Match exists;
      Ref<UserInfo> info{};  // set when it exists
   };
   Group Find(const std::string& name) const;

   UserDirectory& _directory;
   Service::Logger* const _logger;
   std::unordered_map<std::string, Group> _groups;
};

// The same pass for one user.
struct UserEvaluation {
   UserDirectory& directory;
   GroupInfoCache& groups;
   const std::string& user;
   System::AuthTokenHelper* token;
   std::unordered_map<std::string, Match> memberships{};
   std::unordered_set<std::string> matchedGroups{};
};

// A permission of one principal. Never changes: for another role there is a new object.
class ACE : public ObjectImpl {
public:
   virtual bool IsUser() const = 0;
   virtual Match Matches(UserEvaluation& evaluation) const = 0;
   virtual Ref<ACE> With(Ref<Role> role, bool propagate) const = 0;

   const int32_t id;
   const std::string principal;
   const Ref<Role> role;
   const bool propagate;

protected:
   ACE(int32_t id, const std::string& principal, Ref<Role> role, bool propagate)
         : id(id), principal(principal), role(std::move(role)), propagate(propagate) {}
};

class UserACE : public ACE {
public:
   UserACE(int32_t id, const std::string& name, Ref<Role> role, bool propagate)
         : ACE(id, name, std::move(role), propagate) {}

   bool IsUser() const override { return true; }
   Match Matches(UserEvaluation& evaluation) const override {
      return evaluation.directory.IsUserEqual(principal, evaluation.user) ? Match::kYes
                                                                          : Match::kNo;
   }
   Ref<ACE> With(Ref<Role> role, bool propagate) const override;
};

class GroupACE : public ACE {
public:
   GroupACE(int32_t id, const std::string& name, Ref<Role> role, bool propagate)
         : ACE(id, name, std::move(role), propagate) {}

   bool IsUser() const override { return false; }
   Match Matches(UserEvaluation& evaluation) const override;
   Ref<ACE> With(Ref<Role> role, bool propagate) const override;
};

// Makes the permission of a principal that has been validated.
Ref<ACE> MakeACE(int32_t id, const std::string& principal, bool isGroup, Ref<Role> role,
                 bool propagate, const UserValidationResult& validation, Service::Logger* logger);

}  // namespace Tarvex::Authorize
