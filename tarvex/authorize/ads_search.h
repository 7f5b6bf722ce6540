#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "tarvex/platform/deadline.h"

namespace Tarvex::Authorize {

struct ADS_SearchRequest {
   std::string domain;  // empty: the accounts of this machine
   std::string text;    // empty: everybody
   bool findUsers;
   bool findGroups;
   uint32_t maxCount;  // 0: no limit
   Platform::Deadline deadline{};
};

// The full name is a group's description; either may be empty.
using ADS_Found =
      std::function<void(const std::string& account, const std::string& fullName, bool isUser)>;

// Finds the users and groups whose name, full name or description holds the text, or begins with it
// in a domain when ADS_SetOptions says so. Stops without an error at either limit. False, with the
// reason logged, when the search fails or the directory service does not answer; `found` has then
// been called for what came before.
bool GetDomainUserGroups(const ADS_SearchRequest& request, const ADS_Found& found);

// The parts of GetDomainUserGroups. The match mode is 0 for the beginning of a name, 2 for any
// part.
std::string ADS_MakeSearchTerm(const std::string& text, int matchMode);
std::string ADS_BuildSearchFilter(const std::string& text, int matchMode, bool findUsers,
                                  bool findGroups);
bool ADS_EnumerateDomainObjects(const ADS_SearchRequest& request, const ADS_Found& found);

}  // namespace Tarvex::Authorize
