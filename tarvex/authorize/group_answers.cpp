/*
 * Finds out from the directory who is in which group, and uses stamps to decide which answers
 * still count. A question passes from IsMember to Ask, which first gets the group from the shared
 * GroupLookups and then asks for the membership. GoThrough marks outdated answers by setting their
 * stamp to 0, so that IsMember asks again. GroupLookups guards its map with a mutex, while
 * GroupAnswers takes no lock for its own maps.
 */
#include "tarvex/authorize/group_answers.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace Tarvex::Authorize {

using Service::Logger;
using Service::LogTo;

uint64_t GetNextStamp() {
   static constinit std::atomic<uint64_t> last{0};
   return ++last;
}

GroupLookups::Lookup GroupLookups::Get(const std::string& group, uint64_t since,
                                       UserDirectory& directory) {
   {
      const Platform::MutexLock lock(_mutex);
      const auto known = _lookups.find(group);
      if (known != _lookups.end() && known->second.asked >= since) {
         return known->second;
      }
   }
   // The stamp is taken before the directory is called, so a change made during the call counts as
   // later and makes this lookup outdated.
   Lookup lookup{GetNextStamp(), Match::kYes, nullptr};
   try {
      directory.GetUserInfo(group, true, lookup.info);
   } catch (const AuthUserNotFoundException&) {
      lookup.exists = Match::kNo;
   } catch (const std::exception&) {
      lookup.exists = Match::kUnknown;
   }
   const Platform::MutexLock lock(_mutex);
   Lookup& latest = _lookups.try_emplace(group, lookup).first->second;
   // The mutex was free during the call, so another thread may have stored a lookup meanwhile. The
   // greater stamp wins: with 7 stored, a lookup stamped 5 is dropped and 7 is returned.
   if (latest.asked < lookup.asked) {
      std::swap(latest, lookup);  // the old one goes after the lock
   }
   return latest;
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
   // The size is read before the insertion, so new groups get 0, 1, 2 and so on. Groups are never
   // erased, which keeps each index valid in every member's answers.
   return _groups.try_emplace(name, Group{_groups.size()}).first->second;
}

void GroupAnswers::Ask(const std::string& name, const Group& group, Member& member) {
   const GroupLookups::Lookup lookup =
         _lookups.Get(name, std::max(_begin, group.lastChange), _directory);
   member._lastAsked = GetNextStamp();
   Match match = lookup.exists;
   if (match == Match::kYes) {
      try {
         match = _directory.IsGroupMember(lookup.info.Get(), member._user, member._token.Get())
                       ? Match::kYes
                       : Match::kNo;
      } catch (const std::exception&) {
         if (!std::exchange(member._isFailureLogged, true)) {
            LogTo(_logger, Logger::kError, "[ACL] Failed to determine group membership for %1",
                  member._user);
         }
         match = Match::kUnknown;
      }
   }
   Member::Answer& answer = member._answers[group.index];
   // The doubt outlives a reset of the stamp. After an unknown answer with a token, a "no" becomes
   // unknown again and keeps the doubt; only a "yes" ends it.
   if (match == Match::kNo && answer.isDoubtful) {
      match = Match::kUnknown;
   }
   answer = {member._lastAsked, lookup.asked, match, member._token && match == Match::kUnknown};
}

Match GroupAnswers::IsMember(const std::string& name, Member& member) {
   const Group& group = GetGroup(name);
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
         Group& group = GetGroup(name);
         group.lastChange = lastChange;
         if (member._answers.size() <= group.index) {
            member._answers.resize(group.index + 1);
         }
         Member::Answer& answer = member._answers[group.index];
         // Both stamps must be recent enough. With a last change of 5 and rights resting on 8, an
         // answer stamped 7 is outdated, and so is one stamped 9 whose group was looked up at 4.
         if (answer.asked < std::max(user.lastAsked, lastChange) ||
             answer.groupAsked < lastChange) {
            answer.asked = 0;
         }
         if (ask) {
            return IsMember(name, member) != Match::kNo;
         }
         isComplete = isComplete && answer.asked != 0;
         // Unknown counts as being in the group. A missing answer counts as not in it, but has
         // already made the result incomplete.
         return answer.asked != 0 && answer.match != Match::kNo;
      };
      bool isAffected = user.isAffected;
      for (const auto& [group, lastChange] : concerned.groups) {
         // No short circuit here: each group has to be checked even when the user is already known
         // to be affected.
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
