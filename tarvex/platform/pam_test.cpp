/*
 * Runs CheckWithPam against a service file written anew for each case, in which pam_exec hands the
 * password to a shell script and pam_debug returns a chosen verdict on the account. A wrong
 * password gives 1326 whatever that verdict is, so 1907 appears only with the right one.
 */
#include "tarvex/platform/pam.h"

#include "tarvex/platform/error.h"
#include "tarvex/testing/folder.h"

using namespace Tarvex::Platform;

using Pam = FolderTest;

// The modules ask for the password and compare it, and then judge the account.
TEST_F(Pam, TellsWhyAnAccountMayNotLogOnOnlyToWhoKnowsThePassword) {
   // pam_exec ends the password on standard input with a zero byte, which tr drops before the
   // comparison.
   Put("compare",
       "#!/bin/sh\n[ \"$(tr -d '\\0')\" = s3cret ] && [ \"$PAM_USER\" = 'CORP\\alice' ]");
   std::filesystem::permissions(Path("compare"), std::filesystem::perms::owner_all);
   const struct {
      const char* password;
      const char* verdict;
      int32_t error;
   } cases[] = {
         {"s3cret", "success", 0},
         {"wrong", "success", 1326},
         {"", "success", 1326},
         {nullptr, "success", 1326},
         {"s3cret", "new_authtok_reqd", 1907},
         {"wrong", "new_authtok_reqd", 1326},
         {"s3cret", "acct_expired", 1793},
         {"s3cret", "perm_denied", 1385},
         {"s3cret", "user_unknown", 1326},
   };
   for (const auto& each : cases) {
      Put("tarvex", "auth required pam_exec.so quiet expose_authtok " + Path("compare") +
                          "\naccount required pam_debug.so acct=" + each.verdict + "\n");
      EXPECT_EQ(CheckWithPam("CORP\\alice", each.password, _folder.c_str()), each.error)
            << each.verdict;
   }
}
