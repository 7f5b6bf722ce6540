#include "tarvex/session/session_impl.h"

#include "tarvex/core/app.h"
#include "tarvex/core/string_util.h"

namespace Tarvex {

namespace {

SessionPool* GetAppsPool() {
   Service::App* const app = Service::GetApp();
   return app ? app->GetSessionPool() : nullptr;
}

}  // namespace

SessionImpl::SessionImpl(const std::string& id, int64_t idleTimeout)
      : SessionMixin(GetAppsPool(), id, idleTimeout) {}

const std::string& CreateNamedSession(const std::string& id, int64_t idleTimeout,
                                      Ref<Session>& session) {
   session = new SessionImpl(id, idleTimeout);
   return session->GetId();
}

const std::string& CreateSession(int64_t idleTimeout, Ref<Session>& session) {
   return CreateNamedSession(StringUtil::GenerateUuid(), idleTimeout, session);
}

}  // namespace Tarvex
