#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <string>

#include "tarvex/authorize/user_directory.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/system/clock.h"

namespace Tarvex::Platform {
class Deadline;
}

namespace Tarvex::Authorize {

// The users and groups of the system: those of this machine, and of the domains that it knows
// through its name services. Accounts of this machine have bare names, all others "DOMAIN\name".
// Domains are searched through the directory service (LDAP) that ldap.conf names. Who is in the
// group "sudo" may do everything at first.
//
// A name service that is down must stand last in nsswitch.conf, where its package puts it: else its
// accounts seem to be gone, and AuthorizeManager::ValidateACEs would remove their permissions. And
// nscd must not cache groups: while their service is down it knows them, but not who is in them, so
// a NoAccess of theirs does not count.
//
// Init loads the system's crypto library: a host that brings its own calls InitSSL before.
class TARVEX_API UserDirectoryWindows : public ObjectImpl, public virtual UserDirectory {
public:
   using AuthTokenHelper = System::AuthTokenHelper;
   using OptionalText = std::optional<std::string>;

   // The clock counts in microseconds.
   explicit UserDirectoryWindows(std::function<int64_t()> clock = System::GetMonotonicTime);

   // Searches find what begins with the text with `prefixMatching`, else what holds it anywhere.
   // The user asks the directory service, where an empty one changes nothing; the password is sent
   // only over TLS with a checked certificate. The settings are the process's. False, with the
   // reason logged, when this machine has no name; the directory serves all the same.
   bool Init(bool verbose, bool prefixMatching, const std::string& user,
             const std::string& password);
   // Empty when nobody knows.
   static std::string GetAdministratorName();

   System::AuthResult Authenticate(std::string& userName, const std::string& password,
                                   Ref<AuthTokenHelper>& token) override;
   void GetDefaultPrincipal(std::string& principal, bool& isGroup) override;
   std::string NormalizeUserName(const std::string& name, bool isGroup) override;
   bool NormalizePrincipalName(const std::string& name, std::string& result) override;
   std::string GetSsoDomainName(const std::string& domain) override;
   std::string GetUserFullName(AuthTokenHelper* token) override;
   std::string GetUserFullName(const std::string& name, bool isGroup) override;
   void GetUserInfo(const std::string& name, bool isGroup, Ref<UserInfo>& info) override;
   void GetUserResult(UserInfo* info, Ref<UserResult>& result) override;
   // Local names keep their case; domains ignore that of ASCII letters.
   bool IsUserEqual(const std::string& a, const std::string& b) override;
   bool IsGroupMember(UserInfo* group, const std::string& userName,
                      AuthTokenHelper* token) override;
   std::string GetLocalDomain() override;
   // The own domain and those that it trusts, at most 15 minutes old; none in a workgroup. Throws
   // AuthException when the directory service does not answer.
   void ListDomains(std::list<std::string>& domains) override;
   void FindAllParentGroups(const std::string& a, const std::string& b,
                            std::vector<std::pair<std::string, std::string>>& groups) override;
   // Without a domain, in the accounts of this machine. AuthException when the search fails, or the
   // directory service has not answered within the time limit.
   void SearchUsers(const OptionalText& domain, const std::string& text,
                    const OptionalText& parentGroup, const OptionalText& memberUser,
                    bool exactMatch, bool findUsers, bool findGroups, uint32_t maxCount,
                    uint32_t timeLimit, std::list<Ref<UserResult>>* results) override;

private:
   void ListDomains(const Platform::Deadline& deadline, std::list<std::string>& domains);

   const std::function<int64_t()> _clock;
   Platform::Mutex _mutex;
   std::list<std::string> _domains TARVEX_GUARDED_BY(_mutex);
   int64_t _lastDomainRefresh TARVEX_GUARDED_BY(_mutex) = 0;  // 0: never
};

}  // namespace Tarvex::Authorize
