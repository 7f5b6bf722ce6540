#include "tarvex/authorize/ads.h"

#include <algorithm>
#include <cstdarg>

#include "tarvex/lib/memory/secret.h"
#include "tarvex/lib/report/report.h"
#include "tarvex/lib/report/wait_scope.h"
#include "tarvex/lib/string/ascii.h"
#include "tarvex/lib/string/str.h"
#include "tarvex/platform/error.h"
#include "tarvex/platform/host.h"
#include "tarvex/platform/mutex.h"

namespace Tarvex::Authorize {

namespace {

using Platform::Account;
using Platform::GetLastError;
using Platform::LdapConnection;

constexpr char kAdministrators[] = "sudo";

struct State {
   std::string localDomain;
   std::string localMachine;
   std::string base;  // what the names of the domain's directory service end with
   bool isWorkgroup = false;
   bool verbose = false;
   bool prefixMatching = false;
   std::string bindUser;
   SecretBytes bindPassword;  // with its NUL
};

constinit Platform::Mutex stateMutex;
State& LockedState() TARVEX_REQUIRES(stateMutex) {
   static State& state = *new State;
   return state;
}

State GetState() {
   const Platform::MutexLock lock(stateMutex);
   return LockedState();
}

void LogText(const char* format, va_list arguments) {
   char text[4096];
   Str_Vsnprintf(text, sizeof text, format, arguments);
   Log("[ADS] %s\n", text);
}

// The value of the first "dc" in a name like "ou=people,dc=corp,dc=example".
std::string GetDomainPart(const std::string& base) {
   for (size_t start = 0; start < base.size();) {
      const size_t end = std::min(base.find(',', start), base.size());
      const size_t name = std::min(base.find_first_not_of(' ', start), end);
      if (Ascii_EqualIgnoringCase(base.substr(name, 3), "dc=")) {
         return base.substr(name + 3, end - name - 3);
      }
      start = end + 1;
   }
   return "";
}

// "corp.example" has its names below "dc=corp,dc=example".
std::string GetBaseOfHost(const std::string& host) {
   std::string base = "dc=";
   for (const char c : host) {
      base += c == '.' ? ",dc=" : std::string(1, c);
   }
   return base;
}

bool IsHostName(const std::string& name) {
   return !name.empty() && std::all_of(name.begin(), name.end(), [](char c) {
      return Ascii_IsLetter(c) || Ascii_IsDigit(c) || c == '.' || c == '-';
   });
}

std::unique_ptr<LdapConnection> Open(const State& state, const std::string& uri,
                                     const Platform::Deadline& deadline, std::string& failure) {
   return LdapConnection::Open(
         {.uri = uri,
          .user = state.bindUser,
          .password = reinterpret_cast<const char*>(state.bindPassword.data()),
          .deadline = deadline},
         failure);
}

const std::string& FirstOf(const std::vector<std::string>& values) {
   static const std::string none;
   return values.empty() ? none : values.front();
}

}  // namespace

void ADS_Log(const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   LogText(format, arguments);
   va_end(arguments);
}

void ADS_LogVerbose(const char* format, ...) {
   {
      const Platform::MutexLock lock(stateMutex);
      if (!LockedState().verbose) {
         return;
      }
   }
   va_list arguments;
   va_start(arguments, format);
   LogText(format, arguments);
   va_end(arguments);
}

// --- This machine ---

void ADS_SetOptions(bool verbose, bool prefixMatching) {
   const Platform::MutexLock lock(stateMutex);
   LockedState().verbose = verbose;
   LockedState().prefixMatching = prefixMatching;
}

void ADS_SetCredentials(const std::string& user, const std::string& password) {
   const Platform::MutexLock lock(stateMutex);
   LockedState().bindUser = user;
   LockedState().bindPassword =
         SecretBytes(password.c_str(), password.c_str() + password.size() + 1);
}

bool ADS_Init() {
   const std::string machine = Platform::GetHostName();
   if (machine.empty()) {
      ADS_Log("Failed to get host in ACE initialization");
      return false;
   }
   const std::string base = Platform::GetLdapBase();
   std::string domain = GetDomainPart(base);
   std::transform(domain.begin(), domain.end(), domain.begin(), Ascii_ToUpper);
   {
      const Platform::MutexLock lock(stateMutex);
      LockedState().localMachine = machine;
      LockedState().localDomain = domain;
      LockedState().base = base;
      LockedState().isWorkgroup = domain.empty();
   }
   ADS_Log("Local Domain : %s", domain.c_str());
   ADS_Log("IsWorkgroup: %s", domain.empty() ? "Yes" : "No");
   ADS_Log("Local Machine: %s", machine.c_str());
   return true;
}

std::string ADS_GetLocalDomain() {
   return GetState().localDomain;
}

std::string ADS_GetLocalMachine() {
   return GetState().localMachine;
}

bool ADS_IsWorkgroup() {
   return GetState().isWorkgroup;
}

bool ADS_IsPrefixMatching() {
   return GetState().prefixMatching;
}

// --- Names ---

void ADS_SplitAccountName(const std::string& name, std::string& domain, std::string& machine,
                          std::string& user) {
   constexpr std::string_view kProvider = "WinNT:\\\\";
   const State state = GetState();
   std::string rest = name;
   std::replace(rest.begin(), rest.end(), '/', '\\');
   if (rest.starts_with(kProvider)) {
      rest.erase(0, kProvider.size());
   }
   const size_t backslash = rest.find('\\');
   const std::string first = rest.substr(0, backslash);
   if (backslash == rest.npos || first == "." ||
       Ascii_EqualIgnoringCase(first, state.localMachine)) {
      domain = state.localDomain;
      machine = state.localMachine;
   } else {
      domain = first;
      machine.clear();
   }
   if (backslash != rest.npos) {
      rest.erase(0, backslash + 1);
      rest.erase(0, rest.find('\\') + 1);
   }
   user = rest;
}

namespace {

// A name as the system's databases take it.
std::string GetSystemName(const std::string& name, std::string& domain, bool& isLocal) {
   std::string machine;
   std::string user;
   ADS_SplitAccountName(name, domain, machine, user);
   isLocal = !machine.empty() || domain.empty();
   return isLocal ? user : domain + '\\' + user;
}

}  // namespace

bool ADS_LookupAccount(const std::string& name, bool isGroup, Account& account,
                       bool& isUnresolved) {
   const WaitScope wait;
   std::string domain;
   bool isLocal;
   const std::string systemName = GetSystemName(name, domain, isLocal);
   if (isGroup ? !Platform::FindGroup(systemName, account)
               : !Platform::FindUser(systemName, account)) {
      const int32_t error = GetLastError();
      ADS_Log("Failed to lookup account %s  (err: %d, [%d, %d])", name.c_str(), error,
              static_cast<int>(sizeof account.id), static_cast<int>(domain.size()));
      isUnresolved = error != Platform::kErrorNoneMapped;
      return false;
   }
   isUnresolved = false;
   // Some sources answer for the accounts of another place.
   const size_t backslash = account.name.find('\\');
   if (backslash != account.name.npos) {
      const std::string found = account.name.substr(0, backslash);
      if (isLocal) {
         ADS_Log("Account %s found, but not local", name.c_str());
         return false;
      }
      if (!Ascii_EqualIgnoringCase(found, domain)) {
         ADS_Log("Account %s found, but not on domain %s", name.c_str(), domain.c_str());
         return false;
      }
   }
   return true;
}

bool ADS_GetCanonicalAccountName(std::string& name, bool isGroup, bool& isUnresolved) {
   Account account;
   if (!ADS_LookupAccount(name, isGroup, account, isUnresolved)) {
      return false;
   }
   name = account.name;
   return true;
}

bool ADS_GetAccountFullName(const std::string& name, bool isGroup, std::string& text) {
   text.clear();
   Account account;
   bool isUnresolved;
   if (!ADS_LookupAccount(name, isGroup, account, isUnresolved)) {
      return false;
   }
   text = account.fullName;
   const size_t backslash = account.name.find('\\');
   if (!isGroup || backslash == account.name.npos) {
      return true;
   }
   // Only a domain's directory service has descriptions of groups.
   std::string base;
   std::string failure;
   const WaitScope wait;
   const auto connection = ADS_OpenDomain(account.name.substr(0, backslash), {}, base, failure);
   const std::string group = ADS_EscapeFilterValue(account.name.substr(backslash + 1));
   const auto take = [&](const LdapConnection::Entry& entry) {
      text = FirstOf(entry[0]);
      return false;
   };
   if (!connection ||
       !connection->Search(
             {base, "(&(objectClass=group)(sAMAccountName=" + group + "))", {"description"}}, take,
             failure)) {
      ADS_Log("Failed to get group description");
      ADS_Log("Get user object failed (0x%x): %s", GetLastError(), failure.c_str());
      return false;
   }
   return true;
}

// --- Administrators and tokens ---

void ADS_GetAdministratorsPrincipal(std::string& principal) {
   Account group;
   if (Platform::FindGroup(kAdministrators, group)) {
      principal = group.name;
   } else {
      ADS_Log("Failed to look up Administrators SID: %d", GetLastError());
      principal.clear();
   }
}

void ADS_GetAdministratorName(std::string& name) {
   if (!Platform::GetUserName(0, name)) {
      ADS_Log("Failed to look up the Administrator SID: %d", GetLastError());
      name.clear();
   }
}

bool ADS_IsTokenMember(uint32_t group, const Platform::Identity& token, bool& isMember) {
   isMember = token.IsMember(group);
   Account administrators;
   if (isMember || !token.IsAdministrator()) {
      return true;
   }
   if (!Platform::FindGroup(kAdministrators, administrators)) {
      ADS_Log("Check token failed: %d", GetLastError());
      return GetLastError() == Platform::kErrorNoneMapped;
   }
   isMember = administrators.id == group;
   return true;
}

bool ADS_IsNoMember(uint32_t group, const std::string& userName) {
   std::string domain;
   bool isLocal;
   Platform::Identity identity;
   const WaitScope wait;
   if (!Platform::FindAccount(GetSystemName(userName, domain, isLocal), identity)) {
      return GetLastError() == Platform::kErrorNoneMapped;
   }
   bool isMember = false;
   return identity.name == userName && ADS_IsTokenMember(group, identity, isMember) && !isMember;
}

bool ADS_GetTokenUserDisplayName(const Platform::Identity& token, std::string& name) {
   Account user;
   if (!Platform::FindUser(token.user, user)) {
      ADS_Log("Get user name failed: %d", GetLastError());
      return false;
   }
   name = user.fullName;
   return true;
}

// --- Domains ---

std::string ADS_EscapeFilterValue(const std::string& text) {
   std::string escaped;
   for (const char c : text) {
      if (c == '\0') {
         escaped += "\\00";  // the filter ends at the first NUL
         continue;
      }
      if (c == '(' || c == ')' || c == '*' || c == '\\') {
         escaped += '\\';
      }
      escaped += c;
   }
   return escaped;
}

bool ADS_ListTrustedDomains(const Platform::Deadline& deadline,
                            const std::function<void(const std::string& domain)>& take) {
   const State state = GetState();
   if (state.isWorkgroup) {
      return true;
   }
   std::string failure;
   bool isOwnListed = false;
   const WaitScope wait;
   const auto connection = Open(state, "", deadline, failure);
   const auto takeEntry = [&](const LdapConnection::Entry& entry) {
      const std::string& domain = FirstOf(entry[0]);
      if (!domain.empty()) {
         take(domain);
         isOwnListed |= domain == state.localDomain;
      }
      return true;
   };
   if (!connection || !connection->Search({state.base, "(objectClass=trustedDomain)", {"flatName"}},
                                          takeEntry, failure)) {
      ADS_Log("Failed to retrieve trusted domains (0x%x): %s", GetLastError(), failure.c_str());
      return false;
   }
   if (!isOwnListed) {
      take(state.localDomain);
   }
   return true;
}

std::unique_ptr<LdapConnection> ADS_OpenDomain(const std::string& domain,
                                               const Platform::Deadline& deadline,
                                               std::string& base, std::string& failure) {
   const State state = GetState();
   const WaitScope wait;
   auto connection = Open(state, "", deadline, failure);
   base = state.base;
   if (!connection || Ascii_EqualIgnoringCase(domain, state.localDomain)) {
      return connection;
   }
   std::string partner;
   const auto take = [&](const LdapConnection::Entry& entry) {
      partner = FirstOf(entry[0]);
      return false;
   };
   if (!connection->Search(
             {state.base,
              "(&(objectClass=trustedDomain)(flatName=" + ADS_EscapeFilterValue(domain) + "))",
              {"trustPartner"}},
             take, failure)) {
      return nullptr;
   }
   // It becomes part of an address.
   if (!IsHostName(partner)) {
      failure = "no address is known for domain " + domain;
      Platform::Fail(Platform::kErrorHostNotFound);
      return nullptr;
   }
   base = GetBaseOfHost(partner);
   return Open(state, "ldap://" + partner, deadline, failure);
}

}  // namespace Tarvex::Authorize
