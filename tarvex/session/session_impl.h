#pragma once

#include <string>

#include "tarvex/core/lockable_impl.h"
#include "tarvex/session/session_mixin.h"

namespace Tarvex {

// A session of the application's pool; of none when there is no application.
class SessionImpl : public System::LockableObjectImpl, public SessionMixin {
public:
   SessionImpl(const std::string& id, int64_t idleTimeout);

protected:
   void FinalDecRef() override { NotifySessionClosed(); }
};

}  // namespace Tarvex
