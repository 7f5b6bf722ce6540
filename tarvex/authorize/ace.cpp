#include "tarvex/authorize/ace.h"

namespace Tarvex::Authorize {

using Service::Logger;
using Service::LogTo;

Ref<ACE> UserACE::With(Ref<Role> role, bool propagate) const {
   return Ref<ACE>(new UserACE(id, principal, unresolved, std::move(role), propagate));
}

Ref<ACE> GroupACE::With(Ref<Role> role, bool propagate) const {
   const auto copy =
         MakeRef<GroupACE>(id, principal, unresolved, std::move(role), propagate, _groupInfo);
   copy->_lookupFailed = _lookupFailed;
   return copy;
}

bool GroupACE::Resolve(UserEvaluation& evaluation, GroupInfo& known) {
   if (known.result == UserValidationResult::kNotValidated) {
      try {
         evaluation.directory.GetUserInfo(principal, true, known.info);
         known.result = UserValidationResult::kResolved;
      } catch (const AuthUserUnresolvedException&) {
         known.result = UserValidationResult::kUnresolved;
      } catch (const AuthUserNotFoundException&) {
         known.result = UserValidationResult::kNotFound;
      }
   }
   _lookupFailed = known.result == UserValidationResult::kNotFound;
   if (known.result != UserValidationResult::kResolved) {
      return false;
   }
   _groupInfo = known.info;
   unresolved = false;
   return true;
}

Match GroupACE::Matches(UserEvaluation& evaluation) {
   if (_lookupFailed) {
      return Match::kNo;
   }
   GroupInfo& known = evaluation.groups[principal];
   if (unresolved && !Resolve(evaluation, known)) {
      return _lookupFailed ? Match::kNo : Match::kUnknown;
   }
   if (!known.match) {
      try {
         known.match = evaluation.directory.IsGroupMember(_groupInfo.Get(), evaluation.user,
                                                          evaluation.token)
                             ? Match::kYes
                             : Match::kNo;
      } catch (const AuthUserException& exception) {
         known.match = Match::kUnknown;
         LogTo(evaluation.logger, Logger::kError,
               "[ACL] Failed to determine group membership for %1", exception.user);
      }
   }
   return *known.match;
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
      return Ref<ACE>(
            new GroupACE(id, name, unresolved, std::move(role), propagate, validation.info));
   }
   return Ref<ACE>(new UserACE(id, name, unresolved, std::move(role), propagate));
}

}  // namespace Tarvex::Authorize
