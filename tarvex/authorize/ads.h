#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "tarvex/platform/identity.h"
#include "tarvex/platform/ldap.h"

// The accounts that the system knows, and the domain that this machine belongs to. What ADS_Init
// finds out and the settings are the process's own. Functions that fail log why. Any thread may
// call.
namespace Tarvex::Authorize {

void ADS_SetOptions(bool verbose, bool prefixMatching);
// With whom to ask directory services; nobody at first.
void ADS_SetCredentials(const std::string& user, const std::string& password);

// Finds out who this machine is. It belongs to the domain CORP when the names of its own directory
// service end with "dc=corp,…", and to none, a workgroup, when it has no such service. False when
// it has no name.
bool ADS_Init();
std::string ADS_GetLocalDomain();
std::string ADS_GetLocalMachine();
bool ADS_IsWorkgroup();
bool ADS_IsPrefixMatching();

// Takes "DOMAIN\name", "MACHINE\name" and "name" apart, with "/" for "\" as well. Only accounts of
// this machine have a machine.
void ADS_SplitAccountName(const std::string& name, std::string& domain, std::string& machine,
                          std::string& user);

// Users and groups can have the same name: the flag says which is meant. On failure `isUnresolved`
// says that the account may exist, since the system could not be asked.
bool ADS_LookupAccount(const std::string& name, bool isGroup, Platform::Account& account,
                       bool& isUnresolved);
// The same for a name that becomes the canonical one.
bool ADS_GetCanonicalAccountName(std::string& name, bool isGroup, bool& isUnresolved);
// A user's full name or a group's description.
bool ADS_GetAccountFullName(const std::string& name, bool isGroup, std::string& text);

// The group whose members may administer the machine, and the name of the user 0. Both are empty on
// failure.
void ADS_GetAdministratorsPrincipal(std::string& principal);
void ADS_GetAdministratorName(std::string& name);

// Whether the token's user is in the group. The user 0 is always an administrator. False when that
// cannot be told.
bool ADS_IsTokenMember(uint32_t group, const Platform::Identity& token, bool& isMember);
// Whether the system knows of the account with exactly this name that it is not in the group, or
// that there is none. The group has to be one that the system has just found: where a source is
// down, accounts seem to be in fewer groups than they are.
bool ADS_IsNoMember(uint32_t group, const std::string& userName);
bool ADS_GetTokenUserDisplayName(const Platform::Identity& token, std::string& name);

// Calls for the own domain and each that it trusts. Without a deadline, directory services have
// half a minute for each answer.
bool ADS_ListTrustedDomains(const Platform::Deadline& deadline,
                            const std::function<void(const std::string& domain)>& take);
// Connects to a domain's directory service. `base` is what its names end with. Null with the last
// error and what was wrong.
std::unique_ptr<Platform::LdapConnection> ADS_OpenDomain(const std::string& domain,
                                                         const Platform::Deadline& deadline,
                                                         std::string& base, std::string& failure);
// The text in a form that means itself in a search filter.
std::string ADS_EscapeFilterValue(const std::string& text);

void ADS_Log(const char* format, ...) __attribute__((format(printf, 1, 2)));
void ADS_LogVerbose(const char* format, ...) __attribute__((format(printf, 1, 2)));

}  // namespace Tarvex::Authorize
