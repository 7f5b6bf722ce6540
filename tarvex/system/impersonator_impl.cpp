#include "tarvex/system/impersonator_impl.h"

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"
#include "tarvex/platform/identity.h"
#include "tarvex/platform/impersonation.h"

namespace Tarvex::System {

bool ImpersonatorWin32::Impersonate(const std::string& userName, AuthTokenHelper* token) {
   const auto& user = *static_cast<const Platform::Identity*>(token->GetToken());
   if (Platform::IsImpersonating()) {
      if (Platform::GetThreadIdentity().user != user.user) {
         Service::LogDefault(Service::Logger::kError,
                             "Trying to impersonate %1 while impersonating a different user",
                             userName);
      }
      return false;
   }
   if (!Platform::Impersonate(user)) {
      throw SystemException();
   }
   return true;
}

bool ImpersonatorWin32::Revert() {
   if (!Platform::IsImpersonating()) {
      return false;
   }
   if (!Platform::StopImpersonating()) {
      throw SystemException();
   }
   return true;
}

std::string ImpersonatorWin32::GetCurrentUserName() {
   std::string name;
   if (!Platform::GetUserName(Platform::GetThreadIdentity().user, name)) {
      throw SystemException();
   }
   return name;
}

}  // namespace Tarvex::System
