#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "tarvex/authorize/user_directory.h"
#include "tarvex/core/logger.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Authorize {

// Whether a permission applies to a user. Unknown: its group could not be asked.
enum class Match : uint8_t { kNo, kYes, kUnknown };

// Tells what came first, a question or what makes its answer outdated. Each is greater than those
// before, and none is 0.
uint64_t GetNextStamp();

// Groups, each with the stamp of the latest change of its permissions, of the time when it began:
// it has asked itself. 0 for none.
using GroupStamps = std::unordered_map<std::string, uint64_t>;

// What was heard last of each group. All who ask at the same time share it: finding a group may
// take long, while most directories know at once who is in it.
class GroupLookups {
public:
   struct Lookup {
      uint64_t asked;
      Match exists;
      Ref<UserInfo> info;  // set when it exists
   };

   // Asks if nobody has since then.
   Lookup Get(const std::string& group, uint64_t since, UserDirectory& directory);

private:
   Platform::Mutex _mutex;
   std::unordered_map<std::string, Lookup> _lookups TARVEX_GUARDED_BY(_mutex);
};

// Whom a logon or a change will concern, and what the directory is to say of them.
struct Concerned {
   struct User {
      std::string name;
      Ref<System::AuthTokenHelper> token;  // may be null
      uint64_t lastAsked;  // of the newest answer that the user's present rights rest on
      bool isAffected;     // else only if the user is in one of the groups below
   };

   std::vector<User> users;
   GroupStamps groups;
   // Those that permissions name. They must be known of all who are affected.
   std::shared_ptr<const GroupStamps> allGroups;
};

// What the directory says of who is in which group, during one logon or change. Nothing that is
// older counts: a group can go, and its number then means another.
class GroupAnswers {
public:
   // What is known of one user.
   class Member {
   public:
      const std::string& GetUser() const { return _user; }
      // The stamps of the oldest and the newest answer; 0 without any.
      uint64_t GetFirstAsked() const;
      uint64_t GetLastAsked() const { return _lastAsked; }

   private:
      friend class GroupAnswers;

      struct Answer {
         uint64_t asked = 0;  // 0: there is none
         uint64_t groupAsked = 0;
         Match match = Match::kNo;
         // Once a group could not be asked, its "no" says nothing: the token may be from the time
         // when nobody knew the group.
         bool isDoubtful = false;
      };

      std::string _user;
      Ref<System::AuthTokenHelper> _token;
      std::vector<Answer> _answers;  // by the index of the group
      uint64_t _lastAsked = 0;
      bool _isFailureLogged = false;  // there may be as many as groups
   };

   GroupAnswers(UserDirectory& directory, GroupLookups& lookups, Service::Logger* logger)
         : _directory(directory), _lookups(lookups), _logger(logger) {}

   uint64_t GetBegin() const { return _begin; }

   // What was asked with another token is forgotten.
   Member& Get(const std::string& user, const Ref<System::AuthTokenHelper>& token);
   // Asks unless there is an answer.
   Match IsMember(const std::string& group, Member& member);

   // Asks for all that is not known, or is outdated: the group's permissions have changed since,
   // which every later logon has to know, or the user's rights rest on a newer answer, which an
   // older one must not undo.
   void Ask(const Concerned& concerned) { GoThrough(concerned, true); }
   // Forgets what is outdated, and returns whether nothing is left to ask.
   bool IsComplete(const Concerned& concerned) { return GoThrough(concerned, false); }

private:
   struct Group {
      size_t index;
      uint64_t lastChange = 0;
   };

   bool GoThrough(const Concerned& concerned, bool ask);
   Group& GetGroup(const std::string& name);
   void Ask(const std::string& name, const Group& group, Member& member);

   const uint64_t _begin = GetNextStamp();
   UserDirectory& _directory;
   GroupLookups& _lookups;
   Service::Logger* const _logger;
   std::unordered_map<std::string, Group> _groups;
   std::unordered_map<std::string, Member> _members;
};

}  // namespace Tarvex::Authorize
