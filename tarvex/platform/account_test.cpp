#include "tarvex/platform/account.h"

#include <gtest/gtest.h>

#include <fstream>

#include "tarvex/platform/error.h"
#include "tarvex/platform/host.h"
#include "tarvex/testing/shadow_file.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex::Platform;

TEST(Account, LogsOnOnlyWithThePasswordOfAnAccountInForce) {
   ShadowFile shadow;
   shadow.Add("daemon", "s3cret");
   shadow.Add("locked", "s3cret", "20000:0:99999:7:::", "!");
   shadow.Add("old", "s3cret", "10000:0:90:7:::");
   shadow.Add("fresh", "s3cret", "0:0:99999:7:::");
   shadow.Add("expired", "s3cret", "20000:0:99999:7::20001:");
   shadow.Add("ageless", "s3cret", "::::::");
   shadow.Add("empty", "");
   shadow.Add("no-such-user", "s3cret");

   const struct {
      const char* account;
      const char* password;
      int32_t error;
      std::string domain = "";
   } cases[] = {
         {"daemon", "s3cret", 0},
         {"daemon", "s3cret", 0, GetHostName()},
         {"daemon", "s3cret", 1326, "ELSEWHERE"},
         {"daemon", "S3cret", 1326},
         {"daemon", "", 1326},
         {"daemon", nullptr, 1326},
         {"nobody", "s3cret", 1326},
         {"", "s3cret", 1326},
         {"locked", "s3cret", 1326},
         {"old", "s3cret", 1907},
         {"old", "wrong", 1326},
         {"fresh", "s3cret", 1907},
         {"expired", "s3cret", 1793},
         {"no-such-user", "s3cret", 1332},
   };
   for (const auto& each : cases) {
      const auto token = LogOn({each.domain, each.account, each.password, LogonType::kInteractive});
      EXPECT_EQ(token ? 0 : GetLastError(), each.error) << each.account;
      if (token) {
         EXPECT_EQ(token->user, 1u);
         EXPECT_TRUE(token->IsMember(1));
      }
   }
}

TEST(Account, TheSystemsPasswordsNeedARight) {
   RunWithoutRoot([] {
      EXPECT_EQ(LogOn({"", "root", "x", LogonType::kInteractive}), nullptr);
      EXPECT_EQ(GetLastError(), 1314);
   });
}
