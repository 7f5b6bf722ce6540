/*
 * Checks the functions of uri.h, mostly through tables of an input and its expected parts. Outputs
 * are filled with marks or opposite values before many calls, so that a test can tell an output
 * that was set from one that was left alone. The odd inputs are there on purpose: they pin down
 * what happens to repeated delimiters, missing parts and broken escapes.
 */
#include "tarvex/http/message/uri.h"

#include <gtest/gtest.h>

#include "tarvex/core/exception.h"

using namespace Tarvex;
using namespace Tarvex::Http;

TEST(URI, BracketsAddressesOnly) {
   // "h:80" has a single colon and gets no brackets; blanks alone give an empty name.
   const char* cases[][2] = {{" ::1 ", "[::1]"}, {"[::1]", "[::1]"}, {"h:80", "h:80"}, {" ", ""}};
   for (const auto& [host, formatted] : cases) {
      EXPECT_EQ(FormatURIHostName(host), formatted);
   }
}

TEST(URI, SplitsURIs) {
   const struct {
      const char* uri;
      const char* parts;  // "-" for an output that stays
   } cases[] = {
         {"http://u@h:8080/a/b?x=1#f", "http|u@h:8080|/a/b|x=1|f"},
         {"/only/path", "-|-|/only/path|-|-"},
         {"mailto:a:b", "mailto|-|a:b|-|-"},
         {"//h?a?b#c?#d", "-|h||a?b|c?#d"},
         {":a/b:c", "-|-|:a/b:c|-|-"},
         {"", "-|-||-|-"},
   };
   for (const auto& test : cases) {
      // The path starts as "-" like the others, yet the empty URI expects it empty: it is the one
      // output that is set each time.
      std::string scheme = "-", authority = "-", path = "-", query = "-", fragment = "-";
      EXPECT_TRUE(ParseURI(test.uri, scheme, authority, path, query, fragment));
      EXPECT_EQ(scheme + "|" + authority + "|" + path + "|" + query + "|" + fragment, test.parts);
   }
}

TEST(URI, DecodesTheAuthority) {
   std::string user, password, host, port;
   // The user ends at the first colon, so the second one belongs to the password.
   EXPECT_TRUE(ParseURIAuthority("u:p%20q:r@h%41:8080", user, password, host, port));
   EXPECT_EQ(user + "|" + password + "|" + host + "|" + port, "u|p q:r|hA|8080");
   // The variables still hold the parts of the call before, so this also shows that missing parts
   // are emptied.
   EXPECT_TRUE(ParseURIAuthority("h", user, password, host, port));
   EXPECT_EQ(user + "|" + password + "|" + host + "|" + port, "||h|");
   EXPECT_FALSE(ParseURIAuthority("[::1]:80", user, password, host, port));
}

TEST(URI, ReadsQueries) {
   std::map<std::string, std::string> values{{"old", "kept"}};
   // The second "a" replaces the first, "=z" has no name and adds nothing, and "YQ==" keeps its
   // equals signs because only the first one in a pair divides it.
   ParseURIQuery("a=1&b=x+y&a=3&=z&c&&%41=1&d=YQ==&e=%3d%26", values);
   EXPECT_EQ(values, (std::map<std::string, std::string>{{"old", "kept"},
                                                         {"a", "3"},
                                                         {"b", "x y"},
                                                         {"c", ""},
                                                         {"%41", "1"},
                                                         {"d", "YQ=="},
                                                         {"e", "=&"}}));
}

TEST(URI, SplitsHttpURLs) {
   const struct {
      const char* url;
      bool secure;
      const char* host;
      int port;
      const char* path;
   } cases[] = {
         {"HTTPS://HoSt/Path?q", true, "host", 443, "/Path?q"},
         {"http://[::1]:8080", false, "::1", 8080, "/"},
         {"http://[::1]", false, "::1", 80, "/"},
         {"https://::1", true, "::1", 443, "/"},
         {"h:99", false, "h", 99, "/"},
         {"http://h:/", false, "h", 0, "/"},
         {"http://h?a/b", false, "h", 80, "/?a/b"},
         {"", false, "", 80, "/"},
   };
   for (const auto& test : cases) {
      // Starts as the opposite of the expected value, so the call has to set it.
      bool secure = !test.secure;
      std::string host, path;
      int port = -1;
      ParseHttpURL(test.url, secure, host, port, path);
      EXPECT_EQ(
            std::tie(secure, host, port, path),
            std::make_tuple(test.secure, std::string(test.host), test.port, std::string(test.path)))
            << test.url;
   }
   // One URL for each refusal: a foreign scheme, a port above 65535 and a port with a letter.
   for (const char* url : {"ftp://x", "http://h:70000/", "http://h:8x"}) {
      bool secure;
      std::string host, path;
      int port;
      EXPECT_THROW(ParseHttpURL(url, secure, host, port, path), InvalidArgumentException) << url;
   }
}

TEST(URI, EncodesAndDecodes) {
   EXPECT_EQ(URLEncode("a b/~\xff"), "a%20b%2f%7e%ff");
   EXPECT_EQ(URLPathEncode("a b/~"), "a%20b/~");
   EXPECT_EQ(URLDecode("%4a%4A+%zz%4"), "JJ %zz%4");
   // Decoding goes over the text once: "%25zz" becomes "%zz" and is not read again, and in "%%41"
   // the first "%" stays while the rest becomes "A".
   EXPECT_EQ(DecodePath("/%4a%4A+%25zz%zz%%41%4"), "/JJ+%zz%zz%A%4");
   // "%zz" and "%+a" vanish whole, but the last "%4" stays, as fewer than two characters follow
   // its "%".
   EXPECT_EQ(URLPathDecode("%4a%zz+x%+a%4"), "J+x%4");
}
