/*
 * Checks SplitURIAuthority on texts that it splits, compared as one joined string, and on texts
 * that it refuses.
 */
#include "tarvex/http/message/uri_authority.h"

#include <gtest/gtest.h>

using namespace Tarvex::Http;

TEST(URIAuthority, SplitsWhatIsOne) {
   const struct {
      const char* authority;
      const char* parts;  // user|host|port
   } cases[] = {
         {"h", "|h|"},    {"u:p%20q@h_1.example:8080", "u:p%20q|h_1.example|8080"},
         {"@h", "|h|"},   {"", "||"},
         {":80", "||80"},
   };
   for (const auto& test : cases) {
      std::string user, host, port;
      EXPECT_TRUE(SplitURIAuthority(test.authority, user, host, port)) << test.authority;
      EXPECT_EQ(user + "|" + host + "|" + port, test.parts);
   }
}

TEST(URIAuthority, RefusesTheRestAtOnce) {
   // Filled beforehand, so that a write by a refused call would show in the last check.
   std::string user = "kept", host, port;
   // Among them a colon without a port, a second "@" and escapes that are cut short or not
   // hexadecimal.
   for (const char* authority : {"[::1]:80", "h:", "h:8x", "a@b@c", "h%2", "h%zz", "h/x", "h h"}) {
      EXPECT_FALSE(SplitURIAuthority(authority, user, host, port)) << authority;
   }
   // A search that tries every split of a run would never end here.
   EXPECT_FALSE(SplitURIAuthority(std::string(100000, 'a') + "/", user, host, port));
   EXPECT_EQ(user, "kept");
}
