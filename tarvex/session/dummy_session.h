#pragma once

#include "tarvex/core/lockable_impl.h"
#include "tarvex/session/session_mixin.h"

namespace Tarvex {

// For callers that need a session outside the pool.
class TARVEX_API DummySession : public System::LockableObjectImpl, public SessionMixin {
protected:
   void FinalDecRef() override { NotifySessionClosed(); }
};

}  // namespace Tarvex
