/*
 * Decides whether a local peer may use something, by matching its user against a list of groups in
 * which denials come first.
 */
#include "tarvex/stream/security_descriptor.h"

namespace Tarvex::System {

namespace {

// Whom the system names so has an account that it cannot tell: that of another container, say.
constexpr uint32_t kUnknownUser = 65534;

// A user is either anonymous or both interactive and authenticated, and nobody is from the
// network, as peers are local.
bool IsMember(const Platform::Identity& peer, WellKnownSid sid) {
   switch (sid) {
      case kSidNetwork:
         return false;
      case kSidInteractive:
      case kSidAuthenticatedUsers:
         return peer.user != kUnknownUser;
      case kSidAnonymous:
         return peer.user == kUnknownUser;
      case kSidLocalSystem:
         // The user this thread acts as counts as the system, so a server without root admits its
         // own user.
         return peer.IsAdministrator() || peer.user == Platform::GetThreadIdentity().user;
      case kSidAdministrators:
         return peer.IsAdministrator();
   }
   return false;
}

}  // namespace

bool SecurityDescriptor::Allows(const Platform::Identity& peer) const {
   for (const Entry& entry : _entries) {
      if (IsMember(peer, entry.sid)) {
         return entry.isAllowed;
      }
   }
   return false;
}

// A peer that fits both lists is denied, whatever the order of the Add calls.
SecurityDescriptor SecurityDescriptorBuilder::Build() const {
   std::vector<SecurityDescriptor::Entry> entries = _denied;
   entries.insert(entries.end(), _allowed.begin(), _allowed.end());
   return SecurityDescriptor(std::move(entries));
}

}  // namespace Tarvex::System
