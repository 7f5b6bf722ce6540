/*
 * Checks the result, the log lines and the token of AuthenticateUser. The first test runs real
 * password checks against a made-up shadow file; the second puts in its own authenticator to see
 * which logon types are tried, and in what order.
 */
#include "tarvex/system/authenticate.h"

#include <gtest/gtest.h>

#include "tarvex/platform/error.h"
#include "tarvex/testing/captured_log.h"
#include "tarvex/testing/shadow_file.h"

using namespace Tarvex;
using namespace Tarvex::System;

TEST(Authenticate, TellsAndLogsTheOutcome) {
   ShadowFile shadow;
   shadow.Add("daemon", "s3cret");
   // The extra fields make the right password of bin count as expired, while daemon, added without
   // them, can log on.
   shadow.Add("bin", "s3cret", "0:0:99999:7:::");
   const struct {
      std::string user;
      // The case with a NUL gives its length, 8, because a string made from the bare literal would
      // stop at the NUL and be the right password.
      std::string password;
      AuthResult result;
      std::vector<std::string> log;
   } cases[] = {
         {"daemon", "s3cret", AuthSuccess, {}},
         {".\\daemon", "s3cret", AuthSuccess, {}},
         {"daemon", "wrong", AuthFailure, {"info Default: Error 1326 authenticating user daemon."}},
         {"daemon",
          std::string("s3cret\0x", 8),
          AuthFailure,
          {"info Default: Error 1326 authenticating user daemon."}},
         {"nobody",
          "s3cret",
          AuthFailure,
          {"info Default: Error 1326 authenticating user nobody."}},
         {"bin",
          "s3cret",
          AuthPasswordExpired,
          {"info Default: Password has expired for user bin"}},
   };
   // Shared by all the cases, so the wrong password that follows two successes also shows that a
   // failure empties the reference.
   Ref<AuthTokenHelper> token;
   for (const auto& each : cases) {
      // A new capture for each case keeps the lines of earlier ones out of the comparison.
      const CapturedLog log;
      EXPECT_EQ(AuthenticateUser(each.user, each.password, token), each.result);
      EXPECT_EQ(log.Lines(), each.log);
      ASSERT_EQ(token != nullptr, each.result == AuthSuccess);
      if (token) {
         EXPECT_EQ(static_cast<Platform::Identity*>(token->GetToken())->user, 1u);
      }
   }
}

TEST(Authenticate, FallsBackToALogonOverTheNetwork) {
   std::vector<Platform::LogonType> tried;
   // The authenticator captures this by reference, so changing it later makes the second logon
   // fail for every type.
   bool networkGranted = true;
   Platform::SetAuthenticator([&](const Platform::LogonRequest& request) {
      tried.push_back(request.type);
      EXPECT_EQ(request.account, "daemon");
      return networkGranted && request.type == Platform::LogonType::kNetwork
                   ? Platform::kErrorNone
                   : Platform::kErrorLogonTypeNotGranted;
   });
   const CapturedLog log;
   Ref<AuthTokenHelper> token;
   EXPECT_EQ(AuthenticateUser("daemon", "", token), AuthSuccess);
   using enum Platform::LogonType;
   EXPECT_EQ(tried, (std::vector{kInteractive, kBatch, kNetwork}));
   networkGranted = false;
   EXPECT_EQ(AuthenticateUser("daemon", "", token), AuthFailure);
   // Done before the ASSERT below, which may leave the test early, since the authenticator refers
   // to local variables.
   Platform::SetAuthenticator({});
   ASSERT_GE(log.Lines().size(), 2u);
   EXPECT_EQ(
         log.Lines()[0],
         "info Default: Unable to log on locally as daemon, so switched to NETWORK-style logon");
   EXPECT_TRUE(log.Lines()[1].starts_with(
         "info Default: Could not grant INTERACTIVE, BATCH or NETWORK logon type to user daemon."));
}
