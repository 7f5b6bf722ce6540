#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tarvex/authorize/auth_exception.h"
#include "tarvex/core/object.h"
#include "tarvex/system/authenticate.h"
#include "tarvex/system/impersonator.h"

namespace Tarvex::Authorize {

// An account that a directory has found.
class TARVEX_API UserInfo : public virtual Object {
public:
   // The canonical name, which permissions and sessions keep.
   virtual std::string GetName() = 0;
};

// A user or group that a search has found.
class TARVEX_API UserResult : public ObjectImpl {
public:
   UserResult(const std::string& principal, const std::string& fullName, bool isGroup)
         : principal(principal), fullName(fullName), isGroup(isGroup) {}

   // As the domain that was searched has it. For a permission, "DOMAIN\\" has to go before it
   // unless the search was without a domain: a bare name means an account of this machine.
   std::string principal;
   std::string fullName;  // or a group's description; empty when there is none
   bool isGroup;
};

// What a directory said of a principal that gets a permission.
class TARVEX_API UserValidationResult : public ObjectImpl {
public:
   enum Result : int32_t {
      kNotValidated = 0,
      kResolved = 1,
      kUnresolved = 2,  // the directory could not be asked, or was not
      kNotFound = 3,
   };

   UserValidationResult(Result result, Ref<UserInfo> info)
         : result(result), info(std::move(info)) {}

   const Result result;
   const Ref<UserInfo> info;  // null unless resolved
};

// Where users and groups are known. The host hands one to AuthorizeManager::Init. Any thread may
// call it. It may take its time: the manager asks before it takes its own lock. Only what has come
// meanwhile is asked for under it, and IsUserEqual, so the directory must not call the manager.
class TARVEX_API UserDirectory : public virtual Object {
public:
   // A refused logon is a result, not an exception. On success the user name has become the
   // canonical one, under which the session is to be recorded, and the token is set.
   virtual System::AuthResult Authenticate(std::string& userName, const std::string& password,
                                           Ref<System::AuthTokenHelper>& token) = 0;
   // Who may do everything while the stored permissions name nobody who may.
   virtual void GetDefaultPrincipal(std::string& principal, bool& isGroup) = 0;
   // The canonical name. AuthUserNotFoundException only when it is certain that there is no such
   // account, else AuthUserUnresolvedException: permissions of accounts not found are deleted.
   virtual std::string NormalizeUserName(const std::string& name, bool isGroup) = 0;
   // False, with `result` unchanged, where a directory has no such form.
   virtual bool NormalizePrincipalName(const std::string& name, std::string& result) = 0;
   virtual std::string GetSsoDomainName(const std::string& domain) = 0;
   // Both are empty when the name is not known.
   virtual std::string GetUserFullName(System::AuthTokenHelper* token) = 0;
   virtual std::string GetUserFullName(const std::string& name, bool isGroup) = 0;
   // Throws as NormalizeUserName does. A user asked for as a group is not found, and the reverse.
   virtual void GetUserInfo(const std::string& name, bool isGroup, Ref<UserInfo>& info) = 0;
   virtual void GetUserResult(UserInfo* info, Ref<UserResult>& result) = 0;
   // Whether two names mean the same account.
   virtual bool IsUserEqual(const std::string& a, const std::string& b) = 0;
   // Whether the token's user belongs to the group, which this directory has just found.
   // AuthUserException when it cannot tell. Without a token nobody is a member: false then says
   // that the account of this name is certainly none, or that there is no such account.
   virtual bool IsGroupMember(UserInfo* group, const std::string& userName,
                              System::AuthTokenHelper* token) = 0;
   virtual std::string GetLocalDomain() = 0;
   virtual void ListDomains(std::list<std::string>& domains) = 0;
   virtual void FindAllParentGroups(const std::string& a, const std::string& b,
                                    std::vector<std::pair<std::string, std::string>>& groups) = 0;
   // Appends what it finds. The time limit is in seconds; 0 is none for both limits. The second and
   // third text are filters that a directory may refuse with NotSupportedException.
   virtual void SearchUsers(const std::optional<std::string>& domain, const std::string& text,
                            const std::optional<std::string>& parentGroup,
                            const std::optional<std::string>& memberUser, bool exactMatch,
                            bool findUsers, bool findGroups, uint32_t maxCount, uint32_t timeLimit,
                            std::list<Ref<UserResult>>* results) = 0;
};

// Whether a new token of a user should replace the one that is kept. Either may be null. A token
// of the user's own logon is preferred to one that was taken from a peer.
TARVEX_API bool IsTokenPreferred(System::AuthTokenHelper* newToken,
                                 System::AuthTokenHelper* oldToken);

}  // namespace Tarvex::Authorize
