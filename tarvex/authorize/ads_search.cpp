#include "tarvex/authorize/ads_search.h"

#include <algorithm>
#include <chrono>

#include "tarvex/authorize/ads.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/platform/error.h"

namespace Tarvex::Authorize {

namespace {

constexpr char kUserClass[] = "(objectClass=user)(objectCategory=person)";
// Not made by the system; a security group; global, local or universal.
constexpr char kGroupClass[] =
      "(objectClass=group)(objectCategory=group)(!(groupType:1.2.840.113556.1.4.803:=1))"
      "(groupType:1.2.840.113556.1.4.803:=2147483648)(groupType:1.2.840.113556.1.4.804:=14)";
// Whoever asks for everything gets distribution groups, too.
constexpr char kAnyGroupClass[] =
      "(objectClass=group)(objectCategory=group)(!(groupType:1.2.840.113556.1.4.803:=1))"
      "(groupType:1.2.840.113556.1.4.804:=14)";

// Passes on what is found until a limit is reached.
class Limits {
public:
   Limits(const ADS_SearchRequest& request, const ADS_Found& found)
         : _request(request), _found(found) {}

   void Report(const std::string& account, const std::string& fullName, bool isUser) {
      ADS_LogVerbose("Found %s <%s> (%s)", account.c_str(), fullName.c_str(),
                     isUser ? "user" : "group");
      _found(account, fullName, isUser);
      ++_count;
   }
   bool HaveFound() const { return _count != 0; }
   bool AreReached() const {
      return _request.deadline.IsOver() || (_request.maxCount != 0 && _count >= _request.maxCount);
   }

private:
   const ADS_SearchRequest& _request;
   const ADS_Found& _found;
   uint32_t _count = 0;
};

// 0 when there is no limit.
uint32_t GetSecondsLeft(const Platform::Deadline& deadline) {
   return std::chrono::ceil<std::chrono::seconds>(deadline.GetLeft()).count();
}

void ADS_ToLower(std::string& text) {
   std::transform(text.begin(), text.end(), text.begin(), Ascii_ToLower);
}

std::string BuildFilter(const std::string& term, bool findUsers, const char* groupClass) {
   const auto match = [&](const char* classes, const char* attribute) {
      return std::string("(&") + classes + '(' + attribute + '=' + term + "))";
   };
   std::string filter = "(|";
   if (findUsers) {
      filter += match(kUserClass, "sAMAccountName") + match(kUserClass, "displayName");
   }
   if (groupClass) {
      filter += match(groupClass, "name") + match(groupClass, "description");
   }
   return filter + ')';
}

// Why a domain's directory service does not serve, in the words that administrators look for.
void LogConnectFailure(const std::string& failure) {
   switch (Platform::GetLastError()) {
      case Platform::kErrorServerDown:
         ADS_Log("The LDAP server is not responding");
         break;
      case Platform::kErrorLocalError:
         ADS_Log("Local error connecting to LDAP.  Check system clock synchronization.");
         break;
      case Platform::kErrorLogonFailure:
         ADS_Log("Failed to login to a domain controller to perform search.");
         ADS_Log("Check domain trust health.");
         break;
      default:
         ADS_Log("Unknown error contacting LDAP server. (0x%x)", Platform::GetLastError());
   }
   ADS_Log("%s", failure.c_str());
}

bool ReadEntry(const Platform::LdapConnection::Entry& entry, Limits& limits) {
   const auto& [names, classes, displayNames, descriptions] =
         std::tie(entry[0], entry[1], entry[2], entry[3]);
   if (names.empty()) {
      ADS_Log("Failed to get sAMAccountName");
      return false;
   }
   if (classes.empty()) {
      ADS_Log("Failed to get objectclass");
      return false;
   }
   // More specific classes follow; who is neither counts as a user.
   const auto kind = std::find_if(classes.begin(), classes.end(), [](const std::string& name) {
      return name == "user" || name == "group";
   });
   const bool isUser = kind == classes.end() || *kind == "user";
   const auto& texts = isUser ? displayNames : descriptions;
   limits.Report(names.front(), texts.empty() ? "" : texts.front(), isUser);
   return true;
}

bool SearchDomain(const ADS_SearchRequest& request, const std::string& filter,
                  const ADS_Found& found) {
   Limits limits(request, found);
   std::string base;
   std::string failure;
   const WaitScope wait;
   const auto connection = ADS_OpenDomain(request.domain, request.deadline, base, failure);
   if (!connection) {
      LogConnectFailure(failure);
      return false;
   }
   ADS_LogVerbose("Filter: %s", filter.c_str());
   bool isReadable = true;
   const auto take = [&](const Platform::LdapConnection::Entry& entry) {
      isReadable = ReadEntry(entry, limits);
      return isReadable && !limits.AreReached();
   };
   // A server that has answered until the time was up has not failed. It counts whole seconds.
   const auto isAtDeadline = [&] {
      return Platform::Deadline::Clock::now() + std::chrono::seconds(1) >=
                   request.deadline.GetEnd() &&
             (Platform::GetLastError() == Platform::kErrorTimeout || limits.HaveFound());
   };
   if (!connection->Search(
             {base, filter, {"sAMAccountName", "objectClass", "displayName", "description"}}, take,
             failure) &&
       !isAtDeadline()) {
      ADS_Log("Failed to retreive search results: %s: %s", "LDAP", failure.c_str());
      return false;
   }
   return isReadable;
}

}  // namespace

std::string ADS_MakeSearchTerm(const std::string& text, int matchMode) {
   const std::string escaped = ADS_EscapeFilterValue(text);
   switch (matchMode) {
      case 0:
         return escaped + '*';
      case 2:
         return escaped.empty() ? "*" : '*' + escaped + '*';
      default:
         return escaped;
   }
}

std::string ADS_BuildSearchFilter(const std::string& text, int matchMode, bool findUsers,
                                  bool findGroups) {
   const std::string term = ADS_MakeSearchTerm(text, matchMode);
   return term.empty() || !(findUsers || findGroups)
                ? ""
                : BuildFilter(term, findUsers, findGroups ? kGroupClass : nullptr);
}

bool GetDomainUserGroups(const ADS_SearchRequest& request, const ADS_Found& found) {
   ADS_LogVerbose("GetDomainUserGroups invoked domain=%s, searchStr=%s, maxFetch=%u, timeout=%u",
                  request.domain.c_str(), request.text.c_str(), request.maxCount,
                  GetSecondsLeft(request.deadline));
   if (request.domain.empty() || request.text.empty()) {
      return ADS_EnumerateDomainObjects(request, found);
   }
   const bool isPrefix = ADS_IsPrefixMatching();
   ADS_LogVerbose("prefixMatching=%s", isPrefix ? "true" : "false");
   const std::string filter = ADS_BuildSearchFilter(request.text, isPrefix ? 0 : 2,
                                                    request.findUsers, request.findGroups);
   return filter.empty() || SearchDomain(request, filter, found);
}

bool ADS_EnumerateDomainObjects(const ADS_SearchRequest& request, const ADS_Found& found) {
   if (!request.findUsers && !request.findGroups) {
      return true;
   }
   if (!request.domain.empty()) {
      return SearchDomain(
            request,
            BuildFilter("*", request.findUsers, request.findGroups ? kAnyGroupClass : nullptr),
            found);
   }
   Limits limits(request, found);
   std::string text = request.text;
   ADS_ToLower(text);
   const auto takeAs = [&](bool isUser) {
      return [&, isUser](const Platform::Account& account) {
         for (std::string name : {account.name, account.fullName}) {
            ADS_ToLower(name);
            if (name.find(text) != name.npos) {
               limits.Report(account.name, account.fullName, isUser);
               break;
            }
         }
         return !limits.AreReached();
      };
   };
   if ((request.findUsers && !Platform::ListLocalUsers(takeAs(true))) ||
       (request.findGroups && !limits.AreReached() && !Platform::ListLocalGroups(takeAs(false)))) {
      ADS_Log("Enumerate failed (0x%x)", Platform::GetLastError());
      return false;
   }
   return true;
}

}  // namespace Tarvex::Authorize
