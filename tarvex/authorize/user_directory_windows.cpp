#include "tarvex/authorize/user_directory_windows.h"

#include <algorithm>

#include "tarvex/authorize/ads.h"
#include "tarvex/authorize/ads_search.h"
#include "tarvex/authorize/auth_exception.h"
#include "tarvex/core/string_util.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/string/ascii.h"

namespace Tarvex::Authorize {

namespace {

constexpr int64_t kDomainsStayFor = 900'000'000;

class UserInfoWindows : public ObjectImpl, public virtual UserInfo {
public:
   UserInfoWindows(const std::string& name, bool isGroup, uint32_t id)
         : name(name), isGroup(isGroup), id(id) {}
   std::string GetName() override { return name; }

   const std::string name;
   const bool isGroup;
   const uint32_t id;
};

UserInfoWindows* FindOwn(UserInfo* info) {
   return dynamic_cast<UserInfoWindows*>(info);
}

const Platform::Identity* GetIdentity(System::AuthTokenHelper* token) {
   return token ? static_cast<const Platform::Identity*>(token->GetToken()) : nullptr;
}

[[noreturn]] void ThrowNotFound(const std::string& name, bool isGroup, bool isUnresolved) {
   if (isUnresolved) {
      throw AuthUserUnresolvedException(name, isGroup);
   }
   throw AuthUserNotFoundException(name, isGroup);
}

bool HasDomain(const std::string& name) {
   return name.find('\\') != name.npos;
}

}  // namespace

UserDirectoryWindows::UserDirectoryWindows(std::function<int64_t()> clock)
      : _clock(std::move(clock)) {}

bool UserDirectoryWindows::Init(bool verbose, bool prefixMatching, const std::string& user,
                                const std::string& password) {
   ADS_SetOptions(verbose, prefixMatching);
   if (!user.empty()) {
      ADS_SetCredentials(user, password);
   }
   if (!ADS_Init()) {
      Warning("Failed to initialize active directory\n");
      return false;
   }
   return true;
}

std::string UserDirectoryWindows::GetAdministratorName() {
   std::string name;
   ADS_GetAdministratorName(name);
   return name;
}

// --- Accounts ---

System::AuthResult UserDirectoryWindows::Authenticate(std::string& userName,
                                                      const std::string& password,
                                                      Ref<AuthTokenHelper>& token) {
   token.Reset();
   try {
      userName = NormalizeUserName(userName, false);
   } catch (const AuthUserNotFoundException&) {
      if (ADS_IsWorkgroup()) {
         return System::AuthFailure;
      }
   }
   // The system also knows accounts by names that are not their own, "dora@corp.test" for one.
   const auto logOn = [&](const std::string& name) {
      const System::AuthResult result = System::AuthenticateUser(name, password, token);
      if (token) {
         userName = GetIdentity(token.Get())->name;
      }
      return result;
   };
   const bool isBare = !HasDomain(userName);
   const std::string bareName = userName;
   const System::AuthResult result = logOn((isBare ? ".\\" : "") + userName);
   const std::string domain = GetLocalDomain();
   if (token || result == System::AuthPasswordExpired || !isBare || domain.empty()) {
      return result;
   }
   // The machine's domain may know the name, too.
   try {
      userName = NormalizeUserName(domain + '\\' + bareName, false);
   } catch (const AuthUserNotFoundException&) {
      return result;
   }
   return logOn(userName);
}

void UserDirectoryWindows::GetDefaultPrincipal(std::string& principal, bool& isGroup) {
   ADS_GetAdministratorsPrincipal(principal);
   isGroup = true;
}

std::string UserDirectoryWindows::NormalizeUserName(const std::string& name, bool isGroup) {
   std::string canonical = name;
   bool isUnresolved = false;
   if (!ADS_GetCanonicalAccountName(canonical, isGroup, isUnresolved)) {
      ThrowNotFound(name, isGroup, isUnresolved);
   }
   return canonical;
}

bool UserDirectoryWindows::NormalizePrincipalName(const std::string&, std::string&) {
   return false;
}

std::string UserDirectoryWindows::GetSsoDomainName(const std::string& domain) {
   return domain;
}

std::string UserDirectoryWindows::GetUserFullName(AuthTokenHelper* token) {
   const Platform::Identity* const identity = GetIdentity(token);
   std::string name;
   if (identity) {
      ADS_GetTokenUserDisplayName(*identity, name);
   }
   return name;
}

std::string UserDirectoryWindows::GetUserFullName(const std::string& name, bool isGroup) {
   std::string text;
   ADS_GetAccountFullName(name, isGroup, text);
   return text;
}

void UserDirectoryWindows::GetUserInfo(const std::string& name, bool isGroup, Ref<UserInfo>& info) {
   Platform::Account account;
   bool isUnresolved = false;
   if (!ADS_LookupAccount(name, isGroup, account, isUnresolved)) {
      ThrowNotFound(name, isGroup, isUnresolved);
   }
   info = new UserInfoWindows(account.name, isGroup, account.id);
}

void UserDirectoryWindows::GetUserResult(UserInfo* info, Ref<UserResult>& result) {
   const UserInfoWindows* const own = FindOwn(info);
   if (!own) {
      throw AuthUserException(info ? info->GetName() : "");
   }
   result = new UserResult(own->name, "", own->isGroup);
}

bool UserDirectoryWindows::IsUserEqual(const std::string& a, const std::string& b) {
   return a == b || (HasDomain(a) && Ascii_EqualIgnoringCase(a, b));
}

bool UserDirectoryWindows::IsGroupMember(UserInfo* group, const std::string& userName,
                                         AuthTokenHelper* token) {
   const UserInfoWindows* const own = FindOwn(group);
   if (!own) {
      if (group) {
         ThrowTypeMismatchException(typeid(UserInfoWindows), typeid(*group));
      }
      throw AuthUserException(userName);
   }
   const Platform::Identity* const identity = GetIdentity(token);
   bool isMember = false;
   // A user's number says nothing about groups.
   if (!own->isGroup || !(identity ? ADS_IsTokenMember(own->id, *identity, isMember)
                                   : ADS_IsNoMember(own->id, userName))) {
      throw AuthUserException(userName);
   }
   return isMember;
}

void UserDirectoryWindows::FindAllParentGroups(const std::string&, const std::string&,
                                               std::vector<std::pair<std::string, std::string>>&) {}

// --- Domains ---

std::string UserDirectoryWindows::GetLocalDomain() {
   return ADS_GetLocalDomain();
}

void UserDirectoryWindows::ListDomains(std::list<std::string>& domains) {
   ListDomains({}, domains);
}

void UserDirectoryWindows::ListDomains(const Platform::Deadline& deadline,
                                       std::list<std::string>& domains) {
   const int64_t now = _clock();
   {
      const Platform::MutexLock lock(_mutex);
      if (_lastDomainRefresh != 0 && now - _lastDomainRefresh <= kDomainsStayFor) {
         domains = _domains;
         return;
      }
   }
   // Without the lock: a directory service that is down would make callers wait one after another.
   std::list<std::string> found;
   if (!ADS_ListTrustedDomains(deadline,
                               [&](const std::string& domain) { found.push_back(domain); })) {
      throw AuthException("cannot list domains");
   }
   domains = found;
   const Platform::MutexLock lock(_mutex);
   _domains = std::move(found);
   _lastDomainRefresh = now;
}

void UserDirectoryWindows::SearchUsers(const OptionalText& domain, const std::string& text,
                                       const OptionalText& parentGroup,
                                       const OptionalText& memberUser, bool, bool findUsers,
                                       bool findGroups, uint32_t maxCount, uint32_t timeLimit,
                                       std::list<Ref<UserResult>>* results) {
   if (parentGroup || memberUser) {
      throw NotSupportedException();
   }
   const Platform::Deadline deadline(
         std::chrono::seconds(timeLimit == 0 ? -1 : int64_t{timeLimit}));
   const std::string wanted = domain.value_or("");
   if (!wanted.empty()) {
      std::list<std::string> domains;
      ListDomains(deadline, domains);
      if (std::none_of(domains.begin(), domains.end(), [&](const std::string& known) {
             return StringUtil::ToUpper(known) == StringUtil::ToUpper(wanted);
          })) {
         throw AuthException("Cannot find domain: " + wanted);
      }
   }
   const auto take = [&](const std::string& account, const std::string& fullName, bool isUser) {
      results->push_back(MakeRef<UserResult>(account, fullName, !isUser));
   };
   if (!GetDomainUserGroups({wanted, text, findUsers, findGroups, maxCount, deadline}, take)) {
      throw AuthException("cannot list domains");
   }
}

}  // namespace Tarvex::Authorize
