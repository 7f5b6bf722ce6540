#include "tarvex/authorize/group_answers.h"

#include <algorithm>
#include <atomic>

namespace Tarvex::Authorize {

using Service::Logger;
using Service::LogTo;

uint64_t GetNextStamp() {
   static constinit std::atomic<uint64_t> last{0};
   return ++last;
}

uint64_t GroupAnswers::Member::GetFirstAsked() const {
   uint64_t first = 0;
   for (const Answer& answer : _answers) {
      if (answer.asked != 0 && (first == 0 || answer.asked < first)) {
         first = answer.asked;
      }
   }
   return first;
}

GroupAnswers::Member& GroupAnswers::Get(const std::string& user,
                                        const Ref<System::AuthTokenHelper>& token) {
   const auto [place, isNew] = _members.try_emplace(user);
   Member& member = place->second;
   if (isNew || member._token != token) {
      member = {};
      member._user = user;
      member._token = token;
   }
   return member;
}

GroupAnswers::Group& GroupAnswers::GetGroup(const std::string& name) {
   return _groups.try_emplace(name, Group{_groups.size()}).first->second;
}

void GroupAnswers::LookUp(const std::string& name, Group& group) const {
   const uint64_t asked = GetNextStamp();
   group.info.Reset();
   try {
      _directory.GetUserInfo(name, true, group.info);
      group.exists = Match::kYes;
   } catch (const AuthUserUnresolvedException&) {
      group.exists = Match::kUnknown;
   } catch (const AuthUserNotFoundException&) {
      group.exists = Match::kNo;
   }
   group.asked = asked;
}

void GroupAnswers::Ask(const std::string& name, Group& group, Member& member) {
   if (group.asked == 0) {
      LookUp(name, group);
   }
   member._lastAsked = GetNextStamp();
   Match match = group.exists;
   if (match == Match::kYes) {
      try {
         match = _directory.IsGroupMember(group.info.Get(), member._user, member._token.Get())
                       ? Match::kYes
                       : Match::kNo;
      } catch (const AuthUserException& exception) {
         LogTo(_logger, Logger::kError, "[ACL] Failed to determine group membership for %1",
               exception.user);
         match = Match::kUnknown;
      }
   }
   Member::Answer& answer = member._answers[group.index];
   if (match == Match::kNo && answer.isDoubtful) {
      match = Match::kUnknown;
   }
   // The answer is as old as the group's number in it.
   answer = {group.asked, match, member._token && match == Match::kUnknown};
}

Match GroupAnswers::IsMember(const std::string& name, Member& member) {
   Group& group = GetGroup(name);
   if (member._answers.size() <= group.index) {
      member._answers.resize(group.index + 1);
   }
   if (member._answers[group.index].asked == 0) {
      Ask(name, group, member);
   }
   return member._answers[group.index].match;
}

bool GroupAnswers::GoThrough(const Concerned& concerned, bool ask) {
   bool isComplete = true;
   for (const Concerned::User& user : concerned.users) {
      Member& member = Get(user.name, user.token);
      const auto mayBeIn = [&](const std::string& name, uint64_t lastChange) {
         const uint64_t since = std::max(user.lastAsked, lastChange);
         Group& group = GetGroup(name);
         if (group.asked < since) {
            group.asked = 0;
         }
         if (group.index < member._answers.size() && member._answers[group.index].asked < since) {
            member._answers[group.index].asked = 0;
         }
         if (ask) {
            return IsMember(name, member) != Match::kNo;
         }
         if (group.index >= member._answers.size() || member._answers[group.index].asked == 0) {
            return isComplete = false;
         }
         return member._answers[group.index].match != Match::kNo;
      };
      bool isAffected = user.isAffected;
      for (const auto& [group, lastChange] : concerned.groups) {
         isAffected |= mayBeIn(group, lastChange);
      }
      if (isAffected) {
         for (const auto& [group, lastChange] : *concerned.allGroups) {
            mayBeIn(group, lastChange);
         }
      }
   }
   return isComplete;
}

}  // namespace Tarvex::Authorize
