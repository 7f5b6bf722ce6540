#include "tarvex/system/impersonation_end.h"

#include <cstdlib>

#include "tarvex/core/logger.h"
#include "tarvex/platform/impersonation.h"

namespace Tarvex::System {

using Service::Logger;

ImpersonationEnd::ImpersonationEnd() : _isOuter(Platform::IsImpersonating()) {}

ImpersonationEnd::~ImpersonationEnd() {
   if (_isOuter || !Platform::IsImpersonating()) {
      return;
   }
   const uint32_t user = Platform::GetThreadIdentity().user;
   if (!Platform::StopImpersonating()) {
      abort();  // nobody else's work may run with the user's rights
   }
   Service::LogDefault(Logger::kError,
                       "A callback has ended while it impersonated the user with the number %1. "
                       "Its thread is the process itself again",
                       user);
}

}  // namespace Tarvex::System
