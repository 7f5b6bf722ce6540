#pragma once

#include <cstdint>
#include <string>
#include <unordered_set>

#include "tarvex/authorize/group_answers.h"
#include "tarvex/authorize/role.h"
#include "tarvex/authorize/user_directory.h"
#include "tarvex/core/logger.h"

namespace Tarvex::Authorize {

// A pass over permissions for one user.
struct UserEvaluation {
   UserDirectory& directory;
   GroupAnswers& answers;
   GroupAnswers::Member& user;
   // Groups that could not be asked when the user's token was new: it may lack them.
   const std::unordered_set<std::string>& doubted;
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
      return evaluation.directory.IsUserEqual(principal, evaluation.user.GetUser()) ? Match::kYes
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
