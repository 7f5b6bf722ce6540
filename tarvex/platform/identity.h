#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "tarvex/api.h"

// Users and groups as the system knows them.
namespace Tarvex::Platform {

struct Identity {
   uint32_t user;
   uint32_t group;
   std::vector<uint32_t> groups;
   bool isFromPeer = false;  // read from a connection, not made by a logon
   std::string name{};       // canonical; only FindAccount sets it

   bool IsAdministrator() const { return user == 0; }
   TARVEX_API bool IsMember(uint32_t wanted) const;
};

// As whom the calling thread acts now.
TARVEX_API Identity GetThreadIdentity();

// What the system's databases say of a user or a group.
struct Account {
   std::string name;      // canonical: as its source spells it, "DOMAIN\\name" for other domains
   std::string fullName;  // empty for groups
   uint32_t id;
};

// Each fails with kErrorNoneMapped only when it is certain that there is no such account. Any other
// error means that a source could not be asked.
TARVEX_API bool FindUser(const std::string& name, Account& user);
TARVEX_API bool FindUser(uint32_t id, Account& user);
TARVEX_API bool FindGroup(const std::string& name, Account& group);
TARVEX_API bool GetUserName(uint32_t user, std::string& name);
TARVEX_API bool GetUserHome(uint32_t user, std::string& path);
// The user with the groups that a logon gives. May take its time, and the pool starts no other
// worker meanwhile, so call it on a thread of its own.
TARVEX_API bool FindAccount(const std::string& name, Identity& identity);

// Calls `take` for each account of this machine alone, until that returns false. Other sources can
// have millions. False when a list cannot be read.
TARVEX_API bool ListLocalUsers(const std::function<bool(const Account& user)>& take);
TARVEX_API bool ListLocalGroups(const std::function<bool(const Account& group)>& take);

}  // namespace Tarvex::Platform
