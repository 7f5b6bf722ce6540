#pragma once

#include <cstdint>
#include <vector>

#include "tarvex/platform/identity.h"

namespace Tarvex::System {

// The well-known groups of the service model, by their last numbers, as far as they mean something
// here.
enum WellKnownSid : uint32_t {
   kSidNetwork = 2,
   kSidInteractive = 4,
   kSidAnonymous = 7,
   kSidAuthenticatedUsers = 11,
   kSidLocalSystem = 18,
   kSidAdministrators = 544,
};

// Who may use something of this process: a plain list, of which the first entry that fits decides.
// Whom none fits may not.
class SecurityDescriptor {
public:
   struct Entry {
      WellKnownSid sid;
      bool isAllowed;
   };

   explicit SecurityDescriptor(std::vector<Entry> entries) : _entries(std::move(entries)) {}

   // For somebody on this machine.
   bool Allows(const Platform::Identity& peer) const;

private:
   std::vector<Entry> _entries;
};

class SecurityDescriptorBuilder {
public:
   void AddAllowedSid(WellKnownSid sid) { _allowed.push_back({sid, true}); }
   void AddDeniedSid(WellKnownSid sid) { _denied.push_back({sid, false}); }
   // Denials come first.
   SecurityDescriptor Build() const;

private:
   std::vector<SecurityDescriptor::Entry> _allowed;
   std::vector<SecurityDescriptor::Entry> _denied;
};

}  // namespace Tarvex::System
