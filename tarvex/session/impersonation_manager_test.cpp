#include "tarvex/session/impersonation_manager.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "tarvex/core/exception.h"
#include "tarvex/session/dummy_session.h"

using namespace Tarvex;

namespace {

struct Token : ObjectImpl, virtual System::AuthTokenHelper {
   void* GetToken() override { return nullptr; }
};

}  // namespace

// A request that found no identity would be served with the rights of the server itself.
TEST(ImpersonationManager, GivesASessionAnotherIdentityWithoutAGap) {
   Impersonate::Init();
   Impersonate::ImpersonateManager* const manager = Impersonate::GetImpersonateManager();
   const Ref<Session> session = MakeRef<DummySession>();
   const Ref<System::AuthTokenHelper> token = MakeRef<Token>();
   EXPECT_THROW(manager->StartImpersonating(session.Get(), "none", nullptr),
                InvalidArgumentException);
   EXPECT_THROW((void)manager->ImpersonateSession(nullptr), InvalidArgumentException);
   EXPECT_FALSE(manager->ImpersonateSession(session.Get()));
   manager->StartImpersonating(session.Get(), "first", token);
   std::atomic<int> running{2};
   std::thread starters[2];
   for (std::thread& starter : starters) {
      starter = std::thread([&] {
         for (int i = 0; i < 500; ++i) {
            EXPECT_NO_THROW(manager->StartImpersonating(session.Get(), "second", token));
         }
         --running;
      });
   }
   int gaps = 0;
   while (running > 0) {
      gaps += !manager->IsSessionImpersonating(session.Get());
   }
   for (std::thread& starter : starters) {
      starter.join();
   }
   EXPECT_EQ(gaps, 0);
   manager->StopImpersonating(session.Get());
   EXPECT_FALSE(manager->IsSessionImpersonating(session.Get()));
   Impersonate::Shutdown();
}
