#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <future>
#include <thread>

#include "tarvex/core/exception.h"
#include "tarvex/platform/folders.h"
#include "tarvex/system/authenticate.h"
#include "tarvex/system/impersonator_impl.h"
#include "tarvex/system/thread_control.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex;
using namespace Tarvex::System;

namespace {

Ref<AuthTokenHelper> TokenOf(const std::string& account) {
   auto* const identity = new Platform::Identity;
   EXPECT_TRUE(Platform::FindAccount(account, *identity));
   Ref<AuthTokenHelper> token;
   GetAuthTokenForUser(account, identity, token);
   return token;
}

// The owner that the system gives to a file which the calling thread makes.
unsigned OwnerOfNewFile() {
   std::string path = "/tmp/impersonator.XXXXXX";
   const int file = mkstemp(path.data());
   struct stat status {};
   fstat(file, &status);
   close(file);
   unlink(path.c_str());
   return status.st_uid;
}

}  // namespace

TEST(Impersonator, ChangesTheCallingThreadOnly) {
   if (getuid() != 0) {
      GTEST_SKIP() << "needs root";
   }
   const auto impersonator = MakeRef<ImpersonatorWin32>();
   const auto control = MakeRef<ThreadControlWin32>();
   const auto groups = Platform::GetThreadIdentity().groups;
   EXPECT_FALSE(impersonator->Revert());

   std::promise<void> impersonated, seen;
   std::promise<unsigned> startedMeanwhile;
   std::thread thread([&] {
      const CapturedLog log;
      const Ref<AuthTokenHelper> daemon = TokenOf("daemon");
      EXPECT_TRUE(impersonator->Impersonate("daemon", daemon.Get()));
      EXPECT_EQ(impersonator->GetCurrentUserName(), "daemon");
      EXPECT_EQ(OwnerOfNewFile(), 1u);
      EXPECT_LT(open("/etc/shadow", O_RDONLY), 0);
      std::string settings;
      EXPECT_TRUE(Platform::GetDataFolder(Platform::DataFolder::kRoaming, settings));
      EXPECT_EQ(settings, "/usr/sbin/.config") << "in the home of daemon";

      EXPECT_FALSE(impersonator->Impersonate("daemon", daemon.Get()));
      EXPECT_EQ(log.Lines(), std::vector<std::string>());
      EXPECT_FALSE(impersonator->Impersonate("bin", TokenOf("bin").Get()));
      EXPECT_EQ(log.Lines(),
                std::vector<std::string>{"error Default: Trying to impersonate bin while "
                                         "impersonating a different user"});

      Ref<Thread> started;
      control->CreateThread([&] { startedMeanwhile.set_value(OwnerOfNewFile()); }, 0, started);
      EXPECT_EQ(startedMeanwhile.get_future().get(), 0u);
      EXPECT_EQ(OwnerOfNewFile(), 1u);
      std::thread([&] {
         EXPECT_EQ(OwnerOfNewFile(), 1u);
         control->InitThread();  // as it joins a pool
         EXPECT_EQ(OwnerOfNewFile(), 0u);
         EXPECT_EQ(Platform::GetThreadIdentity().groups, groups);
      }).join();

      impersonated.set_value();
      seen.get_future().wait();
      EXPECT_TRUE(impersonator->Revert());
      EXPECT_FALSE(impersonator->Revert());
      EXPECT_EQ(OwnerOfNewFile(), 0u);
      EXPECT_EQ(Platform::GetThreadIdentity().groups, groups);
   });
   impersonated.get_future().wait();
   EXPECT_EQ(OwnerOfNewFile(), 0u);
   EXPECT_EQ(impersonator->GetCurrentUserName(), "root");
   seen.set_value();
   thread.join();
}

TEST(Impersonator, WithoutPrivilegeOnlyOnesOwnIdentityWorks) {
   RunWithoutRoot([] {
      const auto impersonator = MakeRef<ImpersonatorWin32>();
      const std::string own = impersonator->GetCurrentUserName();
      try {
         impersonator->Impersonate("daemon", TokenOf("daemon").Get());
         ADD_FAILURE();
      } catch (const SystemException& refused) {
         EXPECT_EQ(refused.ErrorId(), 5);
      }
      EXPECT_FALSE(impersonator->Revert());
      EXPECT_TRUE(impersonator->Impersonate(own, TokenOf(own).Get()));
      EXPECT_EQ(impersonator->GetCurrentUserName(), own);
      EXPECT_TRUE(impersonator->Revert());
   });
}
