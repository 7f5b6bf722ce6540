#include "tarvex/session/impersonation_manager.h"

#include <atomic>
#include <typeinfo>
#include <utility>

#include "tarvex/core/exception.h"
#include "tarvex/core/logger.h"
#include "tarvex/core/system_factory.h"
#include "tarvex/platform/mutex.h"
#include "tarvex/session/session_log_id.h"

namespace Tarvex::Impersonate {

namespace {

using Service::LogDefault;
using Service::Logger;

constexpr char kContext[] = "ImpersonationContext";

struct Identity {
   std::string userName;
   Ref<System::AuthTokenHelper> token;
};

// What a session that has an identity holds.
class ImpersonateSessionObject : public ObjectImpl, public virtual SessionObject {
public:
   explicit ImpersonateSessionObject(const Identity& identity) : _identity(identity) {}

   void SessionClosed() override {}
   void GetStats(PerfCounter::LwStatsBuilder&) override {}

   Identity GetIdentity() const {
      const Platform::MutexLock lock(_mutex);
      return _identity;
   }
   void SetIdentity(Identity identity) {
      const Platform::MutexLock lock(_mutex);
      std::swap(_identity, identity);
   }

private:
   mutable Platform::Mutex _mutex;
   Identity _identity TARVEX_GUARDED_BY(_mutex);
};

class ImpersonateManagerImpl : public ObjectImpl, public virtual ImpersonateManager {
public:
   ImpersonateManagerImpl() { System::GetSystemFactorySafe()->CreateImpersonator(_impersonator); }

   void StartImpersonating(Session* session, const std::string& userName,
                           const Ref<System::AuthTokenHelper>& token) override {
      GetImpersonateManager();
      CheckSession(session);
      if (!token) {
         throw InvalidArgumentException("The token is null");
      }
      SetIdentity(session, {userName, token});
      LogDefault(Logger::kInfo, "Impersonating user %1 in session %2", userName,
                 SessionLogId(session->GetId()));
   }

   void StopImpersonating(Session* session) override {
      if (!session) {
         return;
      }
      session->SetObject(kContext, nullptr);
      LogDefault(Logger::kInfo, "Stopped impersonating in session %1",
                 SessionLogId(session->GetId()));
   }

   bool IsSessionImpersonating(Session* session) override {
      Ref<SessionObject> object;
      if (session) {
         session->LookupObject(kContext, object);
      }
      return object != nullptr;
   }

   bool ImpersonateSession(Session* session) override {
      CheckSession(session);
      Ref<SessionObject> object;
      session->LookupObject(kContext, object);
      if (!object) {
         return false;
      }
      const auto* const context = dynamic_cast<ImpersonateSessionObject*>(object.Get());
      if (!context) {
         ThrowTypeMismatchException(typeid(ImpersonateSessionObject), typeid(*object));
      }
      const Identity identity = context->GetIdentity();
      return _impersonator->Impersonate(identity.userName, identity.token.Get());
   }

   bool RevertImpersonation() override { return _impersonator->Revert(); }
   std::string GetCurrentUserName() override { return _impersonator->GetCurrentUserName(); }

private:
   static void CheckSession(const Session* session) {
      if (!session) {
         throw InvalidArgumentException("The session is null");
      }
   }

   // Never without one in between: a request that came then would have the rights of the server.
   static void SetIdentity(Session* session, const Identity& identity) {
      while (true) {
         Ref<SessionObject> object;
         session->LookupObject(kContext, object);
         if (auto* const context = dynamic_cast<ImpersonateSessionObject*>(object.Get())) {
            return context->SetIdentity(identity);
         }
         if (object) {
            session->SetObject(kContext, nullptr);
         }
         try {
            return session->SetObject(kContext, MakeRef<ImpersonateSessionObject>(identity).Get());
         } catch (const AlreadyExistsException&) {  // another thread was faster
         }
      }
   }

   Ref<System::Impersonator> _impersonator;
};

constinit std::atomic<ImpersonateManager*> current{nullptr};

// Keeps the manager that was made last, also after Shutdown.
Ref<ImpersonateManager>& Kept() {
   static auto& kept = *new Ref<ImpersonateManager>;
   return kept;
}

}  // namespace

void Init() {
   if (current) {
      throw AlreadyInitializedException();
   }
   Kept() = MakeRef<ImpersonateManagerImpl>();
   current = Kept().Get();
}

void Shutdown() {
   current = nullptr;
}

bool IsImpersonating() {
   return current != nullptr;
}

ImpersonateManager* GetImpersonateManager() {
   ImpersonateManager* const manager = current;
   if (!manager) {
      LogDefault(Logger::kError, "Impersonation not initialized");
      throw NotInitializedException("impersonation not initialized");
   }
   return manager;
}

}  // namespace Tarvex::Impersonate
