#include "tarvex/platform/identity.h"

#include <gtest/gtest.h>
#include <nss.h>

#include "tarvex/platform/error.h"
#include "tarvex/testing/without_root.h"

using namespace Tarvex::Platform;

TEST(Identity, NobodyIsMissingWhoseSourceIsDown) {
   Account account;
   EXPECT_TRUE(FindUser("daemon", account) && account.id == 1);
   for (const std::string& name :
        {std::string("no-such-user"), std::string(), std::string("daemon\0x", 8)}) {
      EXPECT_FALSE(FindUser(name, account));
      EXPECT_EQ(GetLastError(), kErrorNoneMapped);
      EXPECT_FALSE(FindGroup(name, account));
      EXPECT_EQ(GetLastError(), kErrorNoneMapped);
   }
   RunWithoutRoot([] {
      // A source of other machines that cannot be asked.
      __nss_configure_lookup("passwd", "files hesiod");
      __nss_configure_lookup("group", "files hesiod");
      Account account;
      Identity identity;
      EXPECT_TRUE(FindUser("daemon", account));
      EXPECT_FALSE(FindUser("no-such-user", account));
      EXPECT_NE(GetLastError(), kErrorNoneMapped);
      EXPECT_FALSE(FindAccount("no-such-user", identity));
      EXPECT_NE(GetLastError(), kErrorNoneMapped);
      EXPECT_FALSE(FindGroup("no-such-group", account));
      EXPECT_NE(GetLastError(), kErrorNoneMapped);
   });
}
