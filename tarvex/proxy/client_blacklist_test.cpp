#include "tarvex/proxy/client_blacklist.h"

#include <gtest/gtest.h>

#include "tarvex/testing/captured_log.h"

using namespace Tarvex;
using namespace Tarvex::Http;

TEST(ClientBlacklist, ListsAnAddressForAWhile) {
   const CapturedLog log;
   ClientBlacklist list(Service::GetDefaultLoggerSafe(), std::chrono::seconds(3));
   const ClientBlacklist::Time start;
   list.Add("a", start);
   EXPECT_EQ(0, list.HangUp("a", start));
   EXPECT_EQ(std::nullopt, list.HangUp("b", start));
   list.Add("a", start + std::chrono::seconds(2));
   EXPECT_EQ(1, list.HangUp("a", start + std::chrono::seconds(5)));
   // Those that never come back are forgotten as well.
   list.Add("b", start + std::chrono::seconds(6));
   EXPECT_EQ(1U, log.Lines().size());
   EXPECT_EQ(std::nullopt, list.HangUp("b", start + std::chrono::seconds(10)));
   EXPECT_EQ(2U, log.Lines().size());

   ClientBlacklist off(Service::GetDefaultLoggerSafe(), std::chrono::seconds(-1));
   off.Add("a", start);
   EXPECT_EQ(std::nullopt, off.HangUp("a", start));
}
