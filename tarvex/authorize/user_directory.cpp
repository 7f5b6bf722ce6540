#include "tarvex/authorize/user_directory.h"

#include "tarvex/core/app.h"

namespace Tarvex::Authorize {

namespace {

using Service::Logger;

void Trace(const char* text) {
   Service::App* const app = Service::GetApp();
   Logger* const logger = app ? app->GetLogger() : nullptr;
   Service::LogTo(logger ? logger : Service::GetDefaultLoggerSafe(), Logger::kTrivia, text);
}

const Platform::Identity* GetIdentity(System::AuthTokenHelper* token) {
   return static_cast<const Platform::Identity*>(token->GetToken());
}

}  // namespace

bool IsTokenPreferred(System::AuthTokenHelper* newToken, System::AuthTokenHelper* oldToken) {
   Trace("[IsTokenPreferred]");
   if (!oldToken) {
      Trace("[IsTokenPreferred] The new token was preferred.");
      return newToken != nullptr;
   }
   if (!newToken) {
      Trace("[IsTokenPreferred] The old token was preferred.");
      return false;
   }
   const Platform::Identity* const old = GetIdentity(oldToken);
   if (!old) {
      return true;
   }
   const Platform::Identity* const fresh = GetIdentity(newToken);
   return fresh && !fresh->isFromPeer && old->isFromPeer;
}

}  // namespace Tarvex::Authorize
