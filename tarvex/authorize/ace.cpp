#include "tarvex/authorize/ace.h"

namespace Tarvex::Authorize {

using Service::Logger;
using Service::LogTo;

GroupInfoCache::Group GroupInfoCache::Find(const std::string& name) const {
   try {
      Group group{Match::kYes};
      _directory.GetUserInfo(name, true, group.info);
      return group;
   } catch (const AuthUserUnresolvedException&) {
      return {Match::kUnknown};
   } catch (const AuthUserNotFoundException&) {
      return {Match::kNo};
   }
}

Match GroupInfoCache::IsMember(const std::string& name, const std::string& user,
                               System::AuthTokenHelper* token) {
   auto group = _groups.find(name);
   if (group == _groups.end()) {
      group = _groups.emplace(name, Find(name)).first;
   }
   const auto& [exists, info] = group->second;
   if (exists != Match::kYes) {
      return exists;
   }
   try {
      return _directory.IsGroupMember(info.Get(), user, token) ? Match::kYes : Match::kNo;
   } catch (const AuthUserException& exception) {
      LogTo(_logger, Logger::kError, "[ACL] Failed to determine group membership for %1",
            exception.user);
      return Match::kUnknown;
   }
}

Ref<ACE> UserACE::With(Ref<Role> role, bool propagate) const {
   return Ref<ACE>(new UserACE(id, principal, std::move(role), propagate));
}

Ref<ACE> GroupACE::With(Ref<Role> role, bool propagate) const {
   return Ref<ACE>(new GroupACE(id, principal, std::move(role), propagate));
}

Match GroupACE::Matches(UserEvaluation& evaluation) const {
   const auto known = evaluation.memberships.find(principal);
   if (known != evaluation.memberships.end()) {
      return known->second;
   }
   const Match match = evaluation.groups.IsMember(principal, evaluation.user, evaluation.token);
   evaluation.memberships.emplace(principal, match);
   return match;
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
