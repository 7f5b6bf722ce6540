#include "tarvex/authorize/ace.h"

namespace Tarvex::Authorize {

using Service::Logger;
using Service::LogTo;

Ref<ACE> UserACE::With(Ref<Role> role, bool propagate) const {
   return Ref<ACE>(new UserACE(id, principal, std::move(role), propagate));
}

Ref<ACE> GroupACE::With(Ref<Role> role, bool propagate) const {
   return Ref<ACE>(new GroupACE(id, principal, std::move(role), propagate));
}

Match GroupACE::Matches(UserEvaluation& evaluation) const {
   const Match match = evaluation.answers.IsMember(principal, evaluation.user);
   return match == Match::kNo && evaluation.doubted.contains(principal) ? Match::kUnknown : match;
}

Ref<ACE> MakeACE(int32_t id, const std::string& principal, bool isGroup, Ref<Role> role,
                 bool propagate, const UserValidationResult& validation, Logger* logger) {
   const bool unresolved = !validation.info;
   if (unresolved) {
      LogTo(logger, Logger::kInfo, "[ACL] Adding unresolved permission for %1 \"%2\"",
            isGroup ? "group" : "user", principal);
   }
   const std::string name = unresolved ? principal : validation.info->GetName();
   if (isGroup) {
      return Ref<ACE>(new GroupACE(id, name, std::move(role), propagate));
   }
   return Ref<ACE>(new UserACE(id, name, std::move(role), propagate));
}

}  // namespace Tarvex::Authorize
