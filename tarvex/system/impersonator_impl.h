#pragma once

#include <string>

#include "tarvex/system/impersonator.h"

namespace Tarvex::System {

// Refusals by the system are SystemExceptions.
class ImpersonatorWin32 : public ObjectImpl, public virtual Impersonator {
public:
   bool Impersonate(const std::string& userName, AuthTokenHelper* token) override;
   bool Revert() override;
   std::string GetCurrentUserName() override;
};

}  // namespace Tarvex::System
