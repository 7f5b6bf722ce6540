#pragma once

#include <cstdint>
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

   bool IsAdministrator() const { return user == 0; }
   TARVEX_API bool IsMember(uint32_t wanted) const;
};

// As whom the calling thread acts now.
TARVEX_API Identity GetThreadIdentity();

// Each fails with error 1332 when there is no such account.
TARVEX_API bool GetUserName(uint32_t user, std::string& name);
TARVEX_API bool GetUserHome(uint32_t user, std::string& path);
// The user with the groups that a logon gives.
TARVEX_API bool FindAccount(const std::string& name, Identity& identity);
TARVEX_API bool FindGroup(const std::string& name, uint32_t& group);

}  // namespace Tarvex::Platform
